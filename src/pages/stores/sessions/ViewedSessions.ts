/*
 * Counts the views of each session and, when the last view of one closes, trims the records of the
 * sessions left behind. Those without a view are ranked by how recently they were left: the
 * foremost stay whole, the next keep the end of their messages, and the rest lose their messages
 * altogether. The noted reading places help to decide how much of the end is kept. Records that
 * are at work are passed over.
 */
import { Store } from '../../ui/Store'
import { FULL_CHARS, FULL_SESSIONS, KEPT_FOR_READER, KEPT_MESSAGES, LOADED_SESSIONS } from './limits'
import type { SessionRecord } from './record'
import type { SessionRecords } from './SessionRecords'
import type { ReadingPlace, SessionState } from './types'

/** Which sessions have a view, and how much is kept of those that have none. */
export class ViewedSessions extends Store<readonly string[]> {
  readonly #views = new Map<string, number>()
  /** The latest seen last. */
  readonly #left = new Set<string>()
  readonly #places = new Map<string, ReadingPlace>()
  readonly #records: SessionRecords

  constructor(records: SessionRecords) {
    super([])
    this.#records = records
  }

  add(sessionId: string): () => void {
    this.#views.set(sessionId, (this.#views.get(sessionId) ?? 0) + 1)
    this.#left.delete(sessionId)
    this.replace([...this.#views.keys()])
    // Without this flag a second call of the same release would take away the count of another
    // view.
    let isReleased = false
    return () => {
      if (isReleased) return
      isReleased = true
      this.#release(sessionId)
    }
  }

  has(sessionId: string): boolean {
    return this.#views.has(sessionId)
  }

  placeOf(sessionId: string): ReadingPlace | undefined {
    return this.#places.get(sessionId)
  }

  notePlace(sessionId: string, place: ReadingPlace): void {
    this.#places.set(sessionId, place)
  }

  #release(sessionId: string): void {
    const rest = (this.#views.get(sessionId) ?? 0) - 1
    if (rest > 0) {
      this.#views.set(sessionId, rest)
      return
    }
    this.#views.delete(sessionId)
    this.replace([...this.#views.keys()])
    this.#left.add(sessionId)
    const latestFirst = [...this.#left].reverse()
    let chars = 0
    for (const [place, id] of latestFirst.slice(0, LOADED_SESSIONS).entries()) {
      // The sum runs from the session left last to the older ones and never shrinks, so once it
      // exceeds FULL_CHARS each older session is cut, too.
      chars += charsOf(this.#records.get(id))
      if (place < FULL_SESSIONS && chars <= FULL_CHARS) continue
      const anchor = this.#places.get(id)?.anchor
      this.#records.apply(id, (record) => keepEnd(record, anchor?.clientId))
    }
    for (const id of latestFirst.slice(LOADED_SESSIONS)) {
      this.#places.delete(id)
      // A record at work comes back unchanged. If it is still followed it stays in #left, and the
      // next release tries again.
      if (!this.#records.apply(id, forgetMessages).isFollowed) this.#left.delete(id)
    }
  }
}

function charsOf({ state: { messages, excerpt } }: SessionRecord): number {
  return [...messages, ...(excerpt?.messages ?? [])].reduce((sum, { content }) => sum + content.length, 0)
}

/** Cuts off what lies above the end and above the message that the reader was at. */
function keepEnd(record: SessionRecord, readClientId: string | undefined): SessionRecord {
  const state = withoutLongExcerpt(record.state)
  const read = state.messages.findIndex(({ clientId }) => clientId === readClientId)
  const readFromEnd = read < 0 ? 0 : state.messages.length - read
  // If the limits were 50 messages and 200 for the reader, someone 120 from the end would keep
  // 120, but someone 400 from it just 50.
  const kept = readFromEnd > KEPT_FOR_READER ? KEPT_MESSAGES : Math.max(KEPT_MESSAGES, readFromEnd)
  if (isAtWork(record)) return record
  // Handing back the same record lets SessionRecords see an unchanged state and wake no listener.
  if (state.messages.length <= kept) return state === record.state ? record : { ...record, state }
  const messages = state.messages.slice(-kept)
  return { ...record, state: { ...state, messages, hasMoreMessages: true, isLoadingMore: false } }
}

function withoutLongExcerpt(state: SessionState): SessionState {
  return state.excerpt && state.excerpt.messages.length > KEPT_FOR_READER ? { ...state, excerpt: null } : state
}

function forgetMessages(record: SessionRecord): SessionRecord {
  if (isAtWork(record)) return record
  const unloaded = { messages: [], historyLoaded: false, hasMoreMessages: false, isLoadingMore: false, excerpt: null }
  return { ...record, isFollowed: false, isSeenOnly: false, texts: new Map(), state: { ...record.state, ...unloaded } }
}

function isAtWork({ state }: SessionRecord): boolean {
  return (
    state.status.isRunning || state.interactions.length > 0 || state.messages.some((message) => message.isStreaming)
  )
}
