import type { CaptureOwner } from '../../foundation/ownerWork'
import { withoutTag } from '../core/agentNotes'
import type { GroupArchive } from '../types'
import { type Lane, localTime } from './window'

const DEFAULT_LIMIT = 20
const MAX_LIMIT = 50
const MAX_QUERY_CHARS = 200
const MAX_TEXT_CHARS = 1500
const TOTAL_TEXT_CHARS = 15_000
/** On each side of the first word that was found. */
const EXCERPT_CHARS = 60
/** So far back the platform is asked, page by page. */
const MAX_ARCHIVED = 3000

interface Hit {
  readonly messageId: string
  readonly chatName: string | null
  readonly author: string
  readonly isBot: number
  readonly text: string
  readonly fileNames: string | null
  readonly sentAt: number
}

const COLUMNS = `m.message_id AS messageId, m.chat_name AS chatName, m.author, m.is_bot AS isBot, m.text,
  m.file_names AS fileNames, m.sent_at AS sentAt`

/** One conversation of a group, with what the platform itself knows of it. */
export interface ToldLane extends Lane {
  readonly archive?: GroupArchive
}

/** Where to look: in one conversation of a group, or in all groups whose name holds this. */
type SearchedGroups = ToldLane | { readonly name: string }

interface Found {
  readonly hits: readonly Hit[]
  /** The search has ended there, before all was seen. */
  readonly searchedBackTo?: string
}

/** Looks through what groups have said: in what is kept here, or where the platform tells it. */
export async function searchGroups(
  captureOwner: CaptureOwner,
  groups: SearchedGroups,
  query: string,
  limit = DEFAULT_LIMIT,
) {
  const words = query.trim().slice(0, MAX_QUERY_CHARS).split(/\s+/).filter(Boolean)
  const most = Math.min(Math.max(1, Math.trunc(limit)), MAX_LIMIT)
  if (!words.length) return { messages: [] }
  const { hits, ...about } = await ('name' in groups || !groups.archive
    ? searchKept(captureOwner, groups, words, most)
    : searchArchive(groups.archive, groups, words, most))
  return { messages: presentHits(hits, words), ...about }
}

/** The best matches come first. */
async function searchKept(
  captureOwner: CaptureOwner,
  groups: SearchedGroups,
  words: readonly string[],
  most: number,
): Promise<Found> {
  const { db } = captureOwner()
  const [isThere, place] =
    'name' in groups
      ? ["instr(lower(coalesce(m.chat_name, '')), ?)", [groups.name.trim().toLowerCase()]]
      : ['m.provider = ? AND m.chat_id = ? AND m.thread_id = ?', [groups.provider, groups.chatId, groups.threadId]]
  // The index knows no words of one or two letters, as most Chinese ones are.
  const isIndexed = words.every((word) => [...word].length >= 3)
  const hits = isIndexed
    ? await db.query<Hit>(
        `SELECT ${COLUMNS} FROM hook_group_messages_fts JOIN hook_group_messages m ON m.id = hook_group_messages_fts.rowid
         WHERE hook_group_messages_fts MATCH ? AND ${isThere}
         ORDER BY bm25(hook_group_messages_fts), m.sent_at DESC, m.id DESC LIMIT ?`,
        [words.map((word) => `"${word.replaceAll('"', '""')}"`).join(' '), ...place, most],
      )
    : await db.query<Hit>(
        `SELECT ${COLUMNS} FROM hook_group_messages m
         WHERE ${isThere} AND ${words.map(() => "instr(lower(m.text || ' ' || m.author || ' ' || coalesce(m.file_names, '')), ?)").join(' AND ')}
         ORDER BY m.id DESC LIMIT ?`,
        [...place, ...words.map((word) => word.toLowerCase()), most],
      )
  return { hits }
}

/** In a topic, then in the chat around it. The newest come first. */
async function searchArchive(
  archive: GroupArchive,
  { chatId, threadId }: Lane,
  words: readonly string[],
  most: number,
): Promise<Found> {
  const wanted = words.map((word) => word.toLowerCase())
  const hits = new Map<string, Hit>()
  let seen = 0
  for (const place of new Set([threadId, ''])) {
    for await (const message of archive.read(chatId, place)) {
      const { messageId, chatName = null, author, isBot, text, fileNames = [], sentAt } = message
      const said = [text, author, ...fileNames].join(' ').toLowerCase()
      if (wanted.every((word) => said.includes(word))) {
        const about = { messageId, chatName, author, text, sentAt }
        hits.set(messageId, { ...about, isBot: Number(isBot), fileNames: JSON.stringify(fileNames) })
      }
      if (hits.size >= most || ++seen >= MAX_ARCHIVED) {
        return { hits: [...hits.values()], searchedBackTo: new Date(sentAt).toISOString() }
      }
    }
  }
  return { hits: [...hits.values()] }
}

function presentHits(hits: readonly Hit[], words: readonly string[]) {
  let room = TOTAL_TEXT_CHARS
  return hits.map(({ messageId, chatName, author, isBot, text, fileNames, sentAt }) => {
    const shown = text.slice(0, Math.max(0, Math.min(MAX_TEXT_CHARS, room)))
    room -= shown.length
    return {
      ...{ messageId, chatName: chatName && inert(chatName), author: inert(author), isBot: isBot === 1, sentAt },
      ...{ sentAtLocal: localTime(sentAt), excerpt: inert(excerptOf(text, words)) },
      ...{ text: inert(shown), textTruncated: shown.length < text.length },
      fileNames: fileNames ? (JSON.parse(fileNames) as readonly string[]).map(inert) : [],
    }
  })
}

/** The surroundings of the first word that stands there. Empty where it is in the author's name, or in that of a file. */
function excerptOf(text: string, words: readonly string[]): string {
  const known = text.toLowerCase()
  const found = words.find((word) => known.includes(word.toLowerCase()))
  if (found === undefined) return ''
  const at = known.indexOf(found.toLowerCase())
  const [start, end] = [Math.max(0, at - EXCERPT_CHARS), at + found.length + EXCERPT_CHARS]
  return `${start ? '…' : ''}${text.slice(start, end)}${end < text.length ? '…' : ''}`
}

const inert = (text: string) => withoutTag(text, 'group_chat_')
