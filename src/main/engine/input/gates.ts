import { type AgentInputState, isBeingEdited, nextEntry } from './state'

export type DrainGate =
  | 'queue-restore-in-progress'
  | 'queue-restore-failed'
  | 'queue-empty'
  | 'queue-paused-by-restore'
  | 'queue-paused'
  | 'abort-pending'
  | 'recovery-pending'
  | 'dispatch-boundary-busy'
  | 'steering'
  | 'edit-lock'
  | 'resume-wait'

/** The first closed gate, or null: the head of the queue may go to the agent. */
export function explainDrainBlockGate(
  state: AgentInputState,
  isSessionRunning: () => boolean,
  now: number,
): DrainGate | null {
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
