import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { recordOf } from '@marnu/maker-shared/records'
import { type Clock, systemClock } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import { createStops } from '../../foundation/stops'
import type { Logger } from '../../foundation/types'
import { parseScopedPeer } from '../line/peerKeys'
import { fromLine, toLine } from '../lineValues'
import type { Mirror } from '../mirror'
import { FOLLOW_CHANNEL, isClosedByHost, type LinkSettings, parseTopics, URGENT_CHANNELS } from '../protocol'
import { type DeviceLinkClient, type DeviceLinkEnvelope, type LinkHello, READ_ANEW_CHANNEL } from '../types'
import { isShutOutThere, throwLinkError, unwrapAnswer } from './linkErrors'
import { createRemoteTopics } from './remoteTopics'

export interface RemoteComputersOptions {
  readonly client: Pick<
    DeviceLinkClient,
    'openLink' | 'isLinkReady' | 'closeLink' | 'invoke' | 'onFrame' | 'onPresence' | 'onRouteChange' | 'onStatusChange'
  >
  readonly settings: { read(): LinkSettings }
  readonly hello: () => LinkHello
  readonly onPush: (push: { deviceId: string; channel: string; payload: unknown }) => void
  readonly onReadAnew: (news: { deviceId: string; topics: readonly string[] }) => void
  /** Sees all that devices answer and tell. */
  readonly mirror: Pick<Mirror, 'noteAnswer' | 'notePush' | 'noteGap'>
  /** A device lets this one work on it no more. It may have said so before. */
  readonly onRefused: (deviceId: string) => void
  readonly log: Logger
  readonly clock?: Clock
}

/** Longer than a short cut of the line. */
const ANSWER_LIMIT_MS = 60_000
/** For what git, an agent or a model has to do first. The other computer answers by then, also that it takes too long. */
const WORK_LIMIT_MS = 11 * 60_000
const WORK =
  /^(?:branches|chat-attachment|device-parts|history|image-cache|review|savepoints|session-moves|turn-changes|worktree):|^maker:(?:agent:install|compact|predict-prompt|renew-title|stop-turn|subagents:resume|summarize-session|team|worker)/

/** Pushes come often, and each look at the settings asks the disk: another app may have changed them. */
const SETTINGS_LAST_MS = 1000

