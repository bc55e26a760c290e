import type { InputQueueProjection, QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import type { InputCoordinator } from '../contracts'

type Queues = Pick<InputCoordinator, 'getProjection' | 'drop' | 'stop' | 'resume'>

/** Stops the turn that somebody else has begun. What others have sent goes on behind it, unless the user had paused that. */
export async function stopTurnOfOthers(
  queues: Queues,
  sessionId: string,
  stop: (sessionId: string) => Promise<void> = queues.stop,
): Promise<InputQueueProjection> {
  const { queuePaused } = queues.getProjection(sessionId)
  await stop(sessionId)
  return queuePaused ? queues.getProjection(sessionId) : queues.resume(sessionId)
}

type Sent = Pick<QueuedAgentInput, 'sharedTaskAuthor' | 'sourceDevice'>

/** One guest has left the session, or all have: nothing that they have sent begins any more, or goes on. */
export async function endGuestWork(
  queues: Queues & Pick<InputCoordinator, 'ensureQueueRestored'>,
  sessionId: string,
  memberId?: string,
): Promise<void> {
  await queues.ensureQueueRestored(sessionId)
  const isMeant = (id: string | undefined) => id !== undefined && (memberId === undefined || id === memberId)
  const { activeGuestId } = queues.getProjection(sessionId)
  await endWork(queues, sessionId, isMeant(activeGuestId), ({ sharedTaskAuthor }) =>
    isMeant(sharedTaskAuthor?.memberId),
  )
}

/** The same for a computer or phone that the user has shut out; null: for all of them. */
export async function endDeviceWork(queues: Queues, sessionId: string, deviceId: string | null): Promise<void> {
  const isMeant = (id: string | undefined) => id !== undefined && (deviceId === null || id === deviceId)
  const { activeDeviceId } = queues.getProjection(sessionId)
  await endWork(queues, sessionId, isMeant(activeDeviceId), ({ sourceDevice }) => isMeant(sourceDevice?.deviceId))
}

async function endWork(queues: Queues, sessionId: string, isActive: boolean, isMeant: (sent: Sent) => boolean) {
  for (const input of queues.getProjection(sessionId).pendingQueue) {
    if (isMeant(input)) queues.drop(sessionId, input.clientId)
  }
  if (isActive) await stopTurnOfOthers(queues, sessionId)
}
