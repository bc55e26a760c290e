/*
 * Reads sessions from the database as rows for display, by their ids or page by page. Both ways
 * pass through `fillMissingPreviews` before the conversion, so a read can also write: previews and
 * counts that are null get stored on the way.
 */
import type { SessionRow, SessionStatus } from '@marnu/maker-shared/sessionRecords'
import type { DbClient } from '../../localDb'
import { IS_LISTED } from './isListed'
import { fillMissingPreviews } from './missingPreviews'
import { SESSION_COLUMNS, type StoredSession, toSessionRow } from './storedSession'

/** In the order of the ids; unknown ones are left out. */
export async function selectSessionsByIds(db: DbClient, ids: readonly string[]): Promise<SessionRow[]> {
  // An id that is asked for twice comes back once, at its first place: b, a, b gives b, a.
  const distinct = [...new Set(ids)]
  const rows = await db.query<StoredSession>(
    `SELECT ${SESSION_COLUMNS} FROM sessions WHERE id IN (SELECT value FROM json_each(?))`,
    [JSON.stringify(distinct)],
  )
  // `IN` promises no order, so the rows are looked up by id afterwards.
  const byId = new Map((await fillMissingPreviews(db, rows)).map((row) => [row.id, toSessionRow(row)]))
  return distinct.flatMap((id) => byId.get(id) ?? [])
}

export async function selectSession(db: DbClient, id: string): Promise<SessionRow | null> {
  return (await selectSessionsByIds(db, [id]))[0] ?? null
}

export interface SessionPageRequest {
  readonly status: SessionStatus
  readonly limit: number
  /** The last session of the page before. */
  readonly before: { readonly updatedAt: number; readonly id: string } | null
}

/** Newest first. */
export async function selectSessionListRows(db: DbClient, page: SessionPageRequest): Promise<SessionRow[]> {
  const { status, limit, before } = page
  // The pair is compared in the same order as it is sorted. After a page that ended with time 100
  // and id m, the next one begins with ids below m at time 100, then older times. Without the id,
  // sessions of equal time could be skipped or repeated.
  const rows = await db.query<StoredSession>(
    `SELECT ${SESSION_COLUMNS} FROM sessions
     WHERE status = ? AND ${IS_LISTED}
       ${before ? 'AND (updated_at, id) < (?, ?)' : ''}
     ORDER BY updated_at DESC, id DESC LIMIT ?`,
    [status, ...(before ? [before.updatedAt, before.id] : []), limit],
  )
  return (await fillMissingPreviews(db, rows)).map(toSessionRow)
}
