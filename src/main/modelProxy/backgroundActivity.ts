/*
 * Counts the running model requests of each session and reports when a session becomes active and
 * when it has been idle long enough. A session stays in the map through the idle wait, so a new
 * request in that time causes no second report.
 */
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import { BACKGROUND_ACTIVITY_IDLE_MS } from './limits'
import type { BackgroundActivity } from './types'

/** Which Claude Code processes ask models just now, also between the turns of their sessions. */
export function createBackgroundActivity(
  tell: (state: BackgroundActivity) => void,
  log: Pick<Logger, 'info' | 'warn'>,
  idleMs = BACKGROUND_ACTIVITY_IDLE_MS,
) {
  const sessions = new Map<string, { running: number; timer?: NodeJS.Timeout }>()

  const report = (sessionId: string, active: boolean) => {
    log.info(active ? 'session background activity detected' : 'session background activity cleared', { sessionId })
    // A listener that throws is only logged, so the model request goes on.
    try {
      tell({ sessionId, active })
    } catch (error) {
      log.warn('background activity broadcast threw', { sessionId, err: errorText(error) })
    }
  }
  const clear = (sessionId: string) => {
    clearTimeout(sessions.get(sessionId)?.timer)
    if (sessions.delete(sessionId)) report(sessionId, false)
  }
  return {
    list: (): readonly string[] => [...sessions.keys()],
    /** A model request has begun; the answer ends it. */
    begin(sessionId: string): () => void {
      const known = sessions.get(sessionId)
      const state = known ?? { running: 0 }
      clearTimeout(state.timer)
      state.running++
      if (!known) {
        sessions.set(sessionId, state)
        report(sessionId, true)
      }
      // To be called once for each begin, as every call lowers the count.
      return () => {
        // After a clear, a new begin makes a new state. An answer from before must not start that
        // one's idle timer.
        if (--state.running || sessions.get(sessionId) !== state) return
        state.timer = setTimeout(() => clear(sessionId), idleMs).unref()
      }
    },
    /** The process is gone. */
    clear,
    dispose() {
      for (const { timer } of sessions.values()) clearTimeout(timer)
      sessions.clear()
    },
  }
}
