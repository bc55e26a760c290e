import { ownWordsOf } from '@marnu/maker-shared/ghosts/rewrites'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { describeOtherSpeaker } from '@marnu/maker-shared/references/messageSource'
import type { DbClient } from '../../localDb'
import { extractPlainText } from '../agentSwitch/handoff/shortTexts'
import { IS_OWN, selectMessagePage, VISIBLE } from './messageQueries'

const MAX_SAID = 400
const SAID_AT_ONCE = 100

interface Said {
  readonly role: 'user' | 'assistant'
  readonly text: string
}

/** What the user and the agent have said, oldest first, for an agent that has lost its own record of it. */
export async function readSaid(db: DbClient, sessionId: string): Promise<readonly Said[]> {
  const page = await selectMessagePage(db, sessionId, { limit: MAX_SAID, cutsResults: true })
  return (page?.rows ?? []).flatMap(({ role, ...row }) => {
    if (role !== 'user' && role !== 'assistant') return []
    const text = readText({ role, ...row })
    return text ? [{ role, text }] : []
  })
}

interface SaidRow {
  readonly role: Said['role']
  readonly content: string
  /** JSON text of a record. */
  readonly agentMeta: string | null
}

/** As the agent read it: below who said it, where that was not the user. */
function readText({ role, content, agentMeta }: SaidRow): string | null {
  const meta = parseJsonRecord(agentMeta)
  const text = extractPlainText(role === 'assistant' ? ownWordsOf(content, meta) : content)
  const speaker = role === 'user' && describeOtherSpeaker(meta)
  return text && speaker ? `[${speaker}]\n${text}` : text
}

interface SaidPart {
  /** The place of the first message of this part. 0: the conversation begins with it. */
  readonly first: number
  readonly messages: readonly Said[]
}

/** As much of what was said before a place as there is room for, and one message at least. */
export async function readSaidPart(
  db: DbClient,
  sessionId: string,
  { before = Number.POSITIVE_INFINITY, maxChars }: { readonly before?: number | undefined; readonly maxChars: number },
): Promise<SaidPart> {
  const said = `FROM messages WHERE session_id = ? AND role IN ('user', 'assistant') AND content <> ''
    AND ${VISIBLE} AND ${IS_OWN}
    AND created_at > coalesce((SELECT cleared_at FROM sessions WHERE sessions.id = session_id), -1)`
  const { count = 0 } = (await db.queryOne<{ count: number }>(`SELECT count(*) AS count ${said}`, [sessionId])) ?? {}
  let first = Math.min(before, count)
  const messages: Said[] = []
  for (let room = maxChars; first > 0 && room > 0; ) {
    const offset = Math.max(0, first - SAID_AT_ONCE)
    const rows = await db.query<SaidRow>(
      `SELECT role, content, agent_meta AS agentMeta ${said} ORDER BY created_at, messages.rowid LIMIT ? OFFSET ?`,
      [sessionId, first - offset, offset],
    )
    // Nothing more is there: it was taken back meanwhile.
    if (!rows.length) break
    for (const row of rows.toReversed()) {
      if (room <= 0) break
      const text = readText(row)
      if (text) messages.unshift({ role: row.role, text })
      room -= text?.length ?? 0
      first--
    }
  }
  return { first, messages }
}

/** An answer in the agent's own words, also where a plug-in has put others in their place. */
const answerText = ({ content, agentMeta }: Pick<SaidRow, 'content' | 'agentMeta'>): string | null =>
  extractPlainText(ownWordsOf(content, parseJsonRecord(agentMeta)))

/** All that the agent has said about one message of the user, with what it went on with by itself. */
export async function readAnswer(db: DbClient, sessionId: string, clientId: string): Promise<string> {
  const asked = await db.queryOne<{ at: number }>(
    'SELECT created_at AS at FROM messages WHERE session_id = ? AND client_id = ?',
    [sessionId, clientId],
  )
  if (!asked) return ''
  const next = await db.queryOne<{ at: number }>(
    `SELECT created_at AS at FROM messages
     WHERE session_id = ? AND role = 'user' AND created_at > ? AND ${VISIBLE}
       AND json_extract(agent_meta, '$.autoResume') IS NULL
       AND coalesce(json_extract(agent_meta, '$.delivery'), '') <> 'steer'
     ORDER BY created_at LIMIT 1`,
    [sessionId, asked.at],
  )
  const rows = await db.query<SaidRow>(
    `SELECT content, agent_meta AS agentMeta FROM messages
     WHERE session_id = ? AND role = 'assistant' AND content <> '' AND created_at >= ? AND created_at < ?
       AND ${VISIBLE} AND ${IS_OWN}
     ORDER BY created_at, messages.rowid`,
    [sessionId, asked.at, next?.at ?? Number.MAX_SAFE_INTEGER],
  )
  return rows
    .map((row) => answerText(row)?.trim())
    .filter(Boolean)
    .join('\n\n')
}

/** The words that began a turn, below whoever said them if that was not the user. Empty where the app goes on by itself. */
export async function readWritten(db: DbClient, sessionId: string, clientId: string): Promise<string> {
  const row = await db.queryOne<Omit<SaidRow, 'role'>>(
    `SELECT content, agent_meta AS agentMeta FROM messages
     WHERE session_id = ? AND client_id = ? AND role = 'user' AND json_extract(agent_meta, '$.autoResume') IS NULL`,
    [sessionId, clientId],
  )
  return (row && readText({ role: 'user', ...row })) ?? ''
}

/** `since`: what came before the user's message with this client id doesn't count. */
export async function readLastAnswer(db: DbClient, sessionId: string, since = ''): Promise<string | null> {
  const last = await db.queryOne<SaidRow>(
    `SELECT content, agent_meta AS agentMeta FROM messages
     WHERE session_id = ? AND role = 'assistant' AND content <> '' AND ${VISIBLE} AND ${IS_OWN}
       AND created_at > coalesce((SELECT cleared_at FROM sessions WHERE sessions.id = session_id), -1)
       AND created_at >= coalesce(
         (SELECT asked.created_at FROM messages AS asked WHERE asked.session_id = ? AND asked.client_id = ?), -1)
     ORDER BY created_at DESC, messages.rowid DESC LIMIT 1`,
    [sessionId, sessionId, since],
  )
  return (last && answerText(last)) || null
}

/** A message of the agent as it is stored. */
export interface TurnAnswer {
  readonly clientId: string
  readonly text: string
  readonly createdAt: number
}

/** What the agent has said last since the user's latest message. */
export async function findTurnAnswer(db: DbClient, sessionId: string): Promise<TurnAnswer | null> {
  const last = await db.queryOne<TurnAnswer>(
    `SELECT client_id AS clientId, content AS text, created_at AS createdAt FROM messages
     WHERE session_id = ? AND role = 'assistant' AND content <> '' AND ${VISIBLE} AND ${IS_OWN}
       AND created_at >= coalesce(
         (SELECT max(created_at) FROM messages WHERE session_id = ? AND role = 'user' AND rewind_at IS NULL), -1)
     ORDER BY created_at DESC, messages.rowid DESC LIMIT 1`,
    [sessionId, sessionId],
  )
  return last ?? null
}
