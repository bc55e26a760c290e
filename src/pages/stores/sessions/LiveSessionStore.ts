/*
 * Holds what a page shows of its sessions and keeps it in step with the host. Pushes pass through
 * #gather and wait for the next scheduled run, while the user's own actions change a record at
 * once. Commands to the queue are answered with a whole projection, which #changeQueue puts in
 * place of the earlier one. Looking at a session with activate starts the reading of its history,
 * and for a session of another computer repeats it whenever that one comes back. A subagent has a
 * record of its own under a combined id, which takes pushes only after somebody has looked at it.
 */
import type { CreateSessionRequest, SendOutcome, SessionSettingsPatch } from '@marnu/maker-shared/channels'
import type { SeenConversation } from '@marnu/maker-shared/deviceLink/devices'
import type { InputQueueProjection, QueuedContent, WrittenInput } from '@marnu/maker-shared/inputQueue'
import type { InteractionDecision } from '@marnu/maker-shared/interactions'
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { bridgeOf, followSession, listenToSessions, SessionBridge } from '../../host'
import type { Readable } from '../../ui/useStore'
import { addSend, applyProjection, settleSend } from './inputs'
import type { KeptAnswers } from './keptAnswers'
import { RETRY_MS } from './limits'
import { closeQuestion, draftAnswer, openQuestion } from './openQuestions'
import { type SessionRecord, withState } from './record'
import { SessionHistory } from './SessionHistory'
import { SessionRecords } from './SessionRecords'
import { applyEvent } from './sessionEvents'
import { applyDeletedMessages, applySessionRow, applyStoredMessage } from './storedRows'
import { addressOf, applyTask, recordIdOfEvent, recordIdOfMessage } from './subagents'
import { type AnswerDraft, HISTORY_NOT_LOADED, type ReadingPlace, type SessionState, type SessionStore } from './types'
import { ViewedSessions } from './ViewedSessions'

/**
 * What the store needs from outside, so that a test can put in its own host, clock and frames. The
 * timer for another try in activate is not among them and runs on setTimeout.
 */
export interface SessionStoreOptions {
  readonly bridgeOf: typeof bridgeOf
  readonly listenToSessions: typeof listenToSessions
  readonly followSession: typeof followSession
  /** What was last seen of a session of another computer. Asks only this one. */
  readonly readSeen: (sessionId: string) => Promise<SeenConversation | null>
  /** Whether that computer can be reached now. */
  readonly isThere: (sessionId: string) => boolean
  /**
   * May reject: the store turns that into a refused outcome.
   */
  readonly send: (sessionId: string, input: WrittenInput) => Promise<SendOutcome>
  /**
   * Has to call run later, once per request; until then gathered pushes do not show.
   */
  readonly schedule: (run: () => void) => void
  readonly keptAnswers: KeptAnswers
  readonly warn: (text: string, failure: unknown) => void
  readonly now: () => number
}

/**
 * Changes are functions from a record to a record, and one that has nothing to change returns the
 * record it was given.
 */
export class LiveSessionStore implements SessionStore {
  readonly #records: SessionRecords
  readonly #options: SessionStoreOptions
  readonly #viewed: ViewedSessions
  readonly #history: SessionHistory
  /** Those that somebody has looked at. */
  readonly #subagents = new Set<string>()

  /**
   * The viewed sessions and the history work on the same records, so these are built first.
   * onChanged is passed as a closure, because it needs the finished store.
   */
  constructor(options: SessionStoreOptions) {
    this.#options = options
    this.#records = new SessionRecords({ ...options, onChanged: (state) => this.#onChanged(state) })
    this.#viewed = new ViewedSessions(this.#records)
    this.#history = new SessionHistory(this.#records, options)
  }

  /** Listens to the host until the answer is called, which forgets everything. */
  start(): () => void {
    // #listen runs for each bridge that is handed over and answers with how to stop listening to
    // it.
    const stop = this.#options.listenToSessions((bridge) => this.#listen(bridge))
    return () => {
      // Listening ends before the records are cleared, so a push cannot fill them again.
      stop()
      this.#records.clear()
      this.#subagents.clear()
    }
  }

