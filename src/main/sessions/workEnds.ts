import type { InputCoordinator, TurnOutcome } from '../engine'
import type { SessionRecords } from './types'

export type WorkEnd = Pick<TurnOutcome, 'kind' | 'message'>

interface WorkEndsDeps {
  readonly coordinator: Pick<InputCoordinator, 'getProjection' | 'onProjection'>
  readonly records: Pick<SessionRecords, 'onTurnEnded'>
}

/**
 * Tells how the work on a message has ended: with its turn or, when that was to go on by itself, when it does so no more.
 * `inputId`: with which message the turn began.
 */
export function onWorkEnded(
  { coordinator, records }: WorkEndsDeps,
  listener: (sessionId: string, end: WorkEnd, inputId: string | null) => void,
): () => void {
  /** What interrupted turns are to go on with, and what they began with. */
  const continuations = new Map<string, string>()
  const interrupted = new Map<string, string | null>()
  const stops = [
    records.onTurnEnded(({ id }, outcome) => {
      // Only now is it known with which message the turn began.
      const { activeClientId } = coordinator.getProjection(id)
      if (continuations.get(id) === activeClientId) continuations.delete(id)
      if (outcome.willResume) return void interrupted.set(id, activeClientId)
      interrupted.delete(id)
      listener(id, outcome, activeClientId)
    }),
    coordinator.onProjection(({ sessionId, pendingQueue, activeClientId, recovery, error }) => {
      const waiting = pendingQueue.find((input) => input.autoResumeInfo && input.clientId !== recovery?.clientId)
      if (waiting) return void continuations.set(sessionId, waiting.clientId)
      const continuation = continuations.get(sessionId)
      if (continuation === undefined || continuation === activeClientId) return
      // Somebody has dropped it, or it did not reach its agent: no end of a turn follows.
      continuations.delete(sessionId)
      const end: WorkEnd = error === null ? { kind: 'cancelled' } : { kind: 'error', message: error }
      listener(sessionId, end, interrupted.get(sessionId) ?? continuation)
    }),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}
