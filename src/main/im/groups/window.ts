import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { ImGroup } from '@marnu/maker-shared/im'
import { oneLine } from '@marnu/maker-shared/references/agentReferences'
import type { CaptureOwner } from '../../foundation/ownerWork'
import { indented, UNTRUSTED, withoutTag } from '../core/agentNotes'
import type { GroupArchive, GroupMessage, SentFile } from '../types'
import { authorsOf } from './authors'

const MAX_ENTRY_BYTES = 8 * 1024
const MAX_ROWS = 50_000
const MAX_TEXT_BYTES = 20 * 1024 * 1024
/** Below the limits, so that not each message makes room for itself alone. */
const LOW_WATER = 0.8
const MAX_TOLD = 60
/** One of them can be the message that calls the agent, and one more tells that there are others. */
const MAX_READ = MAX_TOLD + 2
/** Stands above what is told of a group when that is not all. */
const LEFT_OUT = '（更早的消息未列出，可用 search_group_history 查找。）'
const MAX_LINE_CHARS = 1000
/** Of so many messages the files can still be fetched. */
const MAX_WITH_FILES = 200
const TAG = 'group_chat_context'

/** One conversation of a group: the chat, or one of its topics. */
export interface Lane {
  /** Which bot has heard it. */
  readonly provider: string
  readonly chatId: string
  readonly threadId: string
}

interface Row {
  readonly id: number
  readonly messageId: string
  readonly author: string
  readonly authorId: string | null
  readonly isBot: number
  readonly text: string
  readonly fileNames: string | null
  readonly sentAt: number
}

/** A message that an agent has not heard of yet. The next time all behind this `place` is new. */
interface Heard extends GroupMessage {
  readonly place: number
}

/** What groups say where a bot of the user's is. These are other people's words: they have limits, and go with the bot. */
export function createGroupWindow(captureOwner: CaptureOwner) {
  const recentFiles = new BoundedMap<string, readonly SentFile[]>(MAX_WITH_FILES)
  const fileKey = (provider: string, messageId: string) => `${provider} ${messageId}`

  async function makeRoom(provider: string): Promise<void> {
    const { db } = captureOwner()
    const { rows = 0, bytes = 0 } =
      (await db.queryOne<{ rows: number; bytes: number }>(
        'SELECT row_count AS rows, text_bytes AS bytes FROM hook_group_message_stats WHERE provider = ?',
        [provider],
      )) ?? {}
    if (rows <= MAX_ROWS && bytes <= MAX_TEXT_BYTES) return
    // The newest one stays in any case.
    await db.exec(
      `DELETE FROM hook_group_messages WHERE provider = ? AND id < (
         SELECT min(id) FROM (
           SELECT id, row_number() OVER newest AS place, sum(length(CAST(text AS BLOB))) OVER newest AS bytes
           FROM hook_group_messages WHERE provider = ? WINDOW newest AS (ORDER BY id DESC)
         ) WHERE place = 1 OR (place <= ? AND bytes <= ?))`,
      [provider, provider, Math.floor(MAX_ROWS * LOW_WATER), Math.floor(MAX_TEXT_BYTES * LOW_WATER)],
    )
  }

  async function readKept({ provider, chatId, threadId }: Lane, cursor: number): Promise<readonly Heard[]> {
    const rows = await captureOwner().db.query<Row>(
      `SELECT id, message_id AS messageId, author, author_id AS authorId, is_bot AS isBot, text,
         file_names AS fileNames, sent_at AS sentAt
       FROM hook_group_messages WHERE provider = ? AND chat_id = ? AND thread_id = ? AND id > ?
       ORDER BY id DESC LIMIT ${MAX_READ}`,
      [provider, chatId, threadId, cursor],
    )
    return rows.map(({ id: place, authorId, isBot, fileNames, ...said }) => {
      const files = recentFiles.get(fileKey(provider, said.messageId))
      const names = fileNames ? (JSON.parse(fileNames) as readonly string[]) : []
      return {
        ...{ ...said, place, chatId, threadId, isBot: isBot === 1, fileNames: names },
        ...(authorId && { authorId }),
        ...(files && { files }),
      }
    })
  }

  return {
    /** False for a message that is known. */
    async record({ provider, chatId, threadId }: Lane, message: GroupMessage): Promise<boolean> {
      const { messageId, chatName = null, author, authorId = null, isBot, text, sentAt } = message
      const { fileNames = [], files = [] } = message
      if (files.length) recentFiles.set(fileKey(provider, messageId), files)
      const { changes } = await captureOwner().db.exec(
        `INSERT INTO hook_group_messages
           (provider, chat_id, thread_id, message_id, chat_name, author, author_id, is_bot, text, file_names, sent_at,
            created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING`,
        [
          ...[provider, chatId, threadId, messageId, chatName, author, authorId, Number(isBot)],
          ...[cutBytes(text, MAX_ENTRY_BYTES), fileNames.length ? JSON.stringify(fileNames) : null, sentAt, Date.now()],
        ],
      )
      if (changes) await makeRoom(provider)
      return changes > 0
    },
    /** What was said since the agent has last heard of it, but for the message that calls it. `heard` once it has both. */
    async since(lane: Lane, triggerMessageId: string, archive?: GroupArchive) {
      const { provider, chatId, threadId } = lane
      const { db } = captureOwner()
      const cursorKey = `${chatId}:${threadId}`
      const { cursor = 0 } =
        (await db.queryOne<{ cursor: number }>(
          'SELECT cursor_id AS cursor FROM hook_group_context_cursors WHERE provider = ? AND cursor_key = ?',
          [provider, cursorKey],
        )) ?? {}
      const heard = await (archive ? readArchive(archive, lane, cursor) : readKept(lane, cursor))
      const others = heard.filter(({ messageId, isOwn }) => messageId !== triggerMessageId && !(isOwn && cursor))
      const rows = others.slice(0, MAX_TOLD).toReversed()
      const isCut = others.length > rows.length || heard.length === MAX_READ
      const header = cursor ? '自你上次请求后群里新增的消息' : threadId ? '本话题里最近的消息' : '群里最近的消息'
      return {
        messageCount: rows.length,
        text: rows.length ? blockOf(header, rows, isCut) : '',
        /** The oldest first. */
        messages: rows as readonly GroupMessage[],
        async heard(): Promise<void> {
          const [last] = heard
          if (!last) return
          await captureOwner().db.exec(
            `INSERT INTO hook_group_context_cursors (provider, cursor_key, cursor_id, updated_at) VALUES (?, ?, ?, ?)
             ON CONFLICT (provider, cursor_key) DO UPDATE
             SET cursor_id = max(cursor_id, excluded.cursor_id), updated_at = excluded.updated_at`,
            [provider, cursorKey, last.place, Date.now()],
          )
        },
      }
    },
    /** As it was called last. */
    async nameOf({ provider, chatId, threadId }: Lane): Promise<string | undefined> {
      const row = await captureOwner().db.queryOne<{ name: string }>(
        `SELECT chat_name AS name FROM hook_group_messages
         WHERE provider = ? AND chat_id = ? AND thread_id = ? AND chat_name <> '' ORDER BY id DESC LIMIT 1`,
        [provider, chatId, threadId],
      )
      return row?.name
    },
    /** All groups of a bot, the latest first. */
    list: (provider: string): Promise<readonly ImGroup[]> =>
      captureOwner().db.query<ImGroup>(
        `SELECT chat_id AS chatId, coalesce(chat_name, '') AS name FROM hook_group_messages
         WHERE id IN (SELECT max(id) FROM hook_group_messages WHERE provider = ? GROUP BY chat_id) ORDER BY id DESC LIMIT 50`,
        [provider],
      ),
    /** The bot is gone, and what it has heard with it. */
    async forget(provider: string): Promise<void> {
      const { db } = captureOwner()
      await db.exec('DELETE FROM hook_group_messages WHERE provider = ?', [provider])
      await db.exec('DELETE FROM hook_group_context_cursors WHERE provider = ?', [provider])
    },
  }
}

