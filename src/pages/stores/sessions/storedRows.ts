/*
 * Brings what the host has stored into a session's record: single messages, pages of history,
 * deletions and the session's own row. Stored messages and streamed text arrive independently, so
 * a row may lag behind what is shown and must not shorten it. Where the change can affect inputs
 * still on their way, the result passes through placeInputs at the end.
 */
import { fromStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import type { SessionMessage, SessionRow } from '@marnu/maker-shared/sessionRecords'
import { placeInputs } from './inputs'
import { addPage, findMessage, putMessage, removeMessages, withOwnMark } from './messageList'
import { type SessionRecord, withState } from './record'
import { applyOpenText } from './sessionEvents'

/** A message as the host has stored it. */
export function applyStoredMessage(record: SessionRecord, stored: SessionMessage): SessionRecord {
  if (!record.isFollowed) return record
  const { messages, streamingClientId, hasMoreMessages, excerpt } = record.state
  const known = findMessage(messages, stored.clientId)
  // A message known only to the excerpt is updated there and stays out of the main list.
  if (excerpt && !known && findMessage(excerpt.messages, stored.clientId)) {
    return withState(record, { excerpt: { ...excerpt, messages: putMessage(excerpt.messages, stored) } })
  }
  // It is further up than the page has read.
  if (!known && hasMoreMessages && stored.createdAt < (messages[0]?.createdAt ?? '')) return record
  // The text has gone on since this was written.
  const isBehind =
    known?.isStreaming === true &&
    known.content.length > stored.content.length &&
    known.content.startsWith(stored.content)
  // With "Hello wor" streaming, a row "Hello" keeps the longer text open. A row of the same
  // length, or one that reads differently, wins and closes the message.
  const message = isBehind
    ? { ...stored, content: known.content, isStreaming: true }
    : { ...withOwnMark(stored, known), isStreaming: false }
  const next = withState(record, {
    messages: putMessage(messages, message),
    streamingClientId: streamingClientId === stored.clientId && !isBehind ? null : streamingClientId,
  })
  // Only a user's row can be the one that a sent input waits for.
  return stored.role === 'user' ? placeInputs(next) : next
}

export function applyHistoryPage(
  record: SessionRecord,
  page: { readonly messages: readonly SessionMessage[]; readonly hasMore: boolean },
  now: () => number,
): SessionRecord {
  const loaded = withState(record, {
    messages: addPage(record.state.messages, page.messages),
    historyLoaded: true,
    hasMoreMessages: page.hasMore,
    isLoadingMore: false,
  })
  // The page goes in first, then each open text is laid under the pieces already received, which
  // the stored content may lack.
  const open = page.messages.filter((message) => message.isStreaming)
  return placeInputs(
    open.reduce(
      (next, { clientId, content }) => applyOpenText(next, { persistId: clientId, text: content }, now),
      loaded,
    ),
  )
}

export function applyDeletedMessages(record: SessionRecord, clientIds: readonly string[]): SessionRecord {
  const { state } = record
  const deleted = new Set(clientIds)
  const shown = withoutMessages(record, deleted)
  if (shown === record) return record
  // Read from the old state, as the shown one no longer has these messages. Their tool calls join
  // the set, so deleting a message with call "t1" also removes the tasks begun by "t1" or beneath
  // it.
  for (const message of [...state.messages, ...(state.excerpt?.messages ?? [])]) {
    if (deleted.has(message.clientId) && message.toolUseId) deleted.add(message.toolUseId)
  }
  const tasks = Object.entries(state.tasks).filter(
    ([id, task]) => !deleted.has(id) && !deleted.has(task.toolUseId ?? '') && !deleted.has(task.parentToolUseId ?? ''),
  )
  return placeInputs(withState(shown, { tasks: Object.fromEntries(tasks) }))
}

/**
 * Without an excerpt the same record comes back if nothing was removed, which lets the caller stop
 * early.
 */
function withoutMessages(record: SessionRecord, deleted: ReadonlySet<string>): SessionRecord {
  const { messages: before, excerpt } = record.state
  const messages = removeMessages(before, deleted)
  if (!excerpt) return messages === before ? record : withState(record, { messages })
  // Keeps the excerpt's other fields, since the whole may take the place of the main list when
  // that becomes empty.
  const rest = { ...excerpt, messages: removeMessages(excerpt.messages, deleted) }
  // Who goes back to a message far above leaves nothing below it.
  if (!messages.length) return withState(record, { ...rest, excerpt: null })
  return withState(record, { messages, excerpt: rest })
}

export function applySessionRow(record: SessionRecord, row: SessionRow): SessionRecord {
  const { state } = record
  const { status } = state
  return withState(record, {
    row,
    agentKind: fromStoredAgentKind(row.agentKind),
    status: status.contextWindow
      ? status
      : { ...status, contextTokens: row.contextTokens, contextWindow: row.contextWindow },
  })
}
