import { errorText } from '../../foundation/errorCode'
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
/** The same for all groups together: somebody waits for the answer. */
const MAX_ARCHIVED_IN_ALL = 1500
const MAX_ARCHIVED_GROUPS = 15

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

/** All groups of the user's bots, with those platforms that know themselves what was said there. */
export interface AllGroups {
  readonly archives: readonly GroupArchive[]
}

/** Where to look: in one conversation of a group, or in all groups whose name holds this. */
type SearchedGroups = ToldLane | (AllGroups & { readonly name: string })

interface Found {
  readonly hits: readonly Hit[]
  /** Why some groups were not looked through. */
  readonly unread?: string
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
  const { hits, ...about } = await ('name' in groups
    ? searchAll(captureOwner, groups, words, most)
    : groups.archive
      ? searchArchive(groups.archive, groups, words, most)
      : searchKept(captureOwner, groups, words, most))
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

/** What is kept here, and what the platforms tell. Neither pushes out the other. */
async function searchAll(
  captureOwner: CaptureOwner,
  groups: AllGroups & { readonly name: string },
  words: readonly string[],
  most: number,
): Promise<Found> {
  const [{ hits: kept }, ...told] = await Promise.all([
    searchKept(captureOwner, groups, words, most),
    ...groups.archives.map((archive) => searchGroupsOf(archive, groups.name, words, most)),
  ])
  const archived = told.flatMap(({ hits }) => hits).toSorted((one, other) => other.sentAt - one.sentAt)
  const room = Math.max(most - kept.length, Math.floor(most / 2))
  const newest = archived.slice(0, room)
  const [unread] = told.flatMap((found) => found.unread ?? [])
  return { hits: [...kept.slice(0, most - newest.length), ...newest], ...(unread && { unread }) }
}

/** One group after the other. What the platform refuses for one of them, it refuses for all. */
async function searchGroupsOf(
  archive: GroupArchive,
  name: string,
  words: readonly string[],
  most: number,
): Promise<Found> {
  const hits: Hit[] = []
  try {
    const wanted = name.trim().toLowerCase()
    const groups = (await archive.list()).filter((group) => group.name.toLowerCase().includes(wanted))
    const searched = groups.slice(0, MAX_ARCHIVED_GROUPS)
    const depth = Math.ceil(MAX_ARCHIVED_IN_ALL / Math.max(1, searched.length))
    for (const { chatId } of searched) {
      const found = await searchArchive(archive, { provider: '', chatId, threadId: '' }, words, most, depth)
      hits.push(...found.hits)
    }
    const isAll = searched.length === groups.length
    return { hits, ...(!isAll && { unread: `Only ${searched.length} of ${groups.length} groups. Name one.` }) }
  } catch (error) {
    return { hits, unread: `The platform does not tell what was said in some groups: ${errorText(error)}` }
  }
}

/** In a topic, then in the chat around it. The newest come first. */
async function searchArchive(
  archive: GroupArchive,
  { chatId, threadId }: Lane,
  words: readonly string[],
  most: number,
  depth = MAX_ARCHIVED,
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
      if (hits.size >= most || ++seen >= depth) {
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