/** The computers on which this one works: it asks them what it asks its own host, and hears what their windows hear. */
export function createRemoteComputers(options: RemoteComputersOptions) {
  const { client, settings, hello, onPush, onReadAnew, mirror, log, clock = systemClock } = options
  const opening = new Map<string, Promise<void>>()

  function assertMayControl(deviceId: string): void {
    if (settings.read().disabledControlDeviceIds.includes(deviceId)) {
      throwIpcError('DEVICE_LINK_CONTROL_DISABLED', 'working on this device is switched off')
    }
  }

  let switchedOff: readonly string[] = []
  let readAt = Number.NEGATIVE_INFINITY
  function isSwitchedOff(deviceId: string): boolean {
    if (clock.now() - readAt >= SETTINGS_LAST_MS) {
      readAt = clock.now()
      switchedOff = settings.read().disabledControlDeviceIds
    }
    return switchedOff.includes(deviceId)
  }

  /** Whoever asks meanwhile waits for the same link. */
  function openLink(deviceId: string): Promise<void> {
    const known = opening.get(deviceId)
    if (known) return known
    // What this computer is called is nobody's business outside of the account.
    const greeting = parseScopedPeer(deviceId) ? { ...hello(), controllerName: '' } : hello()
    const link = client.openLink(deviceId, greeting).finally(() => opening.delete(deviceId))
    opening.set(deviceId, link)
    return link
  }

  /** The line itself, for what has rules of its own about cuts. By it agents and models there act on this computer. */
  async function reach(deviceId: string): Promise<Pick<DeviceLinkClient, 'invoke'>> {
    assertMayControl(deviceId)
    if (settings.read().revokedControllers.includes(deviceId)) {
      throwIpcError('DEVICE_LINK_ACCESS_REVOKED', 'this computer has shut the device out')
    }
    if (!client.isLinkReady(deviceId)) await openLink(deviceId)
    return client
  }

  async function invoke(deviceId: string, channel: string, args: readonly unknown[]): Promise<unknown> {
    assertMayControl(deviceId)
    const request = { channel, args: args.map(toLine), isUrgent: URGENT_CHANNELS.has(channel) }
    const limitMs = WORK.test(channel) ? WORK_LIMIT_MS : ANSWER_LIMIT_MS
    const ask = async () => {
      if (!client.isLinkReady(deviceId)) await openLink(deviceId)
      return client.invoke(deviceId, request, limitMs)
    }
    try {
      const answer = fromLine(unwrapAnswer(await ask().catch(throwLinkError)))
      mirror.noteAnswer(deviceId, channel, args, answer)
      return answer
    } catch (error) {
      if (isShutOutThere(error)) options.onRefused(deviceId)
      throw error
    }
  }

  function tellLost(deviceId: string, lost: readonly string[]): void {
    void mirror.noteGap(deviceId, lost)
    onReadAnew({ deviceId, topics: lost })
  }

  const topics = createRemoteTopics({
    follow: (deviceId, wanted) => invoke(deviceId, FOLLOW_CHANNEL, [wanted]),
    onReadAnew: tellLost,
    clock,
    log,
  })

  /** What is followed from now on, or no longer, has a gap there. */
  function noteUnfollowed(deviceId: string, changed: readonly string[]): void {
    const unfollowed = changed.filter((topic) => !topics.isWanted(deviceId, topic))
    if (unfollowed.length) void mirror.noteGap(deviceId, unfollowed)
  }

  function hear({ kind, src: deviceId, payload: told }: DeviceLinkEnvelope & { readonly src: string }): void {
    if (kind === 'link-close' && isClosedByHost(told)) topics.renew(deviceId)
    if (kind !== 'push' || !topics.isFollowing(deviceId)) return
    if (isSwitchedOff(deviceId)) return
    const { channel, payload } = recordOf(told)
    if (channel === READ_ANEW_CHANNEL) {
      const lost = parseTopics(recordOf(payload).topics)
      if (lost?.length) tellLost(deviceId, lost)
    } else if (typeof channel === 'string') {
      const push = { deviceId, channel, payload: fromLine(payload) }
      mirror.notePush(deviceId, channel, push.payload)
      onPush(push)
    }
  }

  const stops = createStops(log)
  stops.add(
    client.onFrame((frame) => {
      try {
        hear(frame)
      } catch (error) {
        log.warn('what a device told is not understood', { error: errorText(error) })
      }
    }),
    client.onPresence((deviceId, isOnline) => isOnline && topics.renew(deviceId)),
    client.onRouteChange((deviceId, isUp) => isUp && topics.renew(deviceId)),
    client.onStatusChange((status) => status === 'online' && topics.renew()),
    topics.dispose,
  )
  return {
    invoke,
    reach,
    want(deviceId: string, wanted: readonly string[]): Promise<void> {
      assertMayControl(deviceId)
      noteUnfollowed(deviceId, wanted)
      return topics.want(deviceId, wanted)
    },
    release(deviceId: string, ended: readonly string[]): void {
      topics.release(deviceId, ended)
      noteUnfollowed(deviceId, ended)
    },
    /** What it does here for sessions of this computer ends. The user can still work there. */
    noteShutOut(deviceId: string): void {
      client.closeLink(deviceId, 'revoked', 'outbound')
      topics.renew(deviceId)
    },
    /** The user doesn't want to work there any more, or does again. */
    noteControl(deviceId: string, isEnabled: boolean): void {
      readAt = Number.NEGATIVE_INFINITY
      if (isEnabled) topics.renew(deviceId)
      else client.closeLink(deviceId, 'control-disabled', 'outbound')
    },
    dispose: stops.dispose,
  }
}
