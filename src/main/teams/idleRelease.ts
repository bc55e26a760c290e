import type { SessionHost } from '../engine'
import type { Logger } from '../foundation/types'

const MINUTE = 60_000

export interface IdleReleaseDeps {
  readonly sessionHost: Pick<SessionHost, 'getSession' | 'closeSession'>
  readonly isWorking: (sessionId: string) => boolean
  readonly minutes: () => number
  readonly log: Pick<Logger, 'warn'>
}

/** Ends the agents of workers that nobody has had a use for lately. The next message starts them again. */
export function createIdleRelease({ sessionHost, isWorking, minutes, log }: IdleReleaseDeps) {
  const timers = new Map<string, NodeJS.Timeout>()
  const release = (sessionId: string) => {
    timers.delete(sessionId)
    const session = sessionHost.getSession(sessionId)
    if (!session || isWorking(sessionId)) return
    // What runs in the background ends with its agent.
    if (session.hasBackgroundTask()) return wait(sessionId)
    sessionHost
      .closeSession(sessionId)
      .catch((error) => log.warn('the agent of a worker was not released', { sessionId, error }))
  }
  const wait = (sessionId: string) => {
    clearTimeout(timers.get(sessionId))
    const limit = minutes()
    if (limit > 0) timers.set(sessionId, setTimeout(release, limit * MINUTE, sessionId).unref())
  }
  return {
    /** From now on it has nothing to do. */
    noteTurnEnd: wait,
    dispose() {
      for (const timer of timers.values()) clearTimeout(timer)
    },
  }
}
