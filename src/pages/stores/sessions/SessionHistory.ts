import type { ActiveSession } from '@marnu/maker-shared/channels'
import { applyOpenText } from './events'
import { applyProjection, withTurn } from './inputs'
import type { SessionStoreOptions } from './LiveSessionStore'
import { HISTORY_PAGE, RETRY_MS } from './limits'
import { draftAnswer, replaceQuestions } from './questions'
import { type Change, isIn, type SessionRecord, withState } from './record'
import type { SessionRecords } from './SessionRecords'
import { applyHistoryPage, applySessionRow } from './storedRows'
import { replaceTasks } from './tasks'
import { HISTORY_NOT_LOADED, type SessionState } from './types'

/** Asks the host for what happened before the page began to listen. */
export class SessionHistory {
  readonly #records: SessionRecords
  readonly #options: SessionStoreOptions

  constructor(records: SessionRecords, options: SessionStoreOptions) {
    this.#records = records
    this.#options = options
  }

  /** Which sessions are at work, and which of them wait for the user. */
  async findRunning(): Promise<void> {
    const running = await this.#syncTurns()
    await Promise.all(running.map((sessionId) => this.#syncQuestions(sessionId)))
  }

  /** Reads all that a view of the session needs. From here on the session is followed. */
  async load(sessionId: string): Promise<void> {
    const { bridge, now } = this.#options
    const { localDb } = bridge
    // From here on pushes change the messages, so that nothing is lost while the page of history is on its way.
    this.#records.apply(sessionId, (record) => ({
      ...record,
      isFollowed: true,
      state: { ...record.state, error: record.state.error?.reason === HISTORY_NOT_LOADED ? null : record.state.error },
    }))
    await Promise.all([
      this.#read(
        sessionId,
        () => localDb.messages.list(sessionId, { limit: HISTORY_PAGE }),
        (record, page) => applyHistoryPage(record, page, now),
        true,
      ),
      this.#read(
        sessionId,
        () => localDb.sessions.get(sessionId),
        (record, row) => (row ? applySessionRow(record, row) : record),
      ),
      this.#syncQueue(sessionId),
      this.#syncQuestions(sessionId),
      this.#syncTurns(),
    ])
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
      () => this.#options.bridge.maker.input.getProjection(sessionId),
      // A push that came in the meantime is newer.
      (record, projection) => (record.projection === before ? applyProjection(record, projection) : record),
    )
  }

  async #syncQuestions(sessionId: string): Promise<void> {
    const before = this.#records.apply(sessionId, same).questionPushes
    let isOutdated = false
    await this.#read(
      sessionId,
      () => this.#options.bridge.maker.listPendingInteractions(sessionId),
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

  /** Marks the turns that run now and fills in what their answers have said. Answers the sessions in question. */
  async #syncTurns(): Promise<readonly string[]> {
    const { generation } = this.#records
    const { warn, now } = this.#options
    const endedTurns = this.#records.countEndedTurns()
    try {
      const active = await this.#options.bridge.maker.listActive()
      if (generation !== this.#records.generation) return []
      for (const session of active) {
        const ended = endedTurns.get(session.sessionId) ?? 0
        this.#records.gather(session.sessionId, (record) =>
          record.endedTurns === ended ? applyActive(record, session, now) : record,
        )
      }
      return active.filter(({ isTurnRunning }) => isTurnRunning).map(({ sessionId }) => sessionId)
    } catch (failure) {
      warn('Failed to sync active maker sessions:', failure)
      return []
    }
  }

  async loadMore(sessionId: string): Promise<void> {
    const { bridge, now, warn } = this.#options
    const { state } = this.#records.get(sessionId)
    const oldest = state.messages.find(({ id }) => id)
    if (!canLoadMore(state) || !oldest) return
    const { generation } = this.#records
    this.#records.apply(sessionId, (record) => withState(record, { isLoadingMore: true }))
    try {
      const page = await bridge.localDb.messages.list(sessionId, { limit: HISTORY_PAGE, before: oldest.clientId })
      if (generation !== this.#records.generation) return
      // The window may have been cut in the meantime: then this page no longer joins it.
      this.#records.apply(sessionId, (record) =>
        record.isFollowed && record.state.isLoadingMore ? applyHistoryPage(record, page, now) : record,
      )
    } catch (failure) {
      warn('older messages could not be read:', failure)
      // A view at the top asks again as soon as it may.
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
      if (generation !== this.#records.generation) return
      this.#records.apply(sessionId, (record) => withState(record, { isLoadingMore: false }))
    }
  }
}

/** A failed turn does not matter here, only a conversation that could not be read. */
export function canLoadMore({ historyLoaded, hasMoreMessages, isLoadingMore, error }: SessionState): boolean {
  return historyLoaded && hasMoreMessages && !isLoadingMore && error?.reason !== HISTORY_NOT_LOADED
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
