import type { DeviceLinkStatus } from '@marnu/maker-shared/deviceLink/devices'
import type { IceServers } from '@marnu/maker-shared/deviceLink/linePage'
import type { Unsubscribe } from '../../shell/types'

export { isAwayId } from './awayIds'
export { isShutOutThere } from './controller/linkErrors'
export { isDeviceId, isScopeId, parseScopedPeer, peerKeyOf, type ScopedPeer } from './line/peerKeys'

/** A device of the account by its id, or somebody who was let into one thing: a longer text that also says which. */
export type PeerKey = string

/** All that travels between two devices, as one JSON text. */
export interface DeviceLinkEnvelope {
  readonly v: number
  readonly kind: 'link-open' | 'link-close' | 'invoke' | 'invoke-result' | 'push'
  /** A reply has that of its request. */
  readonly id?: string
  /** Written by the relay alone. */
  readonly src?: PeerKey
  readonly dst?: PeerKey
  readonly payload?: unknown
}

export interface RemoteRequest {
  readonly channel: string
  readonly args: readonly unknown[]
  /** Goes ahead of long messages that wait, and has room when all is full: for whatever stops something. */
  readonly isUrgent?: boolean
}

/** A push by which a device says of which topics it had to drop something: `{ topics }`. */
export const READ_ANEW_CHANNEL = 'device-link:topics-lost'

export interface ConnectionIssue {
  /** "elsewhere": another app speaks for this device. */
  readonly kind: 'unstable' | 'auth-failed' | 'elsewhere'
  readonly at: number
}

export type RemoteInvokeResult =
  | { readonly ok: true; readonly result: unknown }
  | { readonly ok: false; readonly error: { readonly code: string; readonly message: string } }

/** What phones show. The relay brings it there without waking an app. */
export interface PhoneNotice {
  readonly category: 'session-needs-reply' | 'session-done' | 'session-failed'
  readonly title: string
  readonly body: string
  /** Where a touch leads. */
  readonly deepLink: string
  /** It takes the place of an earlier one with the same. */
  readonly collapseId: string
}

/** What a device says of itself when it opens a link. */
export interface LinkHello {
  readonly controllerName: string
  readonly platform: string
  readonly appVersion: string
}

/** The line to the relay, and through it to the other devices. Fails with a `DeviceLinkError`. */
export interface DeviceLinkClient {
  start(): void
  stop(): void
  /** Doesn't wait for the next try. */
  connectNow(reason: string): void
  getStatus(): DeviceLinkStatus
  /** Also when only the issue has changed. */
  onStatusChange(listener: (status: DeviceLinkStatus) => void): Unsubscribe
  getConnectionIssue(): ConnectionIssue | undefined
  getSelfDeviceId(): string | undefined
  /** By which direct lines find their way between two networks, as the relay names them. */
  getIceServers(): IceServers
  sendPresence(presence: { readonly remoteControlEnabled: boolean }): void
  /** Has the account's phones show something. It doesn't wait for a line. */
  notify(notice: PhoneNotice): void
  /** The relay tells of a device that comes, goes or changes. */
  onPresence(listener: (deviceId: string, isOnline: boolean) => void): Unsubscribe
  /** From then on the line opens it again by itself after each cut, until it is closed or refused. */
  openLink(peer: PeerKey, hello: LinkHello): Promise<void>
  isLinkReady(peer: PeerKey): boolean
  closeLink(peer: PeerKey, reason: string, direction?: 'inbound' | 'outbound'): void
  /**
   * Answers what the other device has answered, its refusals too. Sent again after a cut, it counts there once. An error that
   * is `inFlight` leaves open whether it counted: so ends what was on its way when the other app began anew (PEER_RESET).
   */
  invoke(peer: PeerKey, request: RemoteRequest, timeoutMs?: number): Promise<RemoteInvokeResult>
  /**
   * Goes out in order and arrives once. False: too much waits, and it was dropped. The device is told its topics then by
   * `READ_ANEW_CHANNEL`, as soon as there is room, and nothing else of them leaves before.
   */
  push(peer: PeerKey, channel: string, payload: unknown, topics?: readonly string[]): boolean
  /** Accepts a link that another device has opened, or refuses it. */
  answerLinkOpen(peer: PeerKey, id: string, answer: RemoteInvokeResult): void
  answerInvoke(peer: PeerKey, id: string, answer: RemoteInvokeResult): void
  /**
   * "link-open", "link-close", "invoke" and "push" of other devices, each once and in the order of its sender. A device opens
   * its link anew after each cut. A "link-close" has `{ reason, by }`: closed "by" the "controller" or the "host" of the link.
   */
  onFrame(listener: (envelope: DeviceLinkEnvelope & { readonly src: PeerKey }) => void): Unsubscribe
  /** The way to a device is cut, or stands again. */
  onRouteChange(listener: (peer: PeerKey, isUp: boolean) => void): Unsubscribe
}

/** How a session stands, for who looks elsewhere. */
export interface SessionNews {
  readonly sessionId: string
  readonly title: string
  readonly body: string
  readonly kind: 'needs-reply' | 'done' | 'failed'
}
