import type { DbClient } from '../../localDb'
import { extractMessagePreview } from './previewText'
import type { StoredSession } from './storedSession'

interface LatestMessage {
  readonly id: string
  readonly content: string | null
  readonly role: string | null
}

/** What counts as a message of the session. */
const COUNTED = `session_id = sessions.id AND role IN ('user', 'assistant') AND rewind_at IS NULL
  AND messages.created_at > coalesce(cleared_at, -1)`

/**
 * Previews and message counts stand on the session's row, so that lists read no messages. Where a change took them away
 * they are worked out here and stored again.
 */
export async function fillMissingPreviews(db: DbClient, rows: readonly StoredSession[]): Promise<StoredSession[]> {
  const missing = rows.filter((row) => row.preview === null || row.messageCount === null).map((row) => row.id)
  if (!missing.length) return [...rows]
  const latest = await db.query<LatestMessage>(
    `WITH latest AS (
       SELECT id, (
         SELECT messages.rowid FROM messages
         WHERE ${COUNTED}
           AND (CASE WHEN json_valid(agent_meta) THEN agent_meta ->> 'autoResume' END) IS NOT 1
           AND (CASE WHEN json_valid(agent_meta) THEN coalesce(agent_meta ->> 'parentToolUseId', agent_meta ->> 'parentUuid') END) IS NULL
         ORDER BY created_at DESC, messages.rowid DESC LIMIT 1
       ) AS message
       FROM sessions WHERE id IN (SELECT value FROM json_each(?))
     )
     SELECT latest.id, substr(content, 1, 20000) AS content, role
     FROM latest LEFT JOIN messages ON messages.rowid = latest.message`,
    [JSON.stringify(missing)],
  )
  const previews = latest.map(async ({ id, content, role }) => {
    // An empty text says that there is nothing to show, and that nobody has to look again.
    const preview = content && role ? await extractMessagePreview(content, role) : ''
    return { id, preview, role }
  })
  // Messages may have come since: what they have set stays, and they are counted here.
  const filled = await db.query<Pick<StoredSession, 'id' | 'preview' | 'messageCount'>>(
    `UPDATE sessions SET
       list_preview = coalesce(list_preview, found.value ->> 'preview'),
       list_preview_role = coalesce(list_preview_role, found.value ->> 'role'),
       list_message_count = coalesce(list_message_count, (SELECT count(*) FROM messages WHERE ${COUNTED}))
     FROM json_each(?) AS found WHERE sessions.id = found.value ->> 'id'
     RETURNING sessions.id, list_preview AS preview, list_message_count AS messageCount`,
    [JSON.stringify(await Promise.all(previews))],
  )
  const byId = new Map(filled.map((entry) => [entry.id, entry]))
  return rows.map((row) => ({ ...row, ...byId.get(row.id) }))
}
