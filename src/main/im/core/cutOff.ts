import { isUserSpeaking } from '@marnu/maker-shared/authority'
import type { InputCoordinator, InputRecords } from '../../engine'

type Queue = Pick<InputCoordinator, 'ensureQueueRestored' | 'getProjection' | 'resume' | 'drop'>

/**
 * After a start of the app: whether its last end has cut the turn of this input off. Whoever writes next lets that go on. An
 * input that no agent has had yet goes on by itself, since nobody is at the desk to let it.
 */
export async function wasCutOff(
  coordinator: Queue,
  inputRecords: Pick<InputRecords, 'readInputEnd'>,
  sessionId: string,
  clientId: string,
): Promise<boolean> {
  await coordinator.ensureQueueRestored(sessionId)
  const { pendingQueue, queuePaused, recovery } = coordinator.getProjection(sessionId)
  // It was on its way to the agent.
  if (recovery?.clientId === clientId) {
    coordinator.resume(sessionId)
    return false
  }
  if (pendingQueue.some((waiting) => waiting.clientId === clientId)) {
    if (queuePaused) letGoOn(coordinator, sessionId, clientId)
    return false
  }
  const [next] = pendingQueue
  if (recovery?.kind !== 'active-turn' && !(queuePaused && next?.autoResumeInfo)) return false
  // Earlier ones have ended, though their chat may not have heard of it.
  const end = await inputRecords.readInputEnd(sessionId, clientId)
  return !end || (end.isLast && end.kind === 'error')
}

/** As if it had just come: it takes the place of the turn that was cut off. What the user has begun waits for the user. */
function letGoOn(coordinator: Queue, sessionId: string, clientId: string): void {
  const { pendingQueue } = coordinator.getProjection(sessionId)
  const place = pendingQueue.findIndex((waiting) => waiting.clientId === clientId)
  const own = pendingQueue[place]
  const ahead = pendingQueue.slice(0, place).filter(({ isHeld }) => !isHeld)
  if (!own || ahead.some(({ authority }) => authority.trust !== 'others' && !isUserSpeaking(own.authority))) return
  for (const { clientId: cutOff, autoResumeInfo } of ahead) if (autoResumeInfo) coordinator.drop(sessionId, cutOff)
  coordinator.resume(sessionId)
}
