import { sessionStore } from '../../stores/sessions'
import type { SessionState } from '../../stores/sessions/types'

/** While the agent works, or messages wait for it, its conversation can't change. */
export const hasWork = ({ status, pendingQueue, tasks }: SessionState): boolean =>
  status.isRunning || pendingQueue.length > 0 || Object.keys(tasks).length > 0

export const isBusy = (sessionId: string): boolean => hasWork(sessionStore.getSnapshot(sessionId))
