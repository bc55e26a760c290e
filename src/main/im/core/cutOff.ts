import type { InputCoordinator, InputRecords } from '../../engine'

/**
 * After a start of the app: whether its last end has cut the turn of this input off. Whoever writes next lets that go on. An
 * input that only waits goes on by itself, since nobody is at the desk to let it.
 */
export async function wasCutOff(
  coordinator: Pick<InputCoordinator, 'ensureQueueRestored' | 'getProjection' | 'resume'>,
  inputRecords: Pick<InputRecords, 'readInputEnd'>,
  sessionId: string,
  clientId: string,
): Promise<boolean> {
  await coordinator.ensureQueueRestored(sessionId)
  const { pendingQueue, queuePaused, recovery } = coordinator.getProjection(sessionId)
  const [next] = pendingQueue
  if (queuePaused && next?.clientId === clientId) coordinator.resume(sessionId)
  if (pendingQueue.some((waiting) => waiting.clientId === clientId)) return false
  if (recovery?.kind !== 'active-turn' && !(queuePaused && next?.autoResumeInfo)) return false
  // Earlier ones have ended, though their chat may not have heard of it.
  const end = await inputRecords.readInputEnd(sessionId, clientId)
  return !end || (end.isLast && end.kind === 'error')
}
