import type { InputCoordinator, TurnOutcome } from '../engine'
import type { SessionRecords } from './types'

export type WorkEnd = Pick<TurnOutcome, 'kind' | 'message'>

interface WorkEndsDeps {
  readonly coordinator: Pick<InputCoordinator, 'getProjection' | 'follow'>
  readonly records: Pick<SessionRecords, 'onTurnEnded'>
}

/**
 * Tells of every session how the work on a message has ended: with its turn or, when that was to go on by itself, when it
 * does so no more. `inputId`: with which message the turn began; null when the agent went on without one.
 */
export function onWorkEnded(
  { coordinator, records }: WorkEndsDeps,
  listener: (sessionId: string, end: WorkEnd, inputId: string | null) => void,
): () => void {
  /** Sessions with a turn that goes on by itself. What ends there until then is a part of it. */
  const goingOn = new Set<string>()
  return records.onTurnEnded(({ id }, outcome) => {
    if (goingOn.has(id)) return
    // Only now is it known with which message the turn began.
    const { activeClientId } = coordinator.getProjection(id)
    if (!outcome.willResume || activeClientId === null) return listener(id, outcome, activeClientId)
    goingOn.add(id)
    void coordinator.follow(id, activeClientId).then(({ kind, message }) => {
      goingOn.delete(id)
      if (kind !== 'left') listener(id, { kind, ...(message && { message }) }, activeClientId)
    })
  })
}