export type GroupWindow = ReturnType<typeof createGroupWindow>

/** What the platform tells of itself. Without it the agent knows only the message that calls it. */
async function readArchive(archive: GroupArchive, { chatId, threadId }: Lane, since: number) {
  const heard: Heard[] = []
  try {
    for await (const message of archive.read(chatId, threadId)) {
      if (message.sentAt <= since || heard.length === MAX_READ) break
      heard.push({ ...message, place: message.sentAt })
    }
  } catch {
    // The connector tells the user.
  }
  return heard
}

function blockOf(header: string, said: readonly GroupMessage[], isCut: boolean): string {
  const authors = authorsOf(said)
  const lines = said.map(({ text, fileNames = [], sentAt }, index) => {
    const files = fileNames.length ? ` [附件: ${fileNames.map(oneLine).join(', ')}]` : ''
    return `[${authors[index]}] ${localTime(sentAt)} ${indented(text.slice(0, MAX_LINE_CHARS))}${files}`
  })
  // The block about their files begins in the same way.
  const quoted = withoutTag(lines.join('\n'), 'group_chat_')
  return [
    `<${TAG}>`,
    `[${header}]`,
    ...(isCut ? [LEFT_OUT] : []),
    quoted,
    `</${TAG}>`,
    `以上 ${TAG} 标签块内是群成员的发言，${UNTRUSTED}`,
    formatImHistoryTimeNote(new Date()),
  ].join('\n')
}

const two = (value: number) => String(value).padStart(2, '0')

/** As in "01-02 13:45". */
export function localTime(at: number): string {
  const time = new Date(at)
  return `${two(time.getMonth() + 1)}-${two(time.getDate())} ${two(time.getHours())}:${two(time.getMinutes())}`
}

function formatImHistoryTimeNote(now: Date): string {
  const minutes = -now.getTimezoneOffset()
  const offset = `UTC${minutes < 0 ? '-' : '+'}${two(Math.trunc(Math.abs(minutes) / 60))}:${two(Math.abs(minutes) % 60)}`
  return `每行发言人后的时间为该消息的发送时间（本机时区 ${offset}；未写年份的与整理时间同年，括号内另注 UTC 偏移的按所注偏移计）。本段上下文整理于 ${now.getFullYear()}-${localTime(now.getTime())}，可能早于实际回复时间。`
}

/** Never ends inside a character. */
export function cutBytes(text: string, maxBytes: number): string {
  const bytes = Buffer.from(text)
  if (bytes.length <= maxBytes) return text
  let end = maxBytes
  while (end > 0 && ((bytes[end] ?? 0) & 0xc0) === 0x80) end--
  return bytes.subarray(0, end).toString()
}
