/*
 * Sends orders for worktrees to the host and keeps the status of their sessions in step. The
 * describe functions turn a refused order into a text for the user.
 */
import type { WorktreeInOverview, WorktreeOrder } from '@marnu/maker-shared/channels'
import { bridgeOf, hostBridge } from '../../host'
import { extractIpcError } from '../../ipcError'
import { describeFailure, type Translate } from '../../texts'

export const activeSessionsOf = ({ sessions }: WorktreeInOverview) => sessions.filter(({ isArchived }) => !isArchived)

/**
 * Whoever works in a worktree that goes leaves first, and finds it again when it comes back. Where the order is refused,
 * everybody stays.
 */
export async function orderWorktree(worktree: WorktreeInOverview, order: WorktreeOrder): Promise<void> {
  const { control } = hostBridge.worktreeRecycle
  const leaving = order.action === 'put-away' || order.action === 'delete' ? activeSessionsOf(worktree) : []
  // The trial comes before any session is touched: if it is refused, the error leaves here and no
  // status has changed.
  if (leaving.length > 0) await control({ ...order, isTrial: true } as WorktreeOrder)
  for (const { id } of leaving) await bridgeOf(id).localDb.sessions.setStatus(id, 'archived')
  try {
    await control(order)
  } catch (failure) {
    // The real order can still fail after the trial. The sessions archived above become active
    // again, and the caller gets the failure.
    for (const { id } of leaving) await bridgeOf(id).localDb.sessions.setStatus(id, 'active')
    throw failure
  }
}

const REASONS = ['in-use', 'keep-sentinel', 'git-operation', 'no-encryption'] as const

export function describeReason(reason: string | null, t: Translate): string {
  const known = REASONS.find((one) => one === reason)
  return known ? t(`worktreeSettings.reason.${known}`) : ''
}

export function describeRefusal(failure: unknown, t: Translate): string {
  const { code, message = '' } = extractIpcError(failure) ?? {}
  if (code === 'STALE_DIFF') return t('worktreeSettings.changed')
  // Falls through in two cases: another code, or a reason not in REASONS, for which describeReason
  // gives an empty string. So 'in-use' gets its own text, an unknown reason the general one.
  return (code === 'PRECONDITION_FAILED' && describeReason(message, t)) || describeFailure(failure)
}
