import type { DbClient } from '../localDb'
import {
  CUTOFF_KEY,
  DIM,
  EMBED_ROLES,
  LONGEST_TURN_MS,
  MAX_TEXT_BYTES,
  MESSAGES_AT_ONCE,
  MODEL_ID,
  SOURCE,
  VEC_TABLE,
} from './limits'

const ROLES = EMBED_ROLES.map((role) => `'${role}'`).join(', ')

/** What was said before the user allowed it is never sent. */
export async function ensureCutoff(db: DbClient, now = Date.now()): Promise<number> {
  await db.exec('INSERT OR IGNORE INTO embedding_meta (key, value) VALUES (?, ?)', [CUTOFF_KEY, String(now)])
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
  while (await enqueueSome(db, cutoff, sessionId));
}

/** What the end of the app has cut off. A session at a time, since all messages are too many to look at at once. */
export async function enqueueLeftMessages(db: DbClient, cutoff: number, isWanted: () => boolean): Promise<void> {
  const sessions = await db.query<{ id: string }>(
    `SELECT id FROM sessions WHERE status <> 'deleted' AND updated_at >= ? ORDER BY updated_at DESC`,
    [cutoff - LONGEST_TURN_MS],
  )
  for (const { id } of sessions) if (isWanted()) await enqueueNewMessages(db, cutoff, id)
}

async function enqueueSome(db: DbClient, cutoff: number, sessionId: string): Promise<boolean> {
  const messages = await db.query<{ id: string }>(
    `SELECT id FROM messages WHERE session_id = ? AND created_at >= ? AND role IN (${ROLES}) AND rewind_at IS NULL
       AND NOT EXISTS (SELECT 1 FROM embedding_jobs WHERE source = '${SOURCE}' AND source_id = messages.id
         AND chunk_index = 0 AND model_id = '${MODEL_ID}' AND vec_table = '${VEC_TABLE}')
     LIMIT ?`,
    [sessionId, cutoff, MESSAGES_AT_ONCE],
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
