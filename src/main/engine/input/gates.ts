import { type AgentInputState, isBeingEdited, nextEntry } from './state'

/**
 * What can keep the head of the queue from the agent, and who looks again once that may be over. "when-told": whoever opens
 * the gate drains the queue. "soon": it can open without a word. "in-time": at the time that the input itself names.
 */
const LOOKS_AGAIN = {
  'queue-restore-in-progress': 'when-told',
  'queue-restore-failed': 'when-told',
  'queue-empty': 'when-told',
  'queue-paused-by-restore': 'when-told',
  'queue-paused': 'when-told',
  'abort-pending': 'soon',
  'recovery-pending': 'when-told',
  'dispatch-boundary-busy': 'soon',
  steering: 'when-told',
  'edit-lock': 'soon',
  'resume-wait': 'in-time',
  elsewhere: 'soon',
} as const

type DrainGate = keyof typeof LOOKS_AGAIN

export interface ClosedGate {
  readonly gate: DrainGate
  readonly looksAgain: (typeof LOOKS_AGAIN)[DrainGate]
}

/** The first closed gate, or null: the head of the queue may go to the agent. */
export function findClosedGate(
  state: AgentInputState,
  isSessionRunning: () => boolean,
  isElsewhere: () => boolean,
  now: number,
): ClosedGate | null {
  const gate = explainDrainBlockGate(state, isSessionRunning, now) ?? (isElsewhere() ? 'elsewhere' : null)
  return gate && { gate, looksAgain: LOOKS_AGAIN[gate] }
}

function explainDrainBlockGate(state: AgentInputState, isSessionRunning: () => boolean, now: number): DrainGate | null {
  if (state.restore === 'running' || state.restore === 'not-attempted') return 'queue-restore-in-progress'
  if (state.restore === 'failed') return 'queue-restore-failed'
  const next = nextEntry(state)
  if (!next) return 'queue-empty'
  if (state.queuePaused) return state.queuePausedByRestore ? 'queue-paused-by-restore' : 'queue-paused'
  if (state.queueAbortPending) return 'abort-pending'
  if (state.recovery) return 'recovery-pending'
  if (state.activeTurn || state.isCompacting || state.isHistoryChanging || isSessionRunning()) {
    return 'dispatch-boundary-busy'
  }
  if (state.steering.size) return 'steering'
  if (isBeingEdited(state, next.item.clientId, now)) return 'edit-lock'
  return (next.item.autoResumeInfo?.resumeAtMs ?? 0) > now ? 'resume-wait' : null
}
