/*
 * Reads and writes the goal of a session in session_goals, and gathers from messages and spending
 * what is needed to judge a turn. A caller reads a goal, decides on it and hands the same object
 * back to changeGoal, which writes only if status and start are still those that were read. Times
 * come in as a parameter, so the caller's clock decides.
 */
import type { GoalLimits, GoalPatch, GoalState, GoalStatus } from '@marnu/maker-shared/goals'
import type { OwnerWork } from '../../foundation/ownerWork'

/**
 * The aliases give the rows the field names of GoalState, so that they need no mapping.
 */
const COLUMNS = `session_id AS sessionId, objective, status, budget_tokens AS budgetTokens, max_turns AS maxTurns,
  no_progress_limit AS noProgressLimit, turns_used AS turnsUsed, tokens_used AS tokensUsed,
  no_progress_streak AS noProgressStreak, last_reason AS lastReason, started_at AS startedAt, updated_at AS updatedAt`

type Db = OwnerWork['db']

export async function readGoal(db: Db, sessionId: string): Promise<GoalState | null> {
  const goal = `SELECT ${COLUMNS} FROM session_goals WHERE session_id = ?`
  return (await db.queryOne<GoalState>(goal, [sessionId])) ?? null
}

export function listActiveGoals(db: Db): Promise<readonly GoalState[]> {
  return db.query<GoalState>(`SELECT ${COLUMNS} FROM session_goals WHERE status = 'active'`)
}

/**
 * Replaces an earlier goal of the session as a whole. The counters and the last reason are not
 * named in the statement, so they start from their defaults again.
 */
export async function insertGoal(
  db: Db,
  sessionId: string,
  { objective, ...limits }: GoalLimits & { readonly objective: string },
  now: number,
): Promise<void> {
  // A limit that was not given is stored as null.
  const { budgetTokens = null, maxTurns = null, noProgressLimit = null } = limits
  // The agent kind is copied from the session's row, with 'cc' where that gives none.
  await db.exec(
    `INSERT OR REPLACE INTO session_goals
       (session_id, objective, status, budget_tokens, max_turns, no_progress_limit, agent_kind, started_at, updated_at)
     VALUES (?, ?, 'active', ?, ?, ?, coalesce((SELECT agent_kind FROM sessions WHERE id = ?), 'cc'), ?, ?)`,
    [sessionId, objective, budgetTokens, maxTurns, noProgressLimit, sessionId, now, now],
  )
}

export type GoalChange = Partial<Pick<GoalState, 'turnsUsed' | 'tokensUsed' | 'noProgressStreak' | 'startedAt'>> & {
  readonly status: GoalStatus
  readonly lastReason: string | null
}

/** Only while the goal is still in the expected state: who paused it meanwhile has the last word. */
export async function changeGoal(db: Db, goal: GoalState, change: GoalChange, now: number): Promise<boolean> {
  // Counters that the change leaves out are written back as they were in the goal that was read.
  const { turnsUsed = goal.turnsUsed, tokensUsed = goal.tokensUsed } = change
  const { noProgressStreak = goal.noProgressStreak, startedAt = goal.startedAt, status, lastReason } = change
  // The start is compared too, because a new goal can be active just like the old one. If a goal
  // was read as active with start 100 and has been replaced by one with start 200, no row matches.
  const { changes } = await db.exec(
    `UPDATE session_goals SET status = ?, last_reason = ?, turns_used = ?, tokens_used = ?, no_progress_streak = ?,
       started_at = ?, updated_at = ? WHERE session_id = ? AND status = ? AND started_at = ?`,
    [
      ...[status, lastReason, turnsUsed, tokensUsed, noProgressStreak, startedAt, now],
      ...[goal.sessionId, goal.status, goal.startedAt],
    ],
  )
  // False means that nothing was written and the caller's decision no longer applies.
  return changes > 0
}

/**
 * Leaves status, counters and start as they are, so a change based on an earlier read can still
 * match afterwards.
 */
export async function patchGoal(db: Db, goal: GoalState, patch: GoalPatch, now: number): Promise<void> {
  const { objective, maxTurns, budgetTokens, noProgressLimit } = { ...goal, ...patch }
  await db.exec(
    `UPDATE session_goals SET objective = ?, max_turns = ?, budget_tokens = ?, no_progress_limit = ?, updated_at = ?
     WHERE session_id = ?`,
    [objective, maxTurns, budgetTokens, noProgressLimit, now, goal.sessionId],
  )
}

export async function deleteGoal(db: Db, sessionId: string): Promise<void> {
  await db.exec('DELETE FROM session_goals WHERE session_id = ?', [sessionId])
}

/** Whether the agent has done anything since it was last told something. */
export async function hasUsedTools(db: Db, sessionId: string): Promise<boolean> {
  // Counts from the last user message that was not a steer: with a message at 10, a tool at 15 and
  // a steer at 20, the tool still counts. IS NOT also keeps messages without a delivery, where the
  // comparison with != would give null. Without any user message the answer is false.
  const used = `SELECT 1 FROM messages WHERE session_id = ? AND role = 'tool_use' AND created_at >= (
    SELECT max(created_at) FROM messages WHERE session_id = ? AND role = 'user'
      AND json_extract(agent_meta, '$.delivery') IS NOT 'steer') LIMIT 1`
  return Boolean(await db.queryOne(used, [sessionId, sessionId]))
}

/** What the session has used since, subagents included. */
export async function readUsedTokens(db: Db, sessionId: string, since: number): Promise<number> {
  // Adds up four kinds of tokens, so 10 + 20 + 30 + 0 gives 60. The start itself is included, and
  // no spending gives 0.
  const row = await db.queryOne<{ tokens: number }>(
    `SELECT coalesce(sum(input_tokens + output_tokens + cache_read_tokens + cache_create_tokens), 0) AS tokens
     FROM spending WHERE session_id = ? AND used_at >= ?`,
    [sessionId, since],
  )
  return row?.tokens ?? 0
}
