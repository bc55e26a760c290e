import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { type DbClient, runAsBackgroundDbWork } from '../../localDb'
import { keyOf } from './conversations'

const ROWS_AT_ONCE = 500

export interface StoredSession {
  readonly id: string
  readonly updatedAt: number
}

export interface StoredSessions {
  /** What was imported, by the keys of the conversations. */
  readonly imported: ReadonlyMap<string, StoredSession>
  /** The agents' ids of the conversations that sessions go on with. */
  readonly agentSessionIds: ReadonlySet<string>
}

const KEY = /^(?:claude|codex|pi)-[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/

export async function readStoredSessions(db: DbClient): Promise<StoredSessions> {
  const rows = await db.query<StoredSession & { readonly agentSessionId: string | null }>(
    `SELECT id, sdk_session_id AS agentSessionId, updated_at AS updatedAt FROM sessions
     WHERE status <> 'deleted' AND (sdk_session_id IS NOT NULL OR ${idsOf('id')})`,
  )
  const imported = rows.flatMap((row) => {
    const [key] = KEY.exec(row.id) ?? []
    return key ? [[key, row] as const] : []
  })
  return {
    imported: new Map(imported),
    agentSessionIds: new Set(rows.flatMap(({ agentSessionId }) => agentSessionId ?? [])),
  }
}

/** An id for a new session. One that was deleted keeps its own. */
export async function freeSessionId(db: DbClient, key: string): Promise<string> {
  for (let count = 1; ; count++) {
    const id = count === 1 ? key : `${key}-${count}`
    if (!(await db.queryOne('SELECT 1 FROM sessions WHERE id = ?', [id]))) return id
  }
}

/**
 * Until a conversation is there as a whole it has messages but no session, so nobody sees it. Here what an import has left
 * that was cut off goes again.
 */
export async function removeUnfinished(db: DbClient): Promise<void> {
  await runAsBackgroundDbWork(async () => {
    const unfinished = await db.query<{ id: string }>(
      `SELECT DISTINCT session_id AS id FROM messages
       WHERE (${idsOf('session_id')}) AND session_id NOT IN (SELECT id FROM sessions)`,
    )
    for (const { id } of unfinished) await removeMessages(db, id)
  })
}

export async function removeMessages(db: DbClient, sessionId: string): Promise<void> {
  for (let changes = ROWS_AT_ONCE; changes === ROWS_AT_ONCE; ) {
    const removed = await db.exec(
      'DELETE FROM messages WHERE rowid IN (SELECT rowid FROM messages WHERE session_id = ? LIMIT ?)',
      [sessionId, ROWS_AT_ONCE],
    )
    changes = removed.changes
  }
}

/** A condition that the index of the column answers. */
const idsOf = (column: string) =>
  AGENT_KINDS.map((agent) => keyOf(agent, ''))
    .map((start) => `(${column} >= '${start}' AND ${column} < '${start.slice(0, -1)}.')`)
    .join(' OR ')
