import type { DeviceLinkStatus } from '@marnu/maker-shared/deviceLink/devices'
import type { Unsubscribe } from '../../shell/types'

/** A device of the account by its id, or somebody who was let into one thing: a longer text that also says which. */
export type PeerKey = string

export const ENVELOPE_KINDS = [
  ...(['ping', 'presence-set', 'link-open', 'link-close', 'invoke', 'invoke-result', 'push'] as const),
  ...(['relay-error', 'notify'] as const),
] as const

/** All that travels between two devices, as one JSON text. */
export interface DeviceLinkEnvelope {
  readonly v: number
  readonly kind: (typeof ENVELOPE_KINDS)[number]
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
}

export type RemoteInvokeResult =
  | { readonly ok: true; readonly result: unknown }
  | { readonly ok: false; readonly error: { readonly code: string; readonly message: string } }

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
  onStatusChange(listener: (status: DeviceLinkStatus) => void): Unsubscribe
  getConnectionIssue(): { readonly kind: 'unstable' | 'auth-failed'; readonly at: number } | undefined
  getSelfDeviceId(): string | undefined
  sendPresence(presence: { readonly remoteControlEnabled: boolean }): void
  /** The relay tells of a device that comes, goes or changes. */
  onPresence(listener: (deviceId: string, isOnline: boolean) => void): Unsubscribe
  openLink(peer: PeerKey, hello: LinkHello): Promise<void>
  isLinkReady(peer: PeerKey): boolean
  closeLink(peer: PeerKey, reason: string, direction?: 'inbound' | 'outbound'): void
  /** Answers what the other device has answered, its refusals too. Sent again after a cut, it counts there once. */
  invoke(peer: PeerKey, request: RemoteRequest, timeoutMs?: number): Promise<RemoteInvokeResult>
  /** Goes out in order and arrives once. False: too much waits, and it was dropped. */
  push(peer: PeerKey, channel: string, payload: unknown): boolean
  /** Accepts a link that another device has opened, or refuses it. */
  answerLinkOpen(peer: PeerKey, id: string, answer: RemoteInvokeResult): void
  answerInvoke(peer: PeerKey, id: string, answer: RemoteInvokeResult): void
  /** "link-open", "link-close", "invoke" and "push" of other devices, each once and in the order of its sender. */
  onFrame(listener: (envelope: DeviceLinkEnvelope & { readonly src: PeerKey }) => void): Unsubscribe
  /** The way to a device is cut, or stands again. */
  onRouteChange(listener: (peer: PeerKey, isUp: boolean) => void): Unsubscribe
}
