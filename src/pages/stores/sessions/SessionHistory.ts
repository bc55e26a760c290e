import type { ActiveSession, MessagePage, MessagePageRequest } from '@marnu/maker-shared/channels'
import { growExcerpt, leaveExcerpt, openExcerpt, shownPart } from './excerpts'
import { applyProjection, placeInputs, withTurn } from './inputs'
import type { SessionStoreOptions } from './LiveSessionStore'
import { HISTORY_PAGE, RETRY_MS } from './limits'
import { findMessage, putMessage } from './messageList'
import { draftAnswer, replaceQuestions } from './openQuestions'
import { beginAnew, takeOver } from './readingAnew'
import { type Change, isIn, type SessionRecord, withState } from './record'
import { SessionRecords } from './SessionRecords'
import { applyOpenText } from './sessionEvents'
import { replaceTasks } from './sessionTasks'
import { applyHistoryPage, applySessionRow } from './storedRows'
import { addressOf, applyRun } from './subagents'
import { HISTORY_NOT_LOADED, type SessionState } from './types'

/** Asks the host for what happened before the page began to listen. */
export class SessionHistory {
  readonly #records: SessionRecords
  readonly #options: SessionStoreOptions

  constructor(records: SessionRecords, options: SessionStoreOptions) {
    this.#records = records
    this.#options = options
  }

