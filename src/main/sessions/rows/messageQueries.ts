import type { DbClient } from '../../localDb'
import type { StoredMessageRow } from './messageRow'

const MESSAGE_COLUMNS = `id, client_id AS clientId, role, content, tool_use_id AS toolUseId, agent_meta AS agentMeta,
  created_at AS createdAt`

export interface StoredMessagePage {
  /** Oldest first. */
  readonly rows: readonly StoredMessageRow[]
  readonly hasMore: boolean
}

/**
 * The newest messages, or those before the one with this client id. Reads a stretch of the index, whatever the length of
 * the conversation. Null when the session or the message does not exist.
 */
export async function selectMessagePage(
  db: DbClient,
  sessionId: string,
  limit: number,
  before: string | null,
): Promise<StoredMessagePage | null> {
  const session = await db.queryOne<{ clearedAt: number | null }>(
    'SELECT cleared_at AS clearedAt FROM sessions WHERE id = ?',
    [sessionId],
  )
  if (!session) return null
  const anchor = before === null ? null : await findAnchor(db, sessionId, before)
  if (anchor === undefined) return null
  const newestFirst = await db.query<StoredMessageRow>(
    `SELECT ${MESSAGE_COLUMNS} FROM messages
     WHERE session_id = ? AND created_at > ? ${anchor ? 'AND (created_at, messages.rowid) < (?, ?)' : ''}
       AND rewind_at IS NULL AND role <> 'context_rebuild'
     ORDER BY created_at DESC, messages.rowid DESC LIMIT ?`,
    [sessionId, session.clearedAt ?? -1, ...(anchor ? [anchor.createdAt, anchor.rowid] : []), limit + 1],
  )
  return { rows: newestFirst.slice(0, limit).reverse(), hasMore: newestFirst.length > limit }
}

function findAnchor(db: DbClient, sessionId: string, clientId: string) {
  return db.queryOne<{ createdAt: number; rowid: number }>(
    'SELECT created_at AS createdAt, rowid FROM messages WHERE session_id = ? AND client_id = ?',
    [sessionId, clientId],
  )
}
