import type { AgentKind, StoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { DbClient } from '../../localDb'
import { RUN_PAGE } from './limits'
import type { ListPosition } from './runCursor'

export interface StoredRun {
  readonly id: string
  readonly provider: AgentKind
  readonly logicalAgentId: string
  readonly parentToolUseId: string | null
  /** The last four are JSON texts. */
  readonly aliases: string
  readonly providerRunIds: string
  readonly taskType: string | null
  readonly capabilities: string
  readonly activity: string
  readonly startedAt: number
  readonly updatedAt: number
}

/** A run with what its call says of it. */
export interface DescribedRun extends StoredRun {
  /** The content of the call's message, and its metadata. */
  readonly call: string | null
  readonly callMeta: string | null
}

/** The call of a subagent of which nothing was recorded: it is from an earlier time, or from the session this one was forked from. */
export interface UnrecordedRun {
  readonly id: string
  readonly agentKind: StoredAgentKind | null
  readonly call: string
  readonly callMeta: string | null
  readonly startedAt: number
}

const COLUMNS = `runs.id, runs.provider, runs.logical_agent_id AS logicalAgentId,
  runs.parent_tool_use_id AS parentToolUseId, runs.aliases, runs.provider_run_ids AS providerRunIds,
  runs.task_type AS taskType, runs.capabilities, runs.activity, runs.started_at AS startedAt,
  runs.updated_at AS updatedAt`

/**
 * A run leaves the conversation together with the message before it: when the user goes back to before it, or clears the
 * conversation.
 */
const VISIBLE = `runs.deleted_at IS NULL
  AND runs.started_at > coalesce((SELECT cleared_at FROM sessions WHERE sessions.id = runs.session_id), -1)
  AND (SELECT rewind_at FROM messages WHERE messages.session_id = runs.session_id AND created_at <= runs.started_at
       ORDER BY created_at DESC, messages.rowid DESC LIMIT 1) IS NULL`

const CALL = `LEFT JOIN messages AS calls ON calls.id = (
  SELECT id FROM messages WHERE session_id = runs.session_id AND tool_use_id = runs.parent_tool_use_id
    AND role = 'tool_use' ORDER BY created_at DESC, messages.rowid DESC LIMIT 1)`

interface Wanted {
  readonly sessionId: string
  readonly provider: AgentKind
  readonly identities: readonly string[]
}

/** The newest run that one of these names means, whether the conversation still shows it or not. */
export async function matchingRow(
  db: DbClient,
  { sessionId, provider, identities }: Wanted,
): Promise<(StoredRun & { readonly isVisible: boolean }) | null> {
  const found = await db.queryOne<StoredRun & { readonly isVisible: number }>(
    `SELECT ${COLUMNS}, (${VISIBLE}) AS isVisible FROM subagent_runs AS runs
     WHERE runs.session_id = ? AND runs.provider = ? AND runs.id IN (
       SELECT run_id FROM subagent_run_aliases
       WHERE session_id = ? AND provider = ? AND alias IN (SELECT value FROM json_each(?)))
     ORDER BY isVisible DESC, runs.started_at DESC, runs.id DESC LIMIT 1`,
    [sessionId, provider, sessionId, provider, JSON.stringify(identities)],
  )
  return found ? { ...found, isVisible: found.isVisible === 1 } : null
}

/** By its id, or by any other name of the subagent. */
export async function resolveDetailRow(
  db: DbClient,
  sessionId: string,
  runIdOrAlias: string,
): Promise<DescribedRun | null> {
  const row = await db.queryOne<DescribedRun>(
    `SELECT ${COLUMNS}, calls.content AS call, calls.agent_meta AS callMeta FROM subagent_runs AS runs ${CALL}
     WHERE runs.session_id = ? AND ${VISIBLE} AND (runs.id = ? OR runs.id IN (
       SELECT run_id FROM subagent_run_aliases WHERE session_id = ? AND alias = ?))
     ORDER BY runs.id = ? DESC, runs.updated_at DESC, runs.id DESC LIMIT 1`,
    [sessionId, runIdOrAlias, sessionId, runIdOrAlias, runIdOrAlias],
  )
  return row ?? null
}

/** A page and one more, by which the caller sees that there is another page. */
export function listRows(
  db: DbClient,
  sessionId: string,
  after: ListPosition | undefined,
): Promise<readonly DescribedRun[]> {
  return db.query(
    `SELECT ${COLUMNS}, calls.content AS call, calls.agent_meta AS callMeta FROM subagent_runs AS runs ${CALL}
     WHERE runs.session_id = ? AND ${VISIBLE} ${after ? 'AND (runs.started_at, runs.id) < (?, ?)' : ''}
     ORDER BY runs.started_at DESC, runs.id DESC LIMIT ?`,
    [sessionId, ...(after ? [after.startedAt, after.id] : []), RUN_PAGE + 1],
  )
}

export function findCall(db: DbClient, sessionId: string, toolUseId: string): Promise<UnrecordedRun | undefined> {
  return db.queryOne(
    `SELECT id, agent_kind AS agentKind, content AS call, agent_meta AS callMeta, created_at AS startedAt FROM messages
     WHERE session_id = ? AND tool_use_id = ? AND role = 'tool_use' AND rewind_at IS NULL
     ORDER BY created_at DESC, messages.rowid DESC LIMIT 1`,
    [sessionId, toolUseId],
  )
}

/** What a call has answered; nothing as long as it hasn't. */
export async function findResult(db: DbClient, sessionId: string, toolUseId: string): Promise<string | undefined> {
  const row = await db.queryOne<{ content: string }>(
    `SELECT content FROM messages WHERE session_id = ? AND tool_use_id = ? AND role = 'tool_result' AND rewind_at IS NULL
     ORDER BY created_at DESC, messages.rowid DESC LIMIT 1`,
    [sessionId, toolUseId],
  )
  return row?.content
}
