/*
 * Condenses an event into the outcome of its turn: error, cancelled or done.
 */
import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import type { LiveSession, TurnOutcome } from './contracts'

/** What the terminal event of a turn says to the input queue. */
export function turnOutcomeOf(
  event: SessionEvent,
  session: Pick<LiveSession, 'instanceId' | 'getTurnGeneration'>,
): TurnOutcome {
  // What the event says of its turn and session instance goes first; the session's present values
  // only fill gaps.
  const about = {
    turnGeneration: event.sessionTurnGeneration ?? session.getTurnGeneration(),
    sessionInstanceId: event.sessionInstanceId ?? session.instanceId,
  }
  if (event.type === 'error') {
    const { message, reason, sdkError, errorStatus, resetAtMs, mustRepeatInput = false } = event.data
    // Falsy details are left out altogether, so an `errorStatus` or `resetAtMs` of 0 doesn't
    // appear either.
    const error = {
      message,
      ...(reason && { reason }),
      ...(sdkError && { sdkError }),
      ...(errorStatus && { errorStatus }),
      ...(resetAtMs && { resetAtMs }),
    }
    return { kind: 'error', message, ...(reason && { reason }), error, mustRepeatInput, ...about }
  }
  // An event of another type has no status here and counts as done.
  const { status, reason } = event.type === 'done' ? event.data : {}
  return { kind: status === 'cancelled' ? 'cancelled' : 'done', ...(reason && { reason }), ...about }
}
