import type { RecycleRecord } from './journal'

export const MAX_RECYCLE_FAILURES = 8
export const MAX_RECYCLE_FAILED_WORK_MS = 30 * 60_000
const FIRST_WAIT_MS = 5000
const LONGEST_WAIT_MS = 30 * 60_000

/** The user, or an operation of git that he began, keeps the worktree. */
const KEEPING = new Set(['keep-sentinel', 'git-operation'])
/** These pass when a session ends or its worktree is asked for again; no clock helps. */
const WAITING = new Set(['in-use', 'cancelled'])
const PERMANENT = new Set(['no-encryption'])

/** What a try that did not finish leaves in the record. */
export function deferRecycle(record: RecycleRecord, reason: string, workMs: number, now: number): RecycleRecord {
  if (KEEPING.has(reason) || WAITING.has(reason)) {
    return { ...record, reason, state: KEEPING.has(reason) ? 'kept' : 'waiting', nextAttemptAt: 0 }
  }
  const failures = record.failures + 1
  const failedWorkMs = record.failedWorkMs + Math.max(0, workMs)
  const isOver = PERMANENT.has(reason) || failures >= MAX_RECYCLE_FAILURES || failedWorkMs >= MAX_RECYCLE_FAILED_WORK_MS
  const wait = Math.min(LONGEST_WAIT_MS, FIRST_WAIT_MS * 2 ** failures)
  return {
    ...record,
    reason,
    failures,
    failedWorkMs,
    state: isOver ? 'paused' : 'retrying',
    nextAttemptAt: isOver ? 0 : now + wait,
  }
}
