/*
 * Completes session rows whose list preview or message count is null. One query works out both
 * from the messages, one update stores them, and the rows come back in their given order with the
 * gaps filled. When nothing is missing, the database is not touched.
 */
import type { DbClient } from '../../localDb'
import { extractMessagePreview } from './previewText'
import type { StoredSession } from './sessionRow'

interface Projection {
  readonly id: string
  readonly content: string | null
  readonly role: string | null
  readonly count: number
}

/**
 * Previews and message counts stand on the session's row, so that lists read no messages. Where a change took them away
 * they are worked out here and stored again.
 */
export async function fillListProjection(db: DbClient, rows: readonly StoredSession[]): Promise<StoredSession[]> {
  const missing = rows.filter((row) => row.preview === null || row.messageCount === null).map((row) => row.id)
  if (!missing.length) return [...rows]
  // The ids travel as one JSON parameter, however many there are. The preview skips messages
  // marked `autoResume` or carrying a `parentUuid`, but the count includes them. The LEFT JOIN
  // keeps sessions without a fitting message: they get null content and their count, which may be
  // 0.
  const found = await db.query<Projection>(
    `WITH latest AS (
       SELECT id, (
         SELECT messages.rowid FROM messages
         WHERE session_id = sessions.id AND role IN ('user', 'assistant') AND rewind_at IS NULL
           AND created_at > coalesce(cleared_at, -1)
           AND (CASE WHEN json_valid(agent_meta) THEN agent_meta ->> 'autoResume' END) IS NOT 1
           AND (CASE WHEN json_valid(agent_meta) THEN agent_meta ->> 'parentUuid' END) IS NULL
         ORDER BY created_at DESC, messages.rowid DESC LIMIT 1
       ) AS message, (
         SELECT count(*) FROM messages
         WHERE session_id = sessions.id AND role IN ('user', 'assistant') AND rewind_at IS NULL
           AND created_at > coalesce(cleared_at, -1)
       ) AS count
       FROM sessions WHERE id IN (SELECT value FROM json_each(?))
     )
     SELECT latest.id, substr(content, 1, 20000) AS content, role, count
     FROM latest LEFT JOIN messages ON messages.rowid = latest.message`,
    [JSON.stringify(missing)],
  )
  const filled = found.map(({ id, content, role, count }) => ({
    id,
    // An empty text says that there is nothing to show, and that nobody has to look again.
    preview: content && role ? extractMessagePreview(content, role) : '',
    role,
    count,
  }))
  // `coalesce` lets a value already in the row win, so one written since the rows were read is not
  // overwritten.
  await db.exec(
    `UPDATE sessions SET
       list_preview = coalesce(list_preview, found.value ->> 'preview'),
       list_preview_role = coalesce(list_preview_role, found.value ->> 'role'),
       list_message_count = coalesce(list_message_count, found.value ->> 'count')
     FROM json_each(?) AS found WHERE sessions.id = found.value ->> 'id'`,
    [JSON.stringify(filled)],
  )
  const byId = new Map(filled.map((entry) => [entry.id, entry]))
  // A session the query no longer found has no entry, and its row goes back unchanged. `??` also
  // keeps an empty preview and a count of 0, which are finished values.
  return rows.map((row) => {
    const entry = byId.get(row.id)
    if (!entry) return row
    return { ...row, preview: row.preview ?? entry.preview, messageCount: row.messageCount ?? entry.count }
  })
}
