import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import { saysStopped } from '@marnu/maker-shared/toolCalls/stoppedCall'
import { boundToolResult } from '@marnu/maker-shared/toolCalls/toolResults'
import type { LiveSession } from '../../engine'
import { redactTurnError } from '../persister/turnErrorContent'

/** The event as it may be stored and shown: without secrets, of a bounded size, and about one tool call at a time. */
export function prepareSessionEvent(event: SessionEvent): readonly SessionEvent[] {
  // Whoever keeps the changes of the turns hears it from the session. It can be very large.
  if (event.type === 'turn_diff') return []
  if (event.type === 'error') return [{ ...event, data: redactTurnError(event.data) }]
  if (event.type === 'tool_result_full') {
    const { fullText, isError } = event.data
    // Who reads the history gets only the beginning of what a tool has answered.
    const isStopped = isError !== false && saysStopped(fullText)
    const marked = isStopped ? { ...event, agentMeta: { ...event.agentMeta, callOutcome: 'stopped' } } : event
    return [{ ...marked, data: { ...event.data, fullText: boundToolResult(fullText) } }]
  }
  if (event.type === 'tool_result' && event.data.toolUseIds.length > 1) {
    return event.data.toolUseIds.map((id) => ({ ...event, data: { ...event.data, toolUseIds: [id] } }))
  }
  return [event]
}

/** The event ends a turn that is over already: a newer one must not end with it. */
export function isFencedStaleSessionTerminal(session: LiveSession, event: SessionEvent): boolean {
  const { sessionTurnGeneration } = event
  return sessionTurnGeneration !== undefined && sessionTurnGeneration < session.getTurnGeneration()
}
