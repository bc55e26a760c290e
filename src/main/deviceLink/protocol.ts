import { sessionChannels } from '@marnu/maker-shared/channels'
import type { DeviceLinkState } from '@marnu/maker-shared/deviceLink/devices'
import { recordOf } from '@marnu/maker-shared/records'
import type { RemoteInvokeResult } from './types'

// What two computers say to each other beside the requests and pushes that windows know, too.

/**
 * Names all that the asking device wants to hear of from now on. The answer has those of the topics that it was not told of
 * until now: who thought so has missed something.
 */
export const FOLLOW_CHANNEL = 'device-link:follow'

/** They go ahead of all that waits, and on where everything else has to wait. */
const { stopTurn, stopAgentTask, stopSessionBackgroundTasks, resolveInteraction } = sessionChannels.maker
export const URGENT_CHANNELS: ReadonlySet<string> = new Set(
  [stopTurn, stopAgentTask, stopSessionBackgroundTasks, resolveInteraction].map(({ name }) => name),
)

export const SESSIONS_TOPIC = 'sessions'
export const sessionTopic = (sessionId: string): string => `session:${sessionId}`

export type ShutOutReason = 'revoked' | 'toggle-off'

/** Two computers can work on each other at the same time: who has closed the link says whose it was. */
export const isClosedByHost = (payload: unknown): boolean => recordOf(payload).by === 'host'

const MAX_TOPICS = 500

/** Undefined for what is no list of topics. */
export function parseTopics(value: unknown): readonly string[] | undefined {
  if (!Array.isArray(value) || value.length > MAX_TOPICS) return undefined
  const isTopic = (topic: unknown) =>
    typeof topic === 'string' && (topic === SESSIONS_TOPIC || (topic.startsWith('session:') && topic.length <= 200))
  return value.every(isTopic) ? [...new Set<string>(value)] : undefined
}

export type Refusal = Extract<RemoteInvokeResult, { ok: false }>
export const refusal = (code: string, message: string): Refusal => ({ ok: false, error: { code, message } })

/** What the owner has set for his devices; `keepAwake` counts for the computer. */
export type LinkSettings = Pick<
  DeviceLinkState,
  'remoteControlEnabled' | 'keepAwake' | 'disabledControlDeviceIds' | 'revokedControllers'
>

type OwnerSettings = Omit<LinkSettings, 'keepAwake'>

export interface LinkSettingsFile {
  read(): LinkSettings
  /** Resolves when the change is kept. Several can come at once: each is asked for what it changes when its turn has come. */
  change(patch: (now: OwnerSettings) => Partial<OwnerSettings>): Promise<unknown>
  setKeepAwake(isWanted: boolean): Promise<unknown>
}
