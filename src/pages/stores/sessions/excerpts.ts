import type { MessagePage } from '@marnu/maker-shared/channels'
import { addPage, findMessage } from './messageList'
import { type SessionRecord, withState } from './record'
import type { Excerpt, SessionState } from './types'

// A conversation is loaded from its end. Who is led to a message far above that reads an excerpt around it, which grows at
// both sides until it meets the end. What the agent does meanwhile goes on in the list of the end.

/** What a reader of the session has before them. */
export const shownPart = (state: SessionState): Excerpt => state.excerpt ?? state

/** Shows this page in place of what the reader saw. */
export function openExcerpt(record: SessionRecord, { messages, hasMore, hasNewer }: MessagePage): SessionRecord {
  return withExcerpt(record, { messages, hasMoreMessages: hasMore }, hasNewer)
}

/** Adds what lies at one side of the excerpt. */
export function growExcerpt(record: SessionRecord, page: MessagePage, side: 'before' | 'after'): SessionRecord {
  const { excerpt } = record.state
  if (!excerpt) return record
  const messages = addPage(excerpt.messages, page.messages)
  return side === 'before'
    ? withExcerpt(record, { messages, hasMoreMessages: page.hasMore }, true)
    : withExcerpt(record, { ...excerpt, messages }, page.hasNewer)
}

/** The reader is back at the end. */
export function leaveExcerpt(record: SessionRecord): SessionRecord {
  return record.state.excerpt ? withState(record, { excerpt: null, isLoadingMore: false }) : record
}

function withExcerpt(record: SessionRecord, excerpt: Excerpt, hasNewer: boolean): SessionRecord {
  const { messages } = record.state
  const last = excerpt.messages.at(-1)
  const meetsEnd = !hasNewer || (last !== undefined && findMessage(messages, last.clientId) !== undefined)
  if (!meetsEnd) return withState(record, { excerpt, isLoadingMore: false })
  const { hasMoreMessages } = excerpt
  const joined = addPage(messages, excerpt.messages)
  return withState(record, { messages: joined, hasMoreMessages, excerpt: null, isLoadingMore: false })
}
