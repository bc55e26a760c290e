import type { LiveSession, SessionHost } from '../../engine'
import { ENDING_AGENT_LIMIT_MS, SETTINGS_CHANGE_LIMIT_MS } from '../limits'

/**
 * "restart": the agent can't take the change while it lives. "ended": nobody knows what it works with, or nobody needs to
 * any more; the next one begins with what is stored.
 */
export type LiveChange = 'taken' | 'restart' | 'ended'

/** Tells a live agent of a change of its session. One that doesn't answer in time is ended: the change holds in any case. */
export async function changeLiveAgent(
  host: Pick<SessionHost, 'closeSession'>,
  live: LiveSession,
  change: () => Promise<void>,
): Promise<LiveChange> {
  try {
    if (await isWithin(SETTINGS_CHANGE_LIMIT_MS, change())) return 'taken'
    await isWithin(ENDING_AGENT_LIMIT_MS, host.closeSession(live.id))
    return 'ended'
  } catch (error) {
    if (live.hasStartedClosing()) return 'ended'
    if (error instanceof Error && error.name === 'NotSupportedError') return 'restart'
    throw error
  }
}

async function isWithin(limitMs: number, work: Promise<void>): Promise<boolean> {
  let timer: NodeJS.Timeout | undefined
  const limit = new Promise<false>((resolve) => {
    timer = setTimeout(() => resolve(false), limitMs)
  })
  try {
    return await Promise.race([work.then(() => true as const), limit])
  } finally {
    clearTimeout(timer)
  }
}
