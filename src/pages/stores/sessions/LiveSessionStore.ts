import type {
  ActiveSession,
  CreateSessionRequest,
  HostBridge,
  SendOutcome,
  SessionSettingsPatch,
} from '@marnu/maker-shared/channels'
import type { InputQueueProjection, QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import type { InteractionDecision } from '@marnu/maker-shared/interactions'
import type { DataOwnerPushStamp } from '@marnu/maker-shared/owner'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { applyEvent, applyOpenText } from './events'
import { addSend, applyProjection, settleSend, withTurn } from './inputs'
import { HISTORY_PAGE } from './limits'
import { closeQuestion, openQuestion, replaceQuestions } from './questions'
import { type Change, type SessionRecord, withState } from './record'
import { applyDeletedMessages, applyHistoryPage, applySessionRow, applyStoredMessage } from './rows'
import { SessionRecords } from './SessionRecords'
import type { SessionState, SessionStore } from './types'
import { ViewedSessions } from './ViewedSessions'

type Maker = HostBridge['maker']
type LocalDb = HostBridge['localDb']

/** What the store asks of the host. */
export interface SessionBridge {
  readonly maker: Pick<
    Maker,
    | 'createSession'
    | 'send'
    | 'stopTurn'
    | 'listActive'
    | 'setSessionSettings'
    | 'resolveInteraction'
    | 'listPendingInteractions'
    | 'onInteractionRequest'
    | 'onInteractionDismissed'
    | 'onEvent'
    | 'input'
  >
  readonly localDb: {
    readonly sessions: Pick<LocalDb['sessions'], 'get'>
    readonly sessionsPush: LocalDb['sessionsPush']
    readonly messages: LocalDb['messages']
  }
}

export interface SessionStoreOptions {
  readonly bridge: SessionBridge
  readonly schedule: (run: () => void) => void
  readonly isCurrentOwner: (stamp: DataOwnerPushStamp | undefined) => boolean
  readonly onChanged: (state: SessionState) => void
  readonly onViewed: (sessionId: string) => void
  readonly describeFailure: (failure: unknown) => string
  readonly warn: (text: string, failure: unknown) => void
  readonly now: () => number
}

/** The reason of an error that `retry` mends by reading the conversation again. */
export const HISTORY_NOT_LOADED = 'HISTORY_NOT_LOADED'

export class LiveSessionStore implements SessionStore {
  readonly #records: SessionRecords
  readonly #options: SessionStoreOptions
  readonly #bridge: SessionBridge
  readonly #viewed: ViewedSessions
  /** Answers for an earlier owner are dropped. */
  #run = 0

  constructor(options: SessionStoreOptions) {
    this.#options = options
    this.#bridge = options.bridge
    this.#records = new SessionRecords(options)
    this.#viewed = new ViewedSessions(this.#records)
  }

  /** Listens to the host until the answer is called, which forgets everything. */
  start(): () => void {
    const { maker, localDb } = this.#bridge
    const { now } = this.#options
    const stops = [
      maker.onEvent(this.#gathering((push) => (record) => applyEvent(record, push, now))),
      maker.onInteractionRequest(
        this.#gathering(
          ({ request }) =>
            (record) =>
              openQuestion(record, request),
        ),
      ),
      maker.onInteractionDismissed(
        this.#gathering(
          ({ requestId }) =>
            (record) =>
              closeQuestion(record, requestId),
        ),
      ),
      maker.input.onProjection(this.#gathering((projection) => (record) => applyProjection(record, projection))),
      localDb.messages.onCreated(
        this.#gathering(
          ({ message }) =>
            (record) =>
              applyStoredMessage(record, message),
        ),
      ),
      localDb.messages.onDeleted(
        this.#gathering(
          ({ clientIds }) =>
            (record) =>
              applyDeletedMessages(record, clientIds),
        ),
      ),
      localDb.sessionsPush.onCreated(
        this.#gathering(
          ({ session }) =>
            (record) =>
              applySessionRow(record, session),
        ),
      ),
      localDb.sessionsPush.onPatched(
        this.#gathering(
          ({ patch }) =>
            (record) =>
              record.state.row ? applySessionRow(record, { ...record.state.row, ...patch }) : record,
        ),
      ),
    ]
    void this.#syncTurns().then((running) => {
      for (const sessionId of running) void this.#syncQuestions(sessionId)
    })
    return () => {
      for (const stop of stops) stop()
      this.#run++
      this.#records.clear()
    }
  }

  readonly subscribe = (sessionId: string, listener: () => void): (() => void) =>
    this.#records.subscribe(sessionId, listener)

  readonly getSnapshot = (sessionId: string): SessionState => this.#records.get(sessionId).state

  readonly activate = (sessionId: string): (() => void) => {
    const release = this.#viewed.add(sessionId)
    this.#options.onViewed(sessionId)
    if (!this.#records.get(sessionId).isFollowed) void this.#load(sessionId)
    return release
  }

  isViewed(sessionId: string): boolean {
    return this.#viewed.has(sessionId)
  }

  readonly loadMore = async (sessionId: string): Promise<void> => {
    const { messages, hasMoreMessages, isLoadingMore } = this.getSnapshot(sessionId)
    const oldest = messages.find(({ id }) => id)
    if (!hasMoreMessages || isLoadingMore || !oldest) return
    const run = this.#run
    this.#records.apply(sessionId, (record) => withState(record, { isLoadingMore: true }))
    try {
      const page = await this.#bridge.localDb.messages.list(sessionId, { limit: HISTORY_PAGE, before: oldest.clientId })
      if (run !== this.#run) return
      // The window may have been cut in the meantime: then this page no longer joins it.
      this.#records.apply(sessionId, (record) =>
        record.isFollowed && record.state.isLoadingMore ? applyHistoryPage(record, page) : record,
      )
    } finally {
      if (run === this.#run) this.#records.apply(sessionId, (record) => withState(record, { isLoadingMore: false }))
    }
  }

  readonly create = async (request: CreateSessionRequest): Promise<string> => {
    const id = request.id ?? crypto.randomUUID()
    // There is no history to wait for.
    this.#records.apply(id, (record) => ({
      ...record,
      isFollowed: true,
      state: { ...record.state, agentKind: request.agentKind, historyLoaded: true },
    }))
    return (await this.#bridge.maker.createSession({ ...request, id })).sessionId
  }

  readonly send = async (sessionId: string, input: QueuedAgentInput): Promise<SendOutcome> => {
    const { clientId } = input
    this.#records.apply(sessionId, (record) => addSend(record, input))
    const outcome = await this.#bridge.maker.send(sessionId, input).catch(
      (failure: unknown): SendOutcome => ({
        accepted: false,
        code: 'SEND_FAILED',
        message: this.#options.describeFailure(failure),
      }),
    )
    this.#records.apply(sessionId, (record) => settleSend(record, clientId, outcome.accepted))
    return outcome
  }

  readonly stop = (sessionId: string): Promise<void> =>
    this.#changeQueue(sessionId, () => this.#bridge.maker.stopTurn(sessionId))

  readonly resumeQueue = (sessionId: string): Promise<void> =>
    this.#changeQueue(sessionId, async () => (await this.#bridge.maker.input.resume(sessionId)).projection)

  readonly dropQueued = async (sessionId: string, clientId: string): Promise<boolean> => {
    let isDropped = false
    await this.#changeQueue(sessionId, async () => {
      const { dropped, projection } = await this.#bridge.maker.input.drop(sessionId, clientId)
      isDropped = dropped
      return projection
    })
    return isDropped
  }

  readonly retry = async (sessionId: string): Promise<void> => {
    if (this.getSnapshot(sessionId).error?.reason === HISTORY_NOT_LOADED) return this.#load(sessionId)
    await this.#changeQueue(
      sessionId,
      async () => (await this.#bridge.maker.input.retryLastError(sessionId)).projection,
    )
  }

  readonly clearError = async (sessionId: string): Promise<void> => {
    this.#records.apply(sessionId, (record) => (record.state.error ? withState(record, { error: null }) : record))
    await this.#changeQueue(sessionId, () => this.#bridge.maker.input.clearError(sessionId))
  }

  readonly answer = async (sessionId: string, requestId: string, decision: InteractionDecision): Promise<void> => {
    const isOpen = this.getSnapshot(sessionId).interactions.some((request) => request.requestId === requestId)
    if (!isOpen) return
    await this.#bridge.maker.resolveInteraction(sessionId, requestId, decision)
    this.#records.apply(sessionId, (record) => closeQuestion(record, requestId))
  }

  readonly changeSettings = async (sessionId: string, patch: SessionSettingsPatch): Promise<void> => {
    const before = this.getSnapshot(sessionId).row
    const patched = (row: SessionRow): SessionRow => ({ ...row, ...patch })
    this.#records.apply(sessionId, (record) => changeRow(record, patched))
    try {
      await this.#bridge.maker.setSessionSettings(sessionId, patch)
    } catch (failure) {
      // What the user has changed again since then stays.
      const old = Object.entries(patch).map(([key, value]) => [key, value, before?.[key as keyof SessionRow]] as const)
      this.#records.apply(sessionId, (record) =>
        changeRow(record, (row) => {
          const undone = old.filter(([key, value]) => row[key as keyof SessionRow] === value)
          return { ...row, ...Object.fromEntries(undone.map(([key, , earlier]) => [key, earlier])) }
        }),
      )
      throw failure
    }
  }

  /** One listener for a push: it drops what belongs to another owner and gathers the rest. */
  #gathering<P extends { readonly sessionId: string }>(
    toChange: (payload: P) => Change,
  ): (payload: P, ownerStamp?: DataOwnerPushStamp) => void {
    return (payload, ownerStamp) => {
      if (this.#options.isCurrentOwner(ownerStamp)) this.#records.gather(payload.sessionId, toChange(payload))
    }
  }

  async #load(sessionId: string): Promise<void> {
    const { localDb } = this.#bridge
    // From here on pushes change the messages, so that nothing is lost while the page of history is on its way.
    this.#records.apply(sessionId, (record) => ({
      ...record,
      isFollowed: true,
      state: { ...record.state, error: record.state.error?.reason === HISTORY_NOT_LOADED ? null : record.state.error },
    }))
    await Promise.all([
      this.#read(sessionId, () => localDb.messages.list(sessionId, { limit: HISTORY_PAGE }), applyHistoryPage, true),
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
    const run = this.#run
    try {
      const answer = await ask()
      if (run === this.#run) this.#records.apply(sessionId, (record) => use(record, answer))
    } catch (failure) {
      this.#options.warn('a session could not be read:', failure)
      if (!isHistory || run !== this.#run) return
      const error = {
        message: this.#options.describeFailure(failure),
        reason: HISTORY_NOT_LOADED,
        canRetry: true,
        clientId: null,
      }
      this.#records.apply(sessionId, (record) => ({ ...withState(record, { error }), isFollowed: false }))
    }
  }

  #syncQueue(sessionId: string): Promise<void> {
    const before = this.#records.apply(sessionId, same).projection
    return this.#read(
      sessionId,
      () => this.#bridge.maker.input.getProjection(sessionId),
      // A push that came in the meantime is newer.
      (record, projection) => (record.projection === before ? applyProjection(record, projection) : record),
    )
  }

  async #syncQuestions(sessionId: string): Promise<void> {
    const before = this.#records.apply(sessionId, same).questionPushes
    let isOutdated = false
    await this.#read(
      sessionId,
      () => this.#bridge.maker.listPendingInteractions(sessionId),
      (record, pending) => {
        isOutdated = record.questionPushes !== before
        return isOutdated
          ? record
          : replaceQuestions(
              record,
              pending.map(({ request }) => request),
            )
      },
    )
    if (isOutdated) await this.#syncQuestions(sessionId)
  }

  /** Marks the turns that run now and fills in what their answers have said. Answers the sessions in question. */
  async #syncTurns(): Promise<readonly string[]> {
    const run = this.#run
    const { warn, now } = this.#options
    const endedTurns = this.#records.countEndedTurns()
    try {
      const active = await this.#bridge.maker.listActive()
      if (run !== this.#run) return []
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

  async #changeQueue(sessionId: string, ask: () => Promise<InputQueueProjection>): Promise<void> {
    const run = this.#run
    const projection = await ask()
    if (run === this.#run) this.#records.apply(sessionId, (record) => applyProjection(record, projection))
  }
}

function applyActive(record: SessionRecord, session: ActiveSession, now: () => number): SessionRecord {
  const { agentKind, isTurnRunning, turnStartedAtMs, openText } = session
  const known = agentKind === record.state.agentKind ? record : withState(record, { agentKind })
  if (!isTurnRunning) return known
  const running = withTurn({ ...known, turn: { isRunning: true, startedAtMs: turnStartedAtMs } })
  return openText ? applyOpenText(running, openText, now) : running
}

const same: Change = (record) => record

function changeRow(record: SessionRecord, change: (row: SessionRow) => SessionRow): SessionRecord {
  const { row } = record.state
  return row ? withState(record, { row: change(row) }) : record
}
