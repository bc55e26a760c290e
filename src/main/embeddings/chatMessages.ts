import type { DbClient } from '../localDb'
import { CUTOFF_KEY, DIM, EMBED_ROLES, MAX_TEXT_BYTES, MESSAGES_AT_ONCE, MODEL_ID, SOURCE, VEC_TABLE } from './limits'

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

/** Notes the messages that nobody has noted yet. Answers whether there may be more. */
export async function enqueueNewMessages(db: DbClient, cutoff: number, sessionId?: string): Promise<boolean> {
  const messages = await db.query<{ id: string }>(
    `SELECT id FROM messages WHERE ${sessionId === undefined ? '' : 'session_id = ? AND '}created_at >= ?
       AND role IN (${ROLES}) AND rewind_at IS NULL
       AND NOT EXISTS (SELECT 1 FROM embedding_jobs WHERE source = '${SOURCE}' AND source_id = messages.id
         AND chunk_index = 0 AND model_id = '${MODEL_ID}' AND vec_table = '${VEC_TABLE}')
     LIMIT ?`,
    [...(sessionId === undefined ? [] : [sessionId]), cutoff, MESSAGES_AT_ONCE],
  )
  if (messages.length) {
    const items = messages.map(({ id }) => ({ sourceId: id, modelId: MODEL_ID, vecTable: VEC_TABLE }))
    await db.tx('embedding.enqueue', { source: SOURCE, items, now: Date.now() })
  }
  return messages.length === MESSAGES_AT_ONCE
}

/** One text for each job, in their order; null for a message that is gone, was taken back or says nothing. */
export async function getTextsForJobs(
  db: DbClient,
  jobs: readonly { readonly sourceId: string }[],
): Promise<readonly (string | null)[]> {
  const rows = await db.query<{ id: string; text: string | null }>(
    `SELECT id, message_search_text(role, content) AS text FROM messages
     WHERE id IN (SELECT value FROM json_each(?)) AND rewind_at IS NULL`,
    [JSON.stringify(jobs.map(({ sourceId }) => sourceId))],
  )
  const texts = new Map(rows.map(({ id, text }) => [id, text?.trim() ?? '']))
  return jobs.map(({ sourceId }) => {
    const text = texts.get(sourceId)
    return text && Buffer.byteLength(text) <= MAX_TEXT_BYTES ? text : null
  })
}
