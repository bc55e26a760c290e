import type { InputQueueProjection } from '@marnu/maker-shared/inputQueue'
import type { InputCoordinator } from '../contracts'

type Queues = Pick<InputCoordinator, 'getProjection' | 'drop' | 'stop' | 'resume'>

/** Stops the turn that a guest has begun. What others have sent goes on behind it, unless the user had paused that. */
export async function stopGuestTurn(
  queues: Queues,
  sessionId: string,
  stop: (sessionId: string) => Promise<void> = queues.stop,
): Promise<InputQueueProjection> {
  const { queuePaused } = queues.getProjection(sessionId)
  await stop(sessionId)
  return queuePaused ? queues.getProjection(sessionId) : queues.resume(sessionId)
}

/** One guest has left the session, or all have: nothing that they have sent begins any more, or goes on. */
export async function endGuestWork(
  queues: Queues & Pick<InputCoordinator, 'ensureQueueRestored'>,
  sessionId: string,
  memberId?: string,
): Promise<void> {
  await queues.ensureQueueRestored(sessionId)
  const isMeant = (id: string | undefined) => id !== undefined && (memberId === undefined || id === memberId)
  const { pendingQueue, activeGuestId } = queues.getProjection(sessionId)
  for (const { clientId, sharedTaskAuthor } of pendingQueue) {
    if (isMeant(sharedTaskAuthor?.memberId)) queues.drop(sessionId, clientId)
  }
  if (isMeant(activeGuestId)) await stopGuestTurn(queues, sessionId)
}