  /**
   * Ties each kind of push to the function that works it into a record. Events and stored messages
   * can belong to a subagent and so bring their own way to find the record; the rest goes by the
   * session id. A patch is left out as long as the row it would change is not known, since it
   * holds just some of the fields.
   */
  #listen({ maker, localDb }: SessionBridge): () => void {
    const { now } = this.#options
    const stops = [
      maker.onEvent(this.#gather((record, push) => applyEvent(record, push, now), recordIdOfEvent)),
      maker.onInteractionRequest(this.#gather((record, { request }) => openQuestion(record, request))),
      maker.onInteractionDismissed(this.#gather((record, { requestId }) => closeQuestion(record, requestId))),
      maker.input.onProjection(this.#gather(applyProjection)),
      localDb.messages.onCreated(
        this.#gather(
          (record, { message }) => applyStoredMessage(record, message),
          ({ sessionId, message }) => recordIdOfMessage(sessionId, message),
        ),
      ),
      localDb.messages.onDeleted(this.#gather((record, { clientIds }) => applyDeletedMessages(record, clientIds))),
      localDb.sessionsPush.onCreated(this.#gather((record, { session }) => applySessionRow(record, session))),
      localDb.sessionsPush.onPatched(
        this.#gather((record, { patch }) =>
          record.state.row ? applySessionRow(record, { ...record.state.row, ...patch }) : record,
        ),
      ),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }

  /**
   * The tasks of subagents are kept in the conversation that started them. When that changes, the
   * subagents looked at under it are brought up to date; a change of a subagent's own record ends
   * here.
   */
  #onChanged(state: SessionState): void {
    if (addressOf(state.sessionId).parentToolUseId) return
    for (const id of this.#subagents) if (addressOf(id).sessionId === state.sessionId) this.#followTask(id)
  }

  /**
   * Reads the tasks now but gathers the change, so a subagent shows the end of its task one
   * scheduled run after the conversation does.
   */
  #followTask(recordId: string): void {
    const { tasks } = this.getSnapshot(addressOf(recordId).sessionId)
    this.#records.gather(recordId, (record) => applyTask(record, tasks, this.#options.now))
  }

  /**
   * Held in a field as an arrow function, like many below, so it can be handed on by itself
   * without losing its this.
   */
  readonly subscribe = (sessionId: string, listener: () => void): (() => void) =>
    this.#records.subscribe(sessionId, listener)

  /**
   * Gives the same object until something has changed, so a caller can compare by identity.
   */
  readonly getSnapshot = (sessionId: string): SessionState => this.#records.get(sessionId).state

  /**
   * Marks the session as viewed, shows what was last seen of it and then follows its computer. The
   * answer undoes all this. The order matters: followSession may call back at once, and by then
   * the view and the promise in seen have to be there.
   */
  readonly activate = (sessionId: string): (() => void) => {
    const release = this.#viewed.add(sessionId)
    if (addressOf(sessionId).parentToolUseId) {
      this.#subagents.add(sessionId)
      this.#followTask(sessionId)
    }
    let seen: Promise<void> | undefined = this.#history.showSeen(sessionId)
    let timer: ReturnType<typeof setTimeout> | undefined
    const catchUp = async () => {
      clearTimeout(timer)
      // What was last seen is put in place before the host is asked, so it cannot cover a newer
      // answer. Later calls find undefined and go straight on.
      if (seen) await seen
      seen = undefined
      await this.#catchUp(sessionId)
      // Still marked as merely seen after the reading means that no answer came. Another try is
      // planned only while somebody looks.
      if (!this.#records.get(sessionId).isSeenOnly || !this.isViewed(sessionId)) return
      // Another catchUp may have planned a try during the wait; cleared here, so that no more than
      // one is left.
      clearTimeout(timer)
      timer = setTimeout(() => void tryAgain(), RETRY_MS)
    }
    // An answer can get lost although the computer is there, or the session is gone: then nothing was seen of it any more.
    const tryAgain = async () => {
      // No new timer while the computer is away: followSession calls again when it is back.
      if (!this.#options.isThere(sessionId)) return
      // A failed look counts as nothing known, just like null.
      const known = await this.#options.readSeen(sessionId).catch(() => null)
      if (!known) this.#records.forget((recordId) => recordId === sessionId)
      // The page may have left the session while this was waiting.
      if (this.isViewed(sessionId)) await catchUp()
    }
    // A subagent has no connection of its own, so the conversation it belongs to is followed.
    const unfollow = this.#options.followSession(addressOf(sessionId).sessionId, () => void catchUp())
    // Without unfollow nobody is going to call catchUp, so the history is loaded here. A record
    // that is already followed, such as one from create, needs no loading.
    if (!unfollow && !this.#records.get(sessionId).isFollowed) void this.#history.load(sessionId)
    // Clearing the timer is enough even if a catchUp is still waiting, since it asks isViewed
    // before it plans another.
    return () => {
      clearTimeout(timer)
      release()
      unfollow?.()
    }
  }

  #catchUp(recordId: string): Promise<void> {
    const { isFollowed, isSeenOnly } = this.#records.get(recordId)
    // New means looked at, not followed and without anything last seen: then the history is loaded
    // from the start. A session whose line was cut is followed already and one shown from memory
    // is marked as seen, so both are read anew behind what is on the screen.
    const isNew = this.isViewed(recordId) && !isFollowed && !isSeenOnly
    return isNew ? this.#history.load(recordId) : this.#history.readAnew(recordId)
  }

  /** Nobody may read these any more. */
  readonly forget = (isMeant: (sessionId: string) => boolean): void =>
    this.#records.forget((recordId) => isMeant(addressOf(recordId).sessionId))

  /** Whose conversations this page shows. */
  get viewed(): Readable<readonly string[]> {
    return this.#viewed
  }

  isViewed(sessionId: string): boolean {
    return this.#viewed.has(sessionId)
  }

  placeOf(sessionId: string): ReadingPlace | undefined {
    return this.#viewed.placeOf(sessionId)
  }

  /**
   * The place also decides what stays once nobody looks: with a reader far up, the messages from
   * there on are kept instead of just the last ones.
   */
  notePlace(sessionId: string, place: ReadingPlace): void {
    this.#viewed.notePlace(sessionId, place)
  }

  readonly loadMore = (sessionId: string, side?: 'before' | 'after'): Promise<void> =>
    this.#history.loadMore(sessionId, side)

  readonly reveal = (sessionId: string, clientId: string): Promise<boolean> => this.#history.reveal(sessionId, clientId)

  readonly leaveExcerpt = (sessionId: string): void => this.#history.leaveExcerpt(sessionId)

  readonly complete = (sessionId: string, clientId: string): Promise<void> =>
    this.#history.complete(sessionId, clientId)

  /**
   * The record is marked as followed and loaded before the host is asked, so that a page which
   * opens the session meanwhile neither waits for a history nor asks for one. A failure goes to
   * the caller.
   */
  readonly create = async (request: CreateSessionRequest & { readonly id: string }): Promise<void> => {
    // There is no history to wait for.
    this.#records.apply(request.id, (record) => ({
      ...record,
      isFollowed: true,
      state: { ...record.state, agentKind: request.agentKind, historyLoaded: true },
    }))
    await this.#options.bridgeOf(request.id).maker.createSession(request)
  }

  /**
   * Shows the input before the host has answered and settles it afterwards. A caller gets an
   * outcome in each case, for a failed sending is turned into a refusal.
   */
  readonly send = async (sessionId: string, input: WrittenInput): Promise<SendOutcome> => {
    const { clientId } = input
    // Remembered to notice whether the records were replaced during the wait; an answer for the
    // earlier ones is then not applied.
    const { generation } = this.#records
    this.#records.apply(sessionId, (record) => addSend(record, input))
    const outcome = await this.#options.send(sessionId, input).catch((failure: unknown): SendOutcome => {
      this.#options.warn('a message could not be sent:', failure)
      return { accepted: false, code: 'SEND_FAILED', message: '' }
    })
    if (generation === this.#records.generation) {
      // When the input was not accepted, this takes it out of the conversation or the queue again.
      this.#records.apply(sessionId, (record) => settleSend(record, clientId, outcome.accepted))
    }
    return outcome
  }

