import type { Sessions } from './sessions'

/** Ends the agent of a session, so that its folder can change. False while it works, or something waits for it. */
export function restSession({ coordinator, sessionHost }: Pick<Sessions, 'coordinator' | 'sessionHost'>) {
  return async (sessionId: string): Promise<boolean> => {
    // Until its queue is read, a session counts as busy.
    await coordinator.ensureQueueRestored(sessionId)
    const session = sessionHost.getSession(sessionId)
    if (session?.isTurnRunning() || session?.hasBackgroundTask() || coordinator.shouldQueueNewTurn(sessionId)) {
      return false
    }
    await sessionHost.closeSession(sessionId)
    return true
  }
}
