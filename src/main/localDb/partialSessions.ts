import { runAsBackgroundDbWork } from './background'
import type { DbClient } from './types'

// Sessions that come into the database piece by piece. Until one is there as a whole it has messages but no session, so
// nobody sees it.

const ROWS_AT_ONCE = 500

/** An id for a new session. One that was deleted keeps its own. */
export async function freeSessionId(db: DbClient, key: string): Promise<string> {
  for (let count = 1; ; count++) {
    const id = count === 1 ? key : `${key}-${count}`
    if (!(await db.queryOne('SELECT 1 FROM sessions WHERE id = ?', [id]))) return id
  }
}

/** Takes away what was cut off. `starts`: of the ids of such sessions. */
export async function removeUnfinished(db: DbClient, starts: readonly string[]): Promise<void> {
  await runAsBackgroundDbWork(async () => {
    const unfinished = await db.query<{ id: string }>(
      `SELECT DISTINCT session_id AS id FROM messages
       WHERE (${idsOf('session_id', starts)}) AND session_id NOT IN (SELECT id FROM sessions)`,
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

/** A condition that the index of the column answers. Each start ends with "-". */
export const idsOf = (column: string, starts: readonly string[]) =>
  starts.map((start) => `(${column} >= '${start}' AND ${column} < '${start.slice(0, -1)}.')`).join(' OR ')