  /** Reads all that a view of the session, or of one of its subagents, needs. From here on it is followed. */
  async load(recordId: string): Promise<void> {
    const { bridgeOf, now } = this.#options
    const { sessionId, parentToolUseId } = addressOf(recordId)
    const bridge = bridgeOf(sessionId)
    // From here on pushes change the messages, so that nothing is lost while the page of history is on its way.
    this.#records.apply(recordId, (record) => ({
      ...record,
      isFollowed: true,
      state: { ...record.state, error: record.state.error?.reason === HISTORY_NOT_LOADED ? null : record.state.error },
    }))
    const history = [
      this.#read(
        recordId,
        () => this.#list(recordId),
        (record, page) => applyHistoryPage(record, page, now),
        true,
      ),
      this.#read(
        recordId,
        () => bridge.localDb.sessions.get(sessionId),
        (record, row) => (row ? applySessionRow(record, row) : record),
      ),
    ]
    if (parentToolUseId) {
      await Promise.all(history)
      return this.#read(recordId, () => bridge.maker.subagents.get(sessionId, parentToolUseId), applyRun)
    }
    await Promise.all([...history, this.#readWork(sessionId)])
  }

  /** Until the computer of a session has answered, or while it is off, the reader has what was last seen. */
  async showSeen(recordId: string): Promise<void> {
    const { generation } = this.#records
    const { sessionId, parentToolUseId } = addressOf(recordId)
    if (parentToolUseId || this.#records.get(recordId).state.historyLoaded) return
    try {
      const seen = await this.#options.readSeen(sessionId)
      if (!seen || generation !== this.#records.generation) return
      this.#records.apply(recordId, (record) => {
        if (record.isFollowed || record.state.historyLoaded) return record
        const { messages, session } = seen
        const shown = withState(record, { messages, historyLoaded: true, hasMoreMessages: false })
        return placeInputs({ ...applySessionRow(shown, session), isSeenOnly: true })
      })
    } catch (failure) {
      this.#options.warn('what was last seen of a session could not be read:', failure)
    }
  }

  /** What it does now, what waits, and what it asks. */
  async #readWork(sessionId: string): Promise<void> {
    await Promise.all([this.#syncQueue(sessionId), this.#syncQuestions(sessionId), this.#syncTurn(sessionId)])
  }

  /** Some of what the host has told may be lost. What is shown stays until all is read again, and when that fails. */
  async readAnew(recordId: string): Promise<void> {
    const before = this.#records.apply(recordId, same)
    const copies = new SessionRecords({ schedule: (run) => run(), onChanged: () => {} })
    copies.apply(recordId, (empty) => beginAnew(empty, before))
    this.#records.copyChanges(recordId, copies)
    let isWhole = true
    const warn: SessionStoreOptions['warn'] = (...problem) => {
      isWhole = false
      this.#options.warn(...problem)
    }
    const history = new SessionHistory(copies, { ...this.#options, warn })
    const isShown = before.isFollowed || before.isSeenOnly
    await (isShown ? history.load(recordId) : history.#readWork(addressOf(recordId).sessionId))
    if (before.isSeenOnly && isWhole) await history.#readUpTo(recordId, before.state.messages)
    const read = this.#records.endCopy(recordId, copies)
    if (!read || !isWhole) return
    this.#records.apply(recordId, (shown) => takeOver(shown, read))
  }

  /** What was seen before may go further up than the newest page, and some of it may be gone. */
  async #readUpTo(recordId: string, seen: SessionState['messages']): Promise<void> {
    const { state } = this.#records.get(recordId)
    const edge = edgeOf(state, 'before')
    const limit = seen.findIndex(({ clientId }) => clientId === edge)
    if (!edge || limit < 1 || !state.hasMoreMessages) return
    await this.#read(
      recordId,
      () => this.#list(recordId, { before: edge, limit }),
      (record, page) => applyHistoryPage(record, page, this.#options.now),
    )
  }

  async #read<T>(
    sessionId: string,
    ask: () => Promise<T>,
    use: (record: SessionRecord, answer: T) => SessionRecord,
    isHistory = false,
  ): Promise<void> {
    const { generation } = this.#records
    try {
      const answer = await ask()
      if (generation === this.#records.generation) this.#records.apply(sessionId, (record) => use(record, answer))
    } catch (failure) {
      this.#options.warn('a session could not be read:', failure)
      if (!isHistory || generation !== this.#records.generation) return
      const error = { message: '', reason: HISTORY_NOT_LOADED, canRetry: true }
      this.#records.apply(sessionId, (record) => ({ ...withState(record, { error }), isFollowed: false }))
    }
  }

  #syncQueue(sessionId: string): Promise<void> {
    const before = this.#records.apply(sessionId, same).projection
    return this.#read(
      sessionId,
      () => this.#options.bridgeOf(sessionId).maker.input.getProjection(sessionId),
      // A push that came in the meantime is newer.
      (record, projection) => (record.projection === before ? applyProjection(record, projection) : record),
    )
  }

  async #syncQuestions(sessionId: string): Promise<void> {
    const before = this.#records.apply(sessionId, same).questionPushes
    let isOutdated = false
    await this.#read(
      sessionId,
      () => this.#options.bridgeOf(sessionId).maker.listPendingInteractions(sessionId),
      (record, pending) => {
        isOutdated = record.questionPushes !== before
        if (isOutdated) return record
        const requests = pending.map(({ request }) => request)
        return requests.reduce(
          (next, request) => {
            const kept = this.#options.keptAnswers.draftOf(request)
            return kept && !next.state.answerDrafts[request.requestId]
              ? draftAnswer(next, request.requestId, kept)
              : next
          },
          replaceQuestions(record, requests),
        )
      },
    )
    if (isOutdated) await this.#syncQuestions(sessionId)
  }

  /** Marks the turn that runs now and fills in what its answer has said. */
  #syncTurn(sessionId: string): Promise<void> {
    const before = this.#records.apply(sessionId, same).endedTurns
    return this.#read(
      sessionId,
      () => this.#options.bridgeOf(sessionId).maker.listActive(),
      (record, active) => {
        const session = active.find((one) => one.sessionId === sessionId)
        return session && record.endedTurns === before ? applyActive(record, session, this.#options.now) : record
      },
    )
  }

  /** Reads on at one side of what the reader has before them. */
  async loadMore(recordId: string, side: 'before' | 'after' = 'before'): Promise<void> {
    const { now, warn } = this.#options
    const { state } = this.#records.get(recordId)
    const edge = edgeOf(state, side)
    if (!canLoadMore(state, side) || !edge) return
    const { generation } = this.#records
    this.#records.apply(recordId, (record) => withState(record, { isLoadingMore: true }))
    try {
      const page = await this.#list(recordId, { [side]: edge })
      if (generation !== this.#records.generation) return
      // What was shown may have been cut or replaced in the meantime: then this page no longer joins it.
      this.#records.apply(recordId, (record) => {
        if (!record.isFollowed || !record.state.isLoadingMore) return record
        if (edgeOf(record.state, side) !== edge) return withState(record, { isLoadingMore: false })
        return record.state.excerpt ? growExcerpt(record, page, side) : applyHistoryPage(record, page, now)
      })
    } catch (failure) {
      warn('more messages could not be read:', failure)
      // A view that has come to their place asks again as soon as it may.
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
      if (generation !== this.#records.generation) return
      this.#records.apply(recordId, (record) => withState(record, { isLoadingMore: false }))
    }
  }

  /** Puts a message before the reader, however far up it stands. False when the conversation has no such message. */
  async reveal(recordId: string, clientId: string): Promise<boolean> {
    const { generation } = this.#records
    const isIn = ({ messages }: Pick<SessionState, 'messages'>) => findMessage(messages, clientId) !== undefined
    if (isIn(shownPart(this.#records.get(recordId).state))) return true
    const isAtEnd = isIn(this.#records.get(recordId).state)
    try {
      const [page] = await Promise.all([
        isAtEnd ? undefined : this.#list(recordId, { around: clientId }),
        this.#untilLoaded(recordId),
      ])
      if (generation !== this.#records.generation) return false
      const { state } = this.#records.apply(recordId, (record) => {
        if (isIn(record.state)) return leaveExcerpt(record)
        return page && isIn(page) ? openExcerpt(record, page) : record
      })
      return isIn(shownPart(state))
    } catch (failure) {
      this.#options.warn('a message could not be read:', failure)
      return false
    }
  }

  leaveExcerpt(recordId: string): void {
    this.#records.apply(recordId, leaveExcerpt)
  }

  /** Reads the whole of a message of which the history has shown only the beginning. */
  async complete(recordId: string, clientId: string): Promise<void> {
    const { generation } = this.#records
    const { sessionId } = addressOf(recordId)
    const [whole] = await this.#options.bridgeOf(sessionId).localDb.messages.getMany(sessionId, [clientId])
    if (!whole || generation !== this.#records.generation) return
    this.#records.apply(recordId, (record) => {
      const { messages, excerpt } = record.state
      const replace = (list: SessionState['messages']) => (findMessage(list, clientId) ? putMessage(list, whole) : list)
      return withState(record, {
        messages: replace(messages),
        excerpt: excerpt && { ...excerpt, messages: replace(excerpt.messages) },
      })
    })
  }

  /** What tools have answered comes when somebody opens it. */
  #list(
    recordId: string,
    place: Partial<Pick<MessagePageRequest, 'before' | 'after' | 'around' | 'limit'>> = {},
  ): Promise<MessagePage> {
    const { sessionId, parentToolUseId } = addressOf(recordId)
    const request = { limit: HISTORY_PAGE, cutsResults: true, ...place, ...(parentToolUseId && { parentToolUseId }) }
    return this.#options.bridgeOf(sessionId).localDb.messages.list(sessionId, request)
  }

  /** Also when it can't be, or belongs to somebody else by then. */
  #untilLoaded(recordId: string): Promise<void> {
    const { generation } = this.#records
    return new Promise((resolve) => {
      const look = () => {
        const { historyLoaded, error } = this.#records.get(recordId).state
        const isOver = error?.reason === HISTORY_NOT_LOADED || generation !== this.#records.generation
        if (!historyLoaded && !isOver) return
        stop()
        resolve()
      }
      const stop = this.#records.subscribe(recordId, look)
      look()
    })
  }
}

