/*
 * Reads what user and agent have said in a session, and shortens it for small models. Rows come
 * from the database, lose the messages that are empty or not the user's own, and become messages
 * with plain text. From these, one function makes the text for titles and summaries, and another
 * the context for guessing the next prompt. Both keep the newest messages and cut long ones.
 */
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { DbClient } from '../../localDb'
import { extractPlainText } from '../agentSwitch/handoff/shortTexts'
import { IS_OWN } from '../rows/messageQueries'
import {
  PREDICTION_ASSISTANT_MSG_MAX,
  PREDICTION_CONTEXT_MAX_CHARS,
  PREDICTION_MESSAGES,
  PREDICTION_USER_MSG_MAX,
  READ_MESSAGES,
  TITLE_MESSAGE_CHARS,
  TITLE_MESSAGES,
} from './limits'
import type { ToldConversation } from './titlePrompt'

export interface SaidMessage {
  readonly role: 'user' | 'assistant'
  readonly text: string
  /** As it was stored. */
  readonly content: string
  readonly meta: Readonly<Record<string, unknown>>
}

export interface Conversation {
  readonly opening: SaidMessage | undefined
  /** The newest messages, oldest first. */
  readonly recent: readonly SaidMessage[]
}

interface MessageRow {
  readonly role: SaidMessage['role']
  readonly content: string
  readonly agentMeta: string | null
}

/** What user and agent have said to each other, without their work. */
export async function readConversation(db: DbClient, sessionId: string): Promise<Conversation> {
  const [opening, last] = await Promise.all([
    readOpening(db, sessionId),
    readMessages(db, sessionId, `'user', 'assistant'`, 'DESC', READ_MESSAGES),
  ])
  // The newest come first from the database so that the limit drops the oldest; turning them round
  // restores the order in which they were said.
  return { opening, recent: last.reverse() }
}

export async function readOpening(db: DbClient, sessionId: string): Promise<SaidMessage | undefined> {
  // Five rows are read for one message, because some may be dropped for having no text or a
  // foreign sender. If all five are dropped, there is no opening.
  return (await readMessages(db, sessionId, `'user'`, 'ASC', 5))[0]
}

/**
 * Roles, order and limit become part of the SQL text, so they must be constants of the code; only
 * the session id is bound. Messages up to the moment the session was cleared are left out, and -1
 * lets all times from 0 on pass when it never was.
 */
async function readMessages(db: DbClient, sessionId: string, roles: string, order: 'ASC' | 'DESC', limit: number) {
  const rows = await db.query<MessageRow>(
    `SELECT role, content, agent_meta AS agentMeta FROM messages
     WHERE session_id = ? AND role IN (${roles}) AND rewind_at IS NULL AND ${IS_OWN}
       AND created_at > coalesce((SELECT cleared_at FROM sessions WHERE id = session_id), -1)
     ORDER BY created_at ${order}, messages.rowid ${order} LIMIT ${limit}`,
    [sessionId],
  )
  return rows.flatMap(saidIn)
}

function saidIn({ role, content, agentMeta }: MessageRow): SaidMessage[] {
  const meta = parseJsonRecord(agentMeta) ?? {}
  // Some messages the app or another session has sent.
  const isForeign = meta.autoResume || parseOrigin(meta.origin) === 'session'
  const text = isForeign ? '' : extractPlainText(content).trim()
  return text ? [{ role, text, content, meta }] : []
}

const parseOrigin = (origin: unknown) =>
  typeof origin === 'object' && origin !== null && 'kind' in origin ? origin.kind : undefined

/** What a small model is told of a conversation. */
export function tellConversation({ opening, recent }: Conversation): ToldConversation {
  const told = recent.slice(-TITLE_MESSAGES)
  const lines = told.map(
    ({ role, text }) => `${role === 'user' ? 'User' : 'Assistant'}: ${withoutMiddle(text, TITLE_MESSAGE_CHARS)}`,
  )
  // The stored content is compared, as the messages carry no id. An opening among the told
  // messages isn't told twice.
  const isOpeningTold = told.some(({ content }) => content === opening?.content)
  const first = isOpeningTold ? undefined : opening && withoutMiddle(opening.text, TITLE_MESSAGE_CHARS)
  return { opening: first, recent: lines.join('\n') }
}

/** The last few messages, each on one line, for guessing what the user says next. */
export function buildConversationContext(messages: readonly Pick<SaidMessage, 'role' | 'text'>[]): string {
  // The slice comes before the empty lines are dropped, so fewer messages than the limit may be
  // left.
  const lines = messages.slice(-PREDICTION_MESSAGES).flatMap(({ role, text }) => {
    const line = text.replace(/\s+/g, ' ').trim()
    if (!line) return []
    return role === 'user'
      ? `User: ${line.slice(0, PREDICTION_USER_MSG_MAX)}`
      : `Assistant: ${withoutMiddle(line, PREDICTION_ASSISTANT_MSG_MAX)}`
  })
  // Cut from the front, so the newest words stay and the first line may begin in its middle.
  return lines.join('\n').slice(-PREDICTION_CONTEXT_MAX_CHARS)
}

/** An answer's end says most of what comes next. */
export function withoutMiddle(text: string, length: number): string {
  // With a length of 10, a text of 26 letters keeps its first 4 and last 6. The mark between them
  // comes on top, which makes 13 characters.
  if (text.length <= length) return text
  return `${text.slice(0, Math.floor(length * 0.4))} … ${text.slice(-Math.floor(length * 0.6))}`
}
