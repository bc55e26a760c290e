import type { DbClient } from '../../localDb'
import { extractPlainText } from '../agentSwitch/handoff/shortTexts'
import { IS_OWN, selectMessagePage, VISIBLE } from './messageQueries'

const MAX_SAID = 400

interface Said {
  readonly role: 'user' | 'assistant'
  readonly text: string
}

/** What the user and the agent have said, oldest first, for an agent that has lost its own record of it. */
export async function readSaid(db: DbClient, sessionId: string): Promise<readonly Said[]> {
  const page = await selectMessagePage(db, sessionId, { limit: MAX_SAID, cutsResults: true })
  return (page?.rows ?? []).flatMap(({ role, content }) => {
    if (role !== 'user' && role !== 'assistant') return []
    const text = extractPlainText(content)
    return text ? [{ role, text }] : []
  })
}

/** `since`: what came before the user's message with this client id doesn't count. */
export async function readLastAnswer(db: DbClient, sessionId: string, since = ''): Promise<string | null> {
  const last = await db.queryOne<{ content: string }>(
    `SELECT content FROM messages
     WHERE session_id = ? AND role = 'assistant' AND content <> '' AND ${VISIBLE} AND ${IS_OWN}
       AND created_at > coalesce((SELECT cleared_at FROM sessions WHERE sessions.id = session_id), -1)
       AND created_at >= coalesce(
         (SELECT asked.created_at FROM messages AS asked WHERE asked.session_id = ? AND asked.client_id = ?), -1)
     ORDER BY created_at DESC, messages.rowid DESC LIMIT 1`,
    [sessionId, sessionId, since],
  )
  return (last && extractPlainText(last.content)) || null
}
