import type { InputCoordinator } from '../../engine'

/**
 * After a start of the app: whether its last end has cut the session's turn off. Whoever writes next lets that go on. An
 * input that only waits goes on by itself, since nobody is at the desk to let it.
 */
export async function wasCutOff(
  coordinator: Pick<InputCoordinator, 'ensureQueueRestored' | 'getProjection' | 'resume'>,
  sessionId: string,
  clientId: string,
): Promise<boolean> {
  await coordinator.ensureQueueRestored(sessionId)
  const { pendingQueue, queuePaused, recovery } = coordinator.getProjection(sessionId)
  if ((queuePaused && pendingQueue[0]?.autoResumeInfo !== undefined) || recovery?.kind === 'active-turn') return true
  if (queuePaused && pendingQueue[0]?.clientId === clientId) coordinator.resume(sessionId)
  return false
}
