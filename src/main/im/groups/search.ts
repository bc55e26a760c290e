import type { CaptureOwner } from '../../foundation/ownerWork'
import { withoutTag } from '../core/agentNotes'
import type { GroupArchive } from '../types'
import { type Lane, localTime } from './window'

const DEFAULT_LIMIT = 20
const MAX_LIMIT = 50
const MAX_QUERY_CHARS = 200
const MAX_TEXT_CHARS = 1500
const TOTAL_TEXT_CHARS = 15_000
/** So far back the platform is asked, page by page. */
const MAX_ARCHIVED = 3000

interface Hit {
  readonly id: number
  readonly messageId: string
  readonly chatName: string | null
  readonly author: string
  readonly isBot: number
  readonly text: string
  readonly fileNames: string | null
  readonly sentAt: number
}

const COLUMNS = `m.id, m.message_id AS messageId, m.chat_name AS chatName, m.author, m.is_bot AS isBot, m.text,
  m.file_names AS fileNames, m.sent_at AS sentAt`
const IN_LANE = 'm.provider = ? AND m.chat_id = ? AND m.thread_id = ?'

/** Looks through what one conversation of a group has said. The best matches come first. */
export async function searchGroupHistory(
  captureOwner: CaptureOwner,
  { provider, chatId, threadId }: Lane,
  query: string,
  limit = DEFAULT_LIMIT,
) {
  const { db } = captureOwner()
  const words = wordsOf(query)
  if (!words.length) return []
  const most = mostOf(limit)
  const lane = [provider, chatId, threadId]
  // The index knows no words of one or two letters, as most Chinese ones are.
  const isIndexed = words.every((word) => [...word].length >= 3)
  const hits = isIndexed
    ? await db.query<Hit>(
        `SELECT ${COLUMNS} FROM hook_group_messages_fts JOIN hook_group_messages m ON m.id = hook_group_messages_fts.rowid
         WHERE hook_group_messages_fts MATCH ? AND ${IN_LANE}
         ORDER BY bm25(hook_group_messages_fts), m.sent_at DESC, m.id DESC LIMIT ?`,
        [words.map((word) => `"${word.replaceAll('"', '""')}"`).join(' '), ...lane, most],
      )
    : await db.query<Hit>(
        `SELECT ${COLUMNS} FROM hook_group_messages m
         WHERE ${IN_LANE} AND ${words.map(() => "instr(lower(m.text || ' ' || m.author || ' ' || coalesce(m.file_names, '')), ?)").join(' AND ')}
         ORDER BY m.id DESC LIMIT ?`,
        [...lane, ...words.map((word) => word.toLowerCase()), most],
      )
  return presentHits(hits)
}

/**
 * The same where the platform keeps the messages: in a topic, then in the chat around it. The newest come first, and
 * `searchedBackTo` says where the search has ended before all was seen.
 */
export async function searchGroupArchive(
  archive: GroupArchive,
  { chatId, threadId }: Pick<Lane, 'chatId' | 'threadId'>,
  query: string,
  limit = DEFAULT_LIMIT,
) {
  const words = wordsOf(query.toLowerCase())
  const hits = new Map<string, Hit>()
  let seen = 0
  for (const place of words.length ? new Set([threadId, '']) : []) {
    for await (const message of archive.read(chatId, place)) {
      const { messageId, chatName = null, author, isBot, text, fileNames = [], sentAt } = message
      const said = [text, author, ...fileNames].join(' ').toLowerCase()
      if (words.every((word) => said.includes(word))) {
        const about = { id: seen, messageId, chatName, author, text, sentAt }
        hits.set(messageId, { ...about, isBot: Number(isBot), fileNames: JSON.stringify(fileNames) })
      }
      const isEnough = hits.size >= mostOf(limit)
      if (isEnough || ++seen >= MAX_ARCHIVED) {
        return { messages: presentHits([...hits.values()]), searchedBackTo: new Date(sentAt).toISOString() }
      }
    }
  }
  return { messages: presentHits([...hits.values()]) }
}

const wordsOf = (query: string) => query.trim().slice(0, MAX_QUERY_CHARS).split(/\s+/).filter(Boolean)
const mostOf = (limit: number) => Math.min(Math.max(1, Math.trunc(limit)), MAX_LIMIT)

function presentHits(hits: readonly Hit[]) {
  let room = TOTAL_TEXT_CHARS
  return hits.map(({ messageId, chatName, author, isBot, text, fileNames, sentAt }) => {
    const shown = text.slice(0, Math.max(0, Math.min(MAX_TEXT_CHARS, room)))
    room -= shown.length
    return {
      ...{ messageId, chatName: chatName && inert(chatName), author: inert(author), isBot: isBot === 1, sentAt },
      ...{ sentAtLocal: localTime(sentAt), text: inert(shown), textTruncated: shown.length < text.length },
      fileNames: fileNames ? (JSON.parse(fileNames) as readonly string[]).map(inert) : [],
    }
  })
}

const inert = (text: string) => withoutTag(text, 'group_chat_context')
