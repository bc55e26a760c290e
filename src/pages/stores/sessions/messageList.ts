import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'

// Lists of messages: oldest first, unique by client id. Times are ISO texts of one form, so they compare as texts. What
// changes is usually near the end, so every search begins there.

type Messages = readonly SessionMessage[]

export function findMessage(messages: Messages, clientId: string): SessionMessage | undefined {
  return messages[indexOfMessage(messages, clientId)]
}

/** Puts a message in the place of its older version, or where its time belongs. */
export function putMessage(messages: Messages, message: SessionMessage): Messages {
  const index = indexOfMessage(messages, message.clientId)
  if (index < 0) return insertByTime(messages, message)
  const known = messages[index]
  if (known === message) return messages
  if (known?.createdAt === message.createdAt) return messages.with(index, message)
  return insertByTime(messages.toSpliced(index, 1), message)
}

/** Adds a page of stored messages. What the list says of them is newer than the page. */
export function addPage(messages: Messages, page: Messages): Messages {
  const known = new Map(messages.map((message) => [message.clientId, message]))
  const read = page.map((stored) => mergeRead(stored, known.get(stored.clientId)))
  const ids = new Set(page.map(({ clientId }) => clientId))
  // The sort is stable: of equal times the page's own order holds.
  return [...read, ...removeMessages(messages, ids)].sort((a, b) => compareTexts(a.createdAt, b.createdAt))
}

function mergeRead(stored: SessionMessage, known: SessionMessage | undefined): SessionMessage {
  if (!known || known.isPendingPersist) return withOwnMark(stored, known)
  return known.id ? known : { ...stored, ...known, createdAt: stored.createdAt }
}

/** The host does not know from which window a message came. */
export function withOwnMark(stored: SessionMessage, known: SessionMessage | undefined): SessionMessage {
  return known?.isLocalSend ? { ...stored, isLocalSend: true } : stored
}

export function removeMessages(messages: Messages, clientIds: ReadonlySet<string>): Messages {
  const rest = messages.filter(({ clientId }) => !clientIds.has(clientId))
  return rest.length === messages.length ? messages : rest
}

function indexOfMessage(messages: Messages, clientId: string): number {
  return messages.findLastIndex((message) => message.clientId === clientId)
}

function insertByTime(messages: Messages, message: SessionMessage): Messages {
  const before = messages.findLastIndex(({ createdAt }) => createdAt <= message.createdAt)
  return messages.toSpliced(before + 1, 0, message)
}

function compareTexts(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0
}
