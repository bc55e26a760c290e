import type { DbClient } from '../localDb'
import {
  CUTOFF_KEY,
  DIM,
  EMBED_ROLES,
  LOOKED_THROUGH_AT_ONCE,
  MAX_TEXT_BYTES,
  MESSAGES_AT_ONCE,
  MODEL_ID,
  NOTED_KEY,
  SOURCE,
  VEC_TABLE,
} from './limits'

const ROLES = EMBED_ROLES.map((role) => `'${role}'`).join(', ')

/** What was said before the user allowed it is never sent. */
export async function ensureCutoff(db: DbClient, now = Date.now()): Promise<number> {
  const keep = 'INSERT OR IGNORE INTO embedding_meta (key, value) VALUES (?, ?)'
  const { changes } = await db.exec(keep, [CUTOFF_KEY, String(now)])
  const latest = changes && (await db.queryOne<MessagePlace>(`${PLACES} ORDER BY rowid DESC LIMIT 1`))
  if (latest) await keepNoted(db, latest)
  const row = await db.queryOne<{ value: string }>('SELECT value FROM embedding_meta WHERE key = ?', [CUTOFF_KEY])
  const cutoff = Number(row?.value)
  return Number.isFinite(cutoff) ? cutoff : now
}

export async function forgetCutoff(db: DbClient): Promise<void> {
  await db.exec('DELETE FROM embedding_meta WHERE key = ?', [CUTOFF_KEY])
}

/** Where there is no table yet, or no longer, nothing has been done. */
export async function ensureVectorTable(db: DbClient, now = Date.now()): Promise<void> {
  if (await db.queryOne('SELECT 1 FROM sqlite_master WHERE name = ?', [VEC_TABLE])) return
  await db.exec(`CREATE VIRTUAL TABLE IF NOT EXISTS ${VEC_TABLE} USING vec0(embedding float[${DIM}])`)
  await db.exec(
    "UPDATE embedding_jobs SET status = 'pending', scheduled_at = ? WHERE status = 'done' AND vec_table = ?",
    [now, VEC_TABLE],
  )
}

/** Notes the messages of a session that nobody has noted yet. */
export async function enqueueNewMessages(db: DbClient, cutoff: number, sessionId: string): Promise<void> {
  while (await enqueueSome(db, cutoff, 'session_id = ?', [sessionId]));
}

/** What the end of the app has cut off. All that lies up to a message has been noted, so each start goes on from there. */
export async function enqueueLeftMessages(db: DbClient, cutoff: number, isWanted: () => boolean): Promise<void> {
  let from = await readNoted(db)
  while (isWanted()) {
    const to = await db.queryOne<MessagePlace>(
      `SELECT * FROM (${PLACES} WHERE rowid > ? ORDER BY rowid LIMIT ?) ORDER BY place DESC LIMIT 1`,
      [from, LOOKED_THROUGH_AT_ONCE],
    )
    if (!to) return
    const isLeft = `rowid > ? AND rowid <= ? AND session_id NOT IN (SELECT id FROM sessions WHERE status = 'deleted')`
    while (await enqueueSome(db, cutoff, isLeft, [from, to.place]));
    await keepNoted(db, to)
    from = to.place
  }
}

interface MessagePlace {
  readonly place: number
  readonly id: string
}

const PLACES = 'SELECT rowid AS place, id FROM messages'

const keepNoted = (db: DbClient, { place, id }: MessagePlace) =>
  db.exec('INSERT OR REPLACE INTO embedding_meta (key, value) VALUES (?, ?)', [NOTED_KEY, `${place} ${id}`])

/** From the first one again when another message stands there: a database that was made smaller counts anew. */
async function readNoted(db: DbClient): Promise<number> {
  const noted = await db.queryOne<{ place: number }>(
    `SELECT messages.rowid AS place FROM embedding_meta JOIN messages
       ON messages.rowid = CAST(value AS INTEGER) AND value = messages.rowid || ' ' || messages.id WHERE key = ?`,
    [NOTED_KEY],
  )
  return noted?.place ?? 0
}

async function enqueueSome(
  db: DbClient,
  cutoff: number,
  condition: string,
  params: readonly unknown[],
): Promise<boolean> {
  const messages = await db.query<{ id: string }>(
    `SELECT id FROM messages WHERE ${condition} AND created_at >= ? AND role IN (${ROLES}) AND rewind_at IS NULL
       AND NOT EXISTS (SELECT 1 FROM embedding_jobs WHERE source = '${SOURCE}' AND source_id = messages.id
         AND chunk_index = 0 AND model_id = '${MODEL_ID}' AND vec_table = '${VEC_TABLE}')
     LIMIT ?`,
    [...params, cutoff, MESSAGES_AT_ONCE],
  )
  if (messages.length) {
    const items = messages.map(({ id }) => ({ sourceId: id, modelId: MODEL_ID, vecTable: VEC_TABLE }))
    await db.tx('embedding.enqueue', { source: SOURCE, items, now: Date.now() })
  }
  return messages.length === MESSAGES_AT_ONCE
}

/** One text for each job, in their order; null for a message that is gone, was taken back or deleted, or says nothing. */
export async function getTextsForJobs(
  db: DbClient,
  jobs: readonly { readonly sourceId: string }[],
): Promise<readonly (string | null)[]> {
  const rows = await db.query<{ id: string; text: string | null }>(
    `SELECT id, message_search_text(role, content) AS text FROM messages
     WHERE id IN (SELECT value FROM json_each(?)) AND rewind_at IS NULL
       AND session_id NOT IN (SELECT id FROM sessions WHERE status = 'deleted')`,
    [JSON.stringify(jobs.map(({ sourceId }) => sourceId))],
  )
  const texts = new Map(rows.map(({ id, text }) => [id, text?.trim() ?? '']))
  return jobs.map(({ sourceId }) => {
    const text = texts.get(sourceId)
    return text && Buffer.byteLength(text) <= MAX_TEXT_BYTES ? text : null
  })
}
