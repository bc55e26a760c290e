/*
 * Reads from the database what a reference points at and shapes it for the agent. The session row
 * comes first, for its title and to learn whether it still exists; then either its latest messages
 * or a stretch around one message are selected and turned into plain text. Both ways share one
 * query, which leaves out what was taken back or cleared, and both give messages oldest first.
 * What can't be found comes back as a context without messages that says what is missing.
 */
import { ownWordsOf } from '@marnu/maker-shared/ghosts/rewrites'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { projectPersistedAgentFacingUserText } from '@marnu/maker-shared/references/agentReferences'
import { describeOtherSpeaker } from '@marnu/maker-shared/references/messageSource'
import type { AgentInputReference } from '@marnu/maker-shared/userContent'
import type { DbClient } from '../../localDb'
import { IS_OWN } from '../rows/messageQueries'
import { MAX_RECENT_MESSAGES, MESSAGES_AFTER_ANCHOR, MESSAGES_BEFORE_ANCHOR } from './limits'
import type { ReferenceContext, ReferenceMessage } from './types'

export type SessionReference = Extract<AgentInputReference, { kind: 'session' | 'message' }>

/** What can be read of the session now. One that is gone keeps the name that the message has for it. */
export async function readReferenceContext(db: DbClient, reference: SessionReference): Promise<ReferenceContext> {
  const { sessionId } = reference
  // A reference to a message brings no title, so a deleted session that is reached through one
  // stays unnamed.
  const named = reference.kind === 'session' ? reference.title : undefined
  const session = await db.queryOne<{ title: string }>(
    "SELECT title FROM sessions WHERE id = ? AND status <> 'deleted'",
    [sessionId],
  )
  // An empty stored title also falls back to the name in the reference.
  const title = session?.title || named
  const about = { sessionId, ...(title && { title }) }
  if (!session) return { ...about, messages: [], truncated: false, missing: 'session' }
  if (reference.kind === 'session') {
    // The one row beyond the limit is never shown. It tells whether there is more: 41 rows mean
    // truncated, 40 mean that this is all.
    const rows = await selectSaid(db, sessionId, { order: 'DESC', limit: MAX_RECENT_MESSAGES + 1 })
    const messages = rows.slice(0, MAX_RECENT_MESSAGES).reverse().flatMap(toReferenceMessage)
    return { ...about, messages, truncated: rows.length > MAX_RECENT_MESSAGES }
  }
  const { messageClientId } = reference
  const anchor = await findPlace(db, sessionId, messageClientId)
  // Backwards from the place, the place itself comes first, so the limit of 5 is the message and
  // four before it. If the first row is another one, the message no longer passes the filters of
  // the query.
  const older = anchor
    ? await selectSaid(db, sessionId, { order: 'DESC', limit: MESSAGES_BEFORE_ANCHOR + 1, ...anchor })
    : []
  // Taken back or cleared since.
  if (!anchor || older[0]?.clientId !== messageClientId) {
    return { ...about, messages: [], truncated: false, missing: 'message' }
  }
  const newer = await selectSaid(db, sessionId, { order: 'ASC', limit: MESSAGES_AFTER_ANCHOR, ...anchor })
  // The rows came newest first. Reversing works in place, so the check of the first row has to
  // stand before it.
  const messages = [...older.reverse(), ...newer].flatMap((row) =>
    toReferenceMessage(row).map((message) => ({
      ...message,
      ...(row.clientId === messageClientId && { isAnchor: true }),
    })),
  )
  return { ...about, messages, truncated: true }
}

interface SaidRow {
  readonly clientId: string
  readonly role: 'user' | 'assistant'
  readonly content: string
  readonly agentMeta: string | null
  readonly createdAt: number
}

/**
 * Messages can share a creation time, so the rowid settles their order. From the place (5, 12)
 * backwards come (5, 12), (5, 11), (4, 90); onwards come (5, 13), (6, 1).
 */
interface Place {
  readonly createdAt: number
  readonly rowid: number
}

/**
 * Looks without the filters of selectSaid: a message that was taken back still has a place here,
 * and the caller finds out by its absence from the stretch.
 */
const findPlace = (db: DbClient, sessionId: string, clientId: string): Promise<Place | undefined> =>
  db.queryOne('SELECT created_at AS createdAt, rowid FROM messages WHERE session_id = ? AND client_id = ?', [
    sessionId,
    clientId,
  ])

interface Stretch extends Partial<Place> {
  /** "DESC": backwards from the place, which comes first, or from the end. "ASC": onwards from behind the place. */
  readonly order: 'ASC' | 'DESC'
  readonly limit: number
}

/** What the user and the agent have said and what is still part of the conversation, without that of subagents. */
function selectSaid(db: DbClient, sessionId: string, { order, limit, createdAt, rowid }: Stretch): Promise<SaidRow[]> {
  const isPlaced = createdAt !== undefined
  // A session that was never cleared has NULL there, and a comparison with NULL would drop each
  // row; hence the -1. The values must keep the order of the question marks: session, place if
  // there is one, limit.
  return db.query<SaidRow>(
    `SELECT client_id AS clientId, role, content, agent_meta AS agentMeta, created_at AS createdAt FROM messages
     WHERE session_id = ? AND role IN ('user', 'assistant') AND rewind_at IS NULL
       AND created_at > coalesce((SELECT cleared_at FROM sessions WHERE sessions.id = session_id), -1)
       AND ${IS_OWN}
       ${isPlaced ? `AND (created_at, messages.rowid) ${order === 'ASC' ? '>' : '<='} (?, ?)` : ''}
     ORDER BY created_at ${order}, messages.rowid ${order} LIMIT ?`,
    [sessionId, ...(isPlaced ? [createdAt, rowid] : []), limit],
  )
}

/** Empty for what says nothing, and for what the app has sent in the user's place. */
function toReferenceMessage({ role, content, agentMeta, createdAt }: SaidRow): ReferenceMessage[] {
  const meta = parseJsonRecord(agentMeta)
  if (role === 'user' && meta?.autoResume === true) return []
  // An assistant's content skips the projection, so an answer that happens to be JSON isn't taken
  // for stored user input. User content for which the projection gives nothing falls through to
  // ownWordsOf.
  const text = (role === 'user' && projectPersistedAgentFacingUserText(content)) || ownWordsOf(content, meta)
  const speaker = role === 'user' && describeOtherSpeaker(meta)
  return text.trim() ? [{ role, ...(speaker && { speaker }), content: text, createdAt }] : []
}