  readonly stop = (sessionId: string): Promise<void> =>
    this.#changeQueue(sessionId, () => this.#options.bridgeOf(sessionId).maker.stopTurn(sessionId))

  readonly resumeQueue = (sessionId: string): Promise<void> =>
    this.#changeQueue(
      sessionId,
      async () => (await this.#options.bridgeOf(sessionId).maker.input.resume(sessionId)).projection,
    )

  /**
   * #changeQueue passes on nothing but the projection, so whether the input was dropped is carried
   * out through a variable. editQueued, sendQueuedNow and compact do the same.
   */
  readonly dropQueued = async (sessionId: string, clientId: string): Promise<boolean> => {
    let isDropped = false
    await this.#changeQueue(sessionId, async () => {
      const { dropped, projection } = await this.#options.bridgeOf(sessionId).maker.input.drop(sessionId, clientId)
      isDropped = dropped
      return projection
    })
    return isDropped
  }

  readonly editQueued = async (sessionId: string, clientId: string, content: QueuedContent): Promise<boolean> => {
    let isUpdated = false
    await this.#changeQueue(sessionId, async () => {
      const { updated, projection } = await this.#options
        .bridgeOf(sessionId)
        .maker.input.updateContent(sessionId, clientId, content)
      isUpdated = updated
      return projection
    })
    return isUpdated
  }

  /**
   * The new order shows when the answer is there, not before. Holding and locking an input work
   * the same way.
   */
  readonly moveQueued = (sessionId: string, clientId: string, position: number): Promise<void> =>
    this.#changeQueue(sessionId, () =>
      this.#options.bridgeOf(sessionId).maker.input.move(sessionId, clientId, position),
    )

  readonly holdQueued = (sessionId: string, clientId: string, isHeld: boolean): Promise<void> =>
    this.#changeQueue(sessionId, () =>
      this.#options.bridgeOf(sessionId).maker.input.setHeld(sessionId, clientId, isHeld),
    )

  readonly lockQueued = (sessionId: string, clientId: string, isLocked: boolean): Promise<void> =>
    this.#changeQueue(sessionId, () =>
      this.#options.bridgeOf(sessionId).maker.input.setEditLock(sessionId, clientId, isLocked),
    )

  /**
   * False when the host did not find the input any more, for example because its turn had come in
   * the meantime.
   */
  readonly sendQueuedNow = async (sessionId: string, clientId: string): Promise<boolean> => {
    let isFound = false
    await this.#changeQueue(sessionId, async () => {
      const { found, projection } = await this.#options.bridgeOf(sessionId).maker.input.steer(sessionId, clientId)
      isFound = found
      return projection
    })
    return isFound
  }

  /**
   * A history that did not load is a failure of reading, and the queue of the host knows nothing
   * of it. It is loaded again; any other error is left to the host to retry.
   */
  readonly retry = async (sessionId: string): Promise<void> => {
    if (this.getSnapshot(sessionId).error?.reason === HISTORY_NOT_LOADED) return this.#history.load(sessionId)
    await this.#changeQueue(
      sessionId,
      async () => (await this.#options.bridgeOf(sessionId).maker.input.retryLastError(sessionId)).projection,
    )
  }

  readonly clearError = async (sessionId: string): Promise<void> => {
    // The error disappears at once and not with the answer. Without one the same record is
    // returned, so nothing counts as changed.
    this.#records.apply(sessionId, (record) => (record.state.error ? withState(record, { error: null }) : record))
    await this.#changeQueue(sessionId, () => this.#options.bridgeOf(sessionId).maker.input.clearError(sessionId))
  }

  readonly compact = async (sessionId: string): Promise<boolean> => {
    let isCompacted = false
    await this.#changeQueue(sessionId, async () => {
      const { compacted, projection } = await this.#options.bridgeOf(sessionId).maker.compact(sessionId)
      isCompacted = compacted
      return projection
    })
    return isCompacted
  }

  /**
   * No projection comes back. That the task has ended is shown when its event arrives.
   */
  readonly stopTask = async (sessionId: string, taskId: string): Promise<void> => {
    await this.#options.bridgeOf(sessionId).maker.stopAgentTask(sessionId, taskId)
  }

  /**
   * A second answer to the same question, or one after it was dismissed, is not sent. The question
   * closes after the host has taken the decision, so it stays open when that fails.
   */
  readonly answer = async (sessionId: string, requestId: string, decision: InteractionDecision): Promise<void> => {
    const isOpen = this.getSnapshot(sessionId).interactions.some((request) => request.requestId === requestId)
    if (!isOpen) return
    await this.#options.bridgeOf(sessionId).maker.resolveInteraction(sessionId, requestId, decision)
    this.#records.apply(sessionId, (record) => closeQuestion(record, requestId))
  }

  readonly draftAnswer = (sessionId: string, requestId: string, patch: AnswerDraft): void => {
    // Applied at once, because the merged draft is needed right below to be kept.
    const { interactions, answerDrafts } = this.#records.apply(sessionId, (record) =>
      draftAnswer(record, requestId, patch),
    ).state
    const request = interactions.find((one) => one.requestId === requestId)
    // Kept beyond this page only for an open question; a draft for one that is gone would not be
    // asked for again.
    if (request) this.#options.keptAnswers.keep(request, answerDrafts[requestId] ?? {})
  }

  /**
   * Shows the new settings before the host has confirmed them and takes them back if it refuses.
   */
  readonly changeSettings = async (sessionId: string, patch: SessionSettingsPatch): Promise<void> => {
    const before = this.getSnapshot(sessionId).row
    const patched = (row: SessionRow): SessionRow => ({ ...row, ...patch })
    this.#records.apply(sessionId, (record) => changeRow(record, patched))
    try {
      await this.#options.bridgeOf(sessionId).maker.setSessionSettings(sessionId, patch)
    } catch (failure) {
      // What the user has changed again since then stays.
      const old = Object.entries(patch).map(([key, value]) => [key, value, before?.[key as keyof SessionRow]] as const)
      this.#records.apply(sessionId, (record) =>
        changeRow(record, (row) => {
          // Compares field by field with what this call has set. If the model went from a to b and
          // the call fails, it returns to a; if the user has chosen c since, b is no longer found
          // and c stays.
          const undone = old.filter(([key, value]) => row[key as keyof SessionRow] === value)
          return { ...row, ...Object.fromEntries(undone.map(([key, , earlier]) => [key, earlier])) }
        }),
      )
      // Passed on, so that the caller can tell the user why the setting has jumped back.
      throw failure
    }
  }

  /** One listener for a push, which gathers what comes. */
  #gather<P extends { readonly sessionId: string }>(
    apply: (record: SessionRecord, payload: P) => SessionRecord,
    recordIdOf = (payload: P) => payload.sessionId,
  ): (payload: P) => void {
    // The change gets the record as it is when the run comes, so several pushes of one frame build
    // on each other.
    return (payload) => {
      const recordId = recordIdOf(payload)
      // Of subagents there can be many, and they are read from the host when somebody looks.
      if (recordId !== payload.sessionId && !this.#subagents.has(recordId)) return
      this.#records.gather(recordId, (record) => apply(record, payload))
    }
  }

  /**
   * Asks the host and puts the projection it answers with into the record at once. When ask
   * rejects, the record stays as it was and the caller gets the failure.
   */
  async #changeQueue(sessionId: string, ask: () => Promise<InputQueueProjection>): Promise<void> {
    const { generation } = this.#records
    const projection = await ask()
    if (generation === this.#records.generation) {
      this.#records.apply(sessionId, (record) => applyProjection(record, projection))
    }
  }
}

/**
 * Without a row there is nothing to change, so the settings of a session whose row has not arrived
 * are left to the push that brings it.
 */
function changeRow(record: SessionRecord, change: (row: SessionRow) => SessionRow): SessionRecord {
  const { row } = record.state
  return row ? withState(record, { row: change(row) }) : record
}
