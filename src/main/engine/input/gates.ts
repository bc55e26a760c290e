import type { AgentInputState } from './state'

export type DrainGate =
  | 'queue-restore-in-progress'
  | 'queue-restore-failed'
  | 'queue-empty'
  | 'queue-paused-by-restore'
  | 'queue-paused'
  | 'abort-pending'
  | 'recovery-pending'
  | 'dispatch-boundary-busy'

/** The first closed gate, or null: the head of the queue may go to the agent. */
export function explainDrainBlockGate(state: AgentInputState, isSessionRunning: () => boolean): DrainGate | null {
  if (state.restore === 'running' || state.restore === 'not-attempted') return 'queue-restore-in-progress'
  if (state.restore === 'failed') return 'queue-restore-failed'
  if (!state.pendingQueue.length) return 'queue-empty'
  if (state.queuePaused) return state.queuePausedByRestore ? 'queue-paused-by-restore' : 'queue-paused'
  if (state.queueAbortPending) return 'abort-pending'
  if (state.recovery) return 'recovery-pending'
  return state.activeTurn || state.isCompacting || isSessionRunning() ? 'dispatch-boundary-busy' : null
}
