/*
 * Turns the state of a branch into what a push control needs: whether it is off, the reason, and a
 * tooltip. The reason comes from a fixed order of checks, and the first that applies wins. Without
 * a reason, the tooltip says what the push would do.
 */
import type { Translate } from '../../../texts'

export interface BranchState {
  readonly branch: string | null
  readonly ahead: number
  readonly behind: number
  readonly upstream: string | null
  /** There is a remote to push to. */
  readonly hasTarget: boolean
  readonly canWrite: boolean
  /** Why nothing can be written. */
  readonly writeDisabledText: string | null
  /** A push is running. */
  readonly pending: boolean
}

export interface PushReadiness {
  readonly disabled: boolean
  readonly disabledReason: string | null
  readonly tooltip: string
}

/** Whether the branch can be pushed, and what that would do. */
export function pushReadiness(state: BranchState, t: Translate): PushReadiness {
  const { ahead, behind, upstream, pending } = state
  const disabledReason = disabledReasonOf(state, t)
  // Being behind counts before being ahead: with an upstream, 2 ahead and 3 behind, nothing blocks
  // the push and the text names the 3.
  const ready =
    upstream === null
      ? t('rightSidebar.review.push.readyNoUpstream')
      : behind > 0
        ? t('rightSidebar.review.push.readyForceCandidate', { count: behind })
        : t('rightSidebar.review.push.ready', { count: ahead })
  // A running push disables without adding a reason, so the tooltip can still be the ready text.
  return { disabled: disabledReason !== null || pending, disabledReason, tooltip: disabledReason ?? ready }
}

function disabledReasonOf(state: BranchState, t: Translate): string | null {
  const { branch, ahead, behind, upstream, hasTarget, canWrite, writeDisabledText, pending } = state
  if (branch === null) return t('rightSidebar.review.push.disabledNoBranch')
  // During a push a closed write gate is not reported; the checks below still run.
  if (!canWrite && !pending) return writeDisabledText ?? t('rightSidebar.review.push.disabledWriteGate')
  if (!hasTarget) return t('rightSidebar.review.actions.noRemote')
  // Without an upstream the counts do not matter: a branch that is 0 ahead can still be pushed.
  if (upstream === null || ahead > 0) return null
  return behind > 0
    ? t('rightSidebar.review.push.disabledBehindOnly', { count: behind })
    : t('rightSidebar.review.push.synced')
}