/** A failed turn does not matter here, only a conversation that could not be read. */
export function canLoadMore(state: SessionState, side: 'before' | 'after' = 'before'): boolean {
  const { historyLoaded, isLoadingMore, error, excerpt } = state
  const hasMore = side === 'before' ? shownPart(state).hasMoreMessages : excerpt !== null
  return historyLoaded && hasMore && !isLoadingMore && error?.reason !== HISTORY_NOT_LOADED
}

/** The stored message at which more of them would join. */
function edgeOf(state: SessionState, side: 'before' | 'after'): string | undefined {
  const { messages } = shownPart(state)
  const isStored = ({ id }: SessionState['messages'][number]) => id !== undefined
  return (side === 'before' ? messages.find(isStored) : messages.findLast(isStored))?.clientId
}

const same: Change = (record) => record

function applyActive(record: SessionRecord, session: ActiveSession, now: () => number): SessionRecord {
  const { agentKind, isTurnRunning, turnStartedAtMs, runningTasks, openText } = session
  const said = { agentKind, tasks: replaceTasks(record.state.tasks, runningTasks) }
  const known = isIn(record.state, said) ? record : withState(record, said)
  if (!isTurnRunning) return known
  const running = withTurn({ ...known, turn: { isRunning: true, startedAtMs: turnStartedAtMs } })
  return openText ? applyOpenText(running, openText, now) : running
}
