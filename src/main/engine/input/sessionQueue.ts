/*
 * Takes in the inputs of a session and gives them to the agent one turn at a time. An input waits
 * in the pending queue until #drain finds no closed gate and makes it the active turn; #dispatch
 * then hands it over, and the turn ends through onTurnEnded or, when no end is reported, through
 * the retry timer. Steering, resumption and the tracking of ends work on the same state object.
 * Methods that change it call #changed to store and publish the state, and then #drain to see what
 * may go next.
 */
import type { InputQueueProjection, QueuedAgentInput, QueuedContent } from '@marnu/maker-shared/inputQueue'
import type { Clock } from '../../foundation/clock'
import type { Logger } from '../../foundation/types'
import type { TurnOutcome } from '../contracts'
import { EDIT_LOCK_MS, SESSION_RUNNING_RETRY_DELAY_MS } from '../limits'
import { isAgentCommand } from './agentMessage'
import { type DispatchDeps, type DispatchResult, dispatchActiveTurn, openSession } from './dispatch'
import { isWaitable, toDispatchFailure } from './dispatchFailure'
import { findClosedGate } from './gates'
import { InputEnds } from './inputEnds'
import { Steering } from './inputSteering'
import { bringForwardFree, findEditable, moveWaiting, setHeld, updateQueuedContent } from './queueEdits'
import { QueueSnapshots } from './queueSnapshots'
import { Resumption, type ResumptionDeps } from './resumption'
import {
  type ActiveInputTurn,
  type AgentInputState,
  computeQueueSnapshot,
  createInitialInputState,
  hasKnownClientId,
  hasWaiting,
  isActiveTurnBeforeVendorDispatch,
  isBeingEdited,
  isUserInput,
  nextEntry,
  projectState,
  type QueueEntry,
} from './state'
import {
  dismissError,
  forgetInputs,
  goOn,
  installStoredQueue,
  keepStopped,
  rememberClientId,
  removeWaiting,
  repeatAfresh,
  settleTurn,
  type TurnResult,
} from './transitions'

/**
 * Keys that both sets of dependencies have are taken from DispatchDeps, so that their narrower
 * versions in ResumptionDeps don't clash with them.
 */
export interface SessionQueueDeps extends DispatchDeps, Omit<ResumptionDeps, keyof DispatchDeps> {
  readonly clock: Clock
  readonly log: Logger
  readonly onChange: (projection: InputQueueProjection) => void
}

/** The inputs of one session: which go to the agent, when, and what becomes of those that fail. */
export class SessionQueue {
  /**
   * Shared by reference with the helpers made in the constructor. Change it in place: a new object
   * would leave them with the old one.
   */
  readonly #state: AgentInputState
  readonly #deps: SessionQueueDeps
  readonly #snapshots: QueueSnapshots
  /** False once its data owner is no longer the active one. */
  readonly isCurrent: () => boolean
  readonly #steering: Steering
  readonly #resumption: Resumption
  readonly ends: InputEnds
  /**
   * Set only while a restore runs, so that callers in the meantime wait for the same one.
   */
  #restoring: Promise<void> | undefined
  /**
   * Set while the retry timer is pending, which also keeps a second one from being started.
   */
  #cancelRetry: (() => void) | undefined
  /**
   * Counts the calls of stop. Work that awaits something compares the number before and after to
   * notice a stop in between, and no flag has to be reset.
   */
  #stops = 0
  /** Who waits for the agent to summarize its context. */
  readonly #wantsCompaction: ((compacted: boolean) => void)[] = []
  /** What the summary is to keep above all, in the words of the user. */
  #compactionWish: string | undefined
  #isDisposed = false

  constructor(sessionId: string, deps: SessionQueueDeps) {
    this.#state = createInitialInputState(sessionId)
    this.#deps = deps
    const stored = deps.records.openQueue(sessionId)
    this.isCurrent = stored.isCurrent
    this.#snapshots = new QueueSnapshots(sessionId, stored, deps.log)
    // The functions read the values when called, not when the queue is built. isCurrent here also
    // turns false after dispose, unlike the public one of this class.
    const queue = {
      state: this.#state,
      isCurrent: () => !this.#isOver,
      stored: () => this.#snapshots.stored(),
      ensureRestored: () => this.ensureQueueRestored(),
      changed: () => this.#changed(),
      drain: () => this.#drain(),
    }
    this.#resumption = new Resumption(deps, queue)
    this.#steering = new Steering(deps, queue, this.#resumption)
    this.ends = new InputEnds(deps, queue)
  }

  // What the user and other subsystems ask for

  enqueue(item: QueuedAgentInput, { isPaused = false } = {}): void {
    const state = this.#state
    // What waits there already goes on, or is paused.
    if (isPaused && !state.activeTurn && !nextEntry(state)) state.queuePaused = true
    // Only the user's own words lift a pause and replace a continuation that waits. Supersede
    // leaves one that waits for a usage limit, unless the user has chosen another model since.
    if (isUserInput(item)) {
      goOn(state)
      this.#resumption.supersede()
    }
    // A sender that never got its answer may send again.
    if (!hasKnownClientId(state, item.clientId)) state.pendingQueue.push({ item })
    keepStopped(state)
    rememberClientId(state, item.clientId)
    this.#changed()
    this.#drain()
    // The call returns without waiting for the stored queue. The restore drains again when it is
    // through.
    this.#restoreInBackground()
  }

  drop(clientId: string): boolean {
    const state = this.#state
    // An input that is being steered into the running turn can no longer be dropped.
    if (state.steering.has(clientId)) return false
    const entry = removeWaiting(state, clientId)
    if (!entry) return false
    // If the entry was a continuation, the error it kept back is written down now, because the
    // turn will not go on.
    this.#resumption.noteDropped(entry)
    this.#rewindUnread(entry)
    this.#tell('onDiscardedQueuedMessage', entry.item)
    this.#changed()
    this.#drain()
    return true
  }

  /** The sender keeps an input that could not be stored, and may send it again. */
  takeBack(clientId: string): boolean {
    const state = this.#state
    const { activeTurn } = state
    // Only before the input is stored can its turn be taken back. Clearing the active turn also
    // makes isCurrent false for the dispatch that is under way.
    if (activeTurn?.entry.item.clientId === clientId && activeTurn.dispatchLifecycle === 'persisting') {
      state.activeTurn = null
    } else if (!removeWaiting(state, clientId)) return false
    // If the id stayed known, enqueue would treat the second attempt as a duplicate and not queue
    // it.
    state.recentEnqueuedClientIds.delete(clientId)
    this.#changed()
    this.#drain()
    return true
  }

  updateContent(clientId: string, content: QueuedContent): boolean {
    // This is the entry as it was before the change; its flags tell whether a row with the old
    // words exists.
    const before = updateQueuedContent(this.#state, clientId, content)
    if (!before) return false
    // Its row says what it said: it is written anew.
    this.#rewindUnread(before)
    this.#changed()
    this.#drain()
    return true
  }

  move(clientId: string, position: number): void {
    if (moveWaiting(this.#state, clientId, position)) this.#changed()
    this.#drain()
  }

  setHeld(clientId: string, isHeld: boolean): void {
    if (!setHeld(this.#state, clientId, isHeld)) return
    this.#changed()
    this.#drain()
  }

  setEditLock(clientId: string, isLocked: boolean): void {
    const { editLocks } = this.#state
    const now = this.#deps.clock.now()
    // Has to be read before the lock changes. A repeated lock only moves its end: one set at 0 and
    // renewed at 1000 ends at 1000 + EDIT_LOCK_MS, and nobody is told of the renewal.
    const wasLocked = isBeingEdited(this.#state, clientId, now)
    if (!isLocked) editLocks.delete(clientId)
    else if (findEditable(this.#state, clientId)) editLocks.set(clientId, now + EDIT_LOCK_MS)
    // Who goes on editing says so again and again.
    if (isLocked && wasLocked) return
    this.#changed()
    this.#drain()
  }

  steer(clientId: string): boolean {
    return this.#steering.steer(clientId)
  }

  joinTurn(clientId: string): boolean {
    return this.#steering.joinTurn(clientId)
  }

  resume(): InputQueueProjection {
    goOn(this.#state)
    // Moves the time of a waiting continuation to now, so that the drain that follows need not
    // wait for it.
    this.#resumption.endWait()
    return this.#changedAndDrained()
  }

  retryLastError(): InputQueueProjection {
    // A turn that outgrew its context can't simply be repeated. It goes on in a new conversation
    // if the recovery says so; otherwise the failed turn is repeated.
    if (!this.#resumption.goOnAfresh()) goOn(this.#state, { repeatFailedTurn: true })
    return this.#changedAndDrained()
  }

  clearError(): InputQueueProjection {
    dismissError(this.#state)
    return this.#changedAndDrained()
  }

  /** Once no turn runs. True when the agent has summarized its context; what is sent meanwhile waits. */
  async compact(instructions?: string): Promise<boolean> {
    await this.ensureQueueRestored()
    // A call without instructions keeps the wish of an earlier one, and a later wish replaces it.
    this.#compactionWish = instructions || this.#compactionWish
    return new Promise((resolve) => {
      // Callers that wait at the same time share one summary and get the same answer. The entry
      // must be in the list before the drain, which looks there.
      this.#wantsCompaction.push(resolve)
      this.#drain()
    })
  }

  async #compactNow(): Promise<void> {
    const state = this.#state
    const stopsBefore = this.#stops
    let compacted = false
    // Set before the first await, so a drain in the meantime does not start a second summary.
    state.isCompacting = true
    try {
      const session = await openSession(this.#deps, state.sessionId)
      // Opening the session takes time. If the count was 2 before and a stop has made it 3, the
      // summary is not asked for and the answer is false.
      compacted = this.#stops === stopsBefore && (await session.compactSession(this.#compactionWish))
    } catch (error) {
      // After a stop the failure is not shown as an error, since the user ended the work himself.
      if (this.#stops === stopsBefore) {
        const { code, message } = toDispatchFailure(error, 'SEND_FAILED')
        state.error = message
        state.errorReason = code
      }
    }
    state.isCompacting = false
    // Empties the list of those who wait before the drain below; otherwise that drain would find
    // them and summarize again.
    this.#settleCompaction(compacted)
    this.#changed()
    this.#drain()
  }

  async changeHistory(change: () => Promise<readonly string[]>): Promise<boolean> {
    await this.ensureQueueRestored()
    const state = this.#state
    const { activeTurn, isCompacting, isHistoryChanging, queueAbortPending, pendingQueue } = state
    // Between this check and the flag below there is no await, so no turn can start in the gap.
    const isBusy = activeTurn || isCompacting || isHistoryChanging || queueAbortPending || this.#isSessionRunning()
    if (isBusy || pendingQueue.length) return false
    state.isHistoryChanging = true
    try {
      forgetInputs(state, await change())
    } finally {
      // Also runs when the change throws: the caller gets the error, and the queue is free again.
      state.isHistoryChanging = false
      this.#changed()
      this.#drain()
    }
    return true
  }

  forgetUndelivered(): void {
    this.#state.undelivered = []
    this.#changed()
  }

  #settleCompaction(compacted: boolean): void {
    this.#compactionWish = undefined
    // The list is emptied before the first caller is told, so each of them is settled once.
    for (const settle of this.#wantsCompaction.splice(0)) settle(compacted)
  }

  async stop(): Promise<void> {
    const state = this.#state
    const { sessionId, activeTurn } = state
    this.#stops += 1
    // Comes before the pause is worked out: a continuation removed here no longer counts as
    // waiting.
    this.#resumption.supersede({ alsoUsageLimit: true })
    // A summary that is under way answers its callers itself when it ends. Here only those are
    // told whose summary has not begun.
    if (!state.isCompacting) this.#settleCompaction(false)
    state.queuePaused = hasWaiting(state)
    state.queuePausedByRestore = false
    // The agent has not been asked yet, so there is nothing to abort, and the turn ends right
    // here.
    if (activeTurn && isActiveTurnBeforeVendorDispatch(activeTurn)) {
      this.#cancelPreSendActiveTurn(activeTurn)
      return this.#changed()
    }
    const session = this.#deps.host.getSession(sessionId)
    if (!activeTurn && !session?.isTurnRunning()) return this.#changed()
    // Set before the abort, because the end of the turn may come in while that is awaited.
    // Resumption reads the flag and neither repeats nor continues a turn that was stopped.
    state.queueAbortPending = true
    this.#changed()
    try {
      await session?.abort()
    } catch (error) {
      // The session closes itself when its agent does not come to rest, and so ends the turn.
      this.#deps.log.warn('stopping the turn failed', { sessionId, error })
    }
    // With a turn still active, the flag stays until that turn's end is handled. Without one
    // nobody else would clear it.
    if (!state.activeTurn) state.queueAbortPending = false
    this.#changed()
    this.#drain()
    // The end of the turn may never be reported; the timer then looks for a turn left over.
    this.#retryLater()
  }

  project(): InputQueueProjection {
    const { host, clock } = this.#deps
    const session = host.getSession(this.#state.sessionId)
    const canSteer = session?.canSteer() ?? false
    // Rights are added only for a turn that really runs; otherwise this is falsy and the spread
    // adds nothing.
    const running = this.#state.activeTurn && session?.isTurnRunning() && { rights: session.turnRights }
    return projectState(this.#state, { canSteer, ...running, now: clock.now() })
  }

  shouldQueueNewTurn(): boolean {
    const { restore, pendingQueue, queuePaused, recovery, activeTurn } = this.#state
    return (
      restore !== 'restored' ||
      pendingQueue.length > 0 ||
      queuePaused ||
      recovery !== null ||
      activeTurn !== null ||
      this.#isSessionRunning()
    )
  }

  getActiveInputClientIds(): readonly string[] {
    const turn = this.#state.activeTurn
    if (!turn) return []
    const { clientId, retrySourceClientId, supersedesUserClientId } = turn.entry.item
    const told = [...turn.earlier, ...turn.steered].map(({ item }) => item.clientId)
    const ids = [...told, clientId, retrySourceClientId, supersedesUserClientId]
    // Ids that are not set are left out, and one named twice counts once: a, b, undefined, b gives
    // a, b.
    return [...new Set(ids.filter((id) => id !== undefined))]
  }

  whenStored(): Promise<void> {
    return this.#snapshots.stored()
  }

  async dispose(): Promise<void> {
    // Comes first: from here on #drain, #changed and #retryLater return at once, whoever still
    // calls them.
    this.#isDisposed = true
    // Those who wait for a summary get false instead of waiting forever.
    this.#settleCompaction(false)
    this.#cancelRetry?.()
    this.#resumption.dispose()
    this.ends.dispose()
    // An input on its way goes no further; the stored queue has it.
    this.#state.activeTurn = null
    await this.#snapshots.stored().catch(() => {})
  }

  // The stored queue

  /** Shares a restore that runs; after a failed one the next call tries again. */
  ensureQueueRestored(): Promise<void> {
    if (this.#state.restore === 'restored') return Promise.resolve()
    // The promise is cleared on success and on failure. After a failure the state is not
    // 'restored', so the next call starts anew.
    this.#restoring ??= this.#restoreQueueSnapshot().finally(() => {
      this.#restoring = undefined
    })
    return this.#restoring
  }

  #restoreInBackground(): void {
    // The failure is logged where it happens; the queue stays closed until somebody asks again.
    this.ensureQueueRestored().catch(() => {})
  }

  async #restoreQueueSnapshot(): Promise<void> {
    const state = this.#state
    state.restore = 'running'
    try {
      installStoredQueue(state, await this.#snapshots.load())
    } catch (error) {
      state.restore = 'failed'
      this.#deps.log.error('the stored input queue could not be read', { sessionId: state.sessionId, error })
      throw error
    }
    // Must be set before #changed, which stores nothing until then. So a queue that is not yet
    // merged with the stored one can't overwrite it.
    state.restore = 'restored'
    this.#changed()
    this.#drain()
  }

  // Dispatch

  #drain(): void {
    if (this.#isOver) return
    const state = this.#state
    // A wanted summary goes before the waiting inputs: even when it can't start yet, none of them
    // is sent.
    if (this.#wantsCompaction.length && !state.isCompacting) {
      const isBusy = state.activeTurn || state.queueAbortPending || state.isHistoryChanging || this.#isSessionRunning()
      if (isBusy || this.#isElsewhere()) this.#retryLater()
      else void this.#compactNow()
      return
    }
    bringForwardFree(state, (entry) => this.#wouldEndWork(entry))
    const isBusy = () => this.#isSessionRunning() || this.#wouldEndWork(nextEntry(state))
    // A closed gate says how to look again: 'soon' sets the retry timer, and 'in-time' waits for
    // the time of the continuation. With neither, the next call of #drain has to come from whoever
    // opens the gate.
    const closed = findClosedGate(state, isBusy, () => this.#isElsewhere(), this.#deps.clock.now())
    if (closed?.looksAgain === 'soon') this.#retryLater()
    if (closed?.looksAgain === 'in-time') this.#resumption.lookAgainLater()
    const entry = closed ? undefined : nextEntry(state)
    if (!entry) return
    state.pendingQueue = state.pendingQueue.filter((other) => other !== entry)
    const turn: ActiveInputTurn = {
      entry,
      sinceMs: this.#deps.clock.now(),
      rights: entry.item.authority,
      dispatchLifecycle: 'persisting',
      earlier: [],
      steered: [],
      sessionInstanceId: null,
      vendorTurnGeneration: null,
      isAnswered: false,
    }
    // Set before anybody is told, so that a drain started from there finds the queue busy.
    state.activeTurn = turn
    this.#changed()
    void this.#dispatch(turn)
  }

  async #dispatch(turn: ActiveInputTurn): Promise<void> {
    const state = this.#state
    try {
      const result = await dispatchActiveTurn({
        ...this.#deps,
        state,
        turn,
        changed: () => this.#changed(),
        stored: () => this.#snapshots.stored(),
        // Turns false as soon as stop, takeBack or dispose has ended this turn, even if another
        // has begun since.
        isCurrent: () => state.activeTurn === turn && this.isCurrent(),
        isOver: () => this.#isOver,
      })
      // Nothing to do for a taken one: its turn may even be over by now.
      if (result === 'held-back') this.#onHeldBack(turn)
      else if (result !== 'taken') this.#onWithdrawn(turn, result)
    } catch (error) {
      // An error of a turn that is no longer the active one is dropped, as whoever ended that turn
      // has already dealt with its input.
      if (state.activeTurn === turn) this.#onDispatchFailed(turn, error)
    }
    this.#steering.joinBegunTurn()
  }

  /** What the user wrote at the app waits there for him. Whoever wrote it elsewhere has it there, and hears why. */
  #onHeldBack({ entry }: ActiveInputTurn): void {
    const state = this.#state
    const { clientId, authority, heldBackBy } = entry.item
    state.activeTurn = null
    // Goes back to the head of the queue. Screening has marked it as held, so it does not block
    // the inputs behind it.
    if (authority.speaker === 'user') state.pendingQueue.unshift(entry)
    else this.#tell('onDiscardedQueuedMessage', entry.item)
    this.ends.noteHeldBack(clientId, heldBackBy)
    this.#changed()
    this.#drain()
  }

  #onWithdrawn(turn: ActiveInputTurn, result: DispatchResult): void {
    const state = this.#state
    const { item } = turn.entry
    if (result === 'carried-out') this.ends.noteCarriedOut(item.clientId)
    if (result === 'ended') this.ends.lookUp(item.clientId)
    // A stop may have put a copy of the entry there in the meantime. The copy is a new object with
    // the same item, so the items are compared.
    state.undelivered = state.undelivered.filter((entry) => entry.item !== item)
    if (state.activeTurn === turn) state.activeTurn = null
    this.#tell('onDiscardedQueuedMessage', item)
    this.#changed()
    this.#drain()
  }

  #onDispatchFailed(turn: ActiveInputTurn, error: unknown): void {
    const state = this.#state
    const { sessionId } = state
    const failure = toDispatchFailure(error, 'SEND_FAILED')
    // The mark stays with the entry: its row is then not taken back, and it is not screened a
    // second time.
    const entry = failure.mayHaveArrived ? { ...turn.entry, mayHaveArrived: true } : turn.entry
    // Read before the flag is cleared two lines down, as the choice below depends on it.
    const wasStopped = state.queueAbortPending
    state.activeTurn = null
    state.queueAbortPending = false
    if (wasStopped) {
      // A stopped input is no failure: no error is shown, and the next message brings it along.
      state.undelivered.push({ ...entry, isStopped: true })
    } else if (isWaitable(failure)) {
      state.pendingQueue.unshift(entry)
    } else {
      this.#deps.log.warn('an input did not reach the agent', { sessionId, code: failure.code, error: failure })
      state.error = failure.message
      state.errorReason = failure.code
      // An input that has its row is kept in the recovery for a repeat. One without goes back to
      // the head of the queue, and the recovery only names it.
      if (entry.isPersisted) state.recovery = { kind: 'active-turn', entry, wasTaken: false }
      else {
        state.pendingQueue.unshift(entry)
        state.recovery = { kind: 'queue-head', clientId: entry.item.clientId }
      }
    }
    if (entry.isPersisted) this.#tell('onUndispatchedUserTurn', entry.item, wasStopped ? 'cancelled' : failure.code)
    this.#changed()
    // The session may call itself free before the obstacle is gone.
    if (isWaitable(failure)) this.#retryLater()
    else this.#drain()
  }

  /**
   * The agent was not asked yet: the input's turn is over, and the next input brings it along. One that no history has
   * would be out of sight until then: it waits where the user finds it.
   */
  #cancelPreSendActiveTurn(turn: ActiveInputTurn): void {
    const state = this.#state
    const { entry, isHeldUp } = turn
    state.activeTurn = null
    if (isHeldUp && !entry.isPersisted && entry.item.authority.speaker === 'user') {
      // Held, because otherwise the next drain would send what the user has just stopped.
      state.pendingQueue.unshift({ ...entry, item: { ...entry.item, isHeld: true } })
    } else state.undelivered.push({ ...entry, isStopped: true })
    if (entry.isPersisted) this.#tell('onUndispatchedUserTurn', entry.item, 'cancelled')
    this.#steering.joinBegunTurn()
  }

  // The end of turns

  onTurnEnded(outcome: TurnOutcome): void {
    const turn = this.#findTurnOf(outcome)
    // The end of a turn that is not the queue's own still frees the session, so the other branch
    // drains.
    if (turn) this.#settleActiveTurn(turn, outcome)
    else this.#drain()
  }

  noteModelChosen(): void {
    this.#resumption.noteModelChosen()
  }

  offerContinuation(): Promise<void> {
    return this.#resumption.offerAfterExit()
  }

  isUnanswered(outcome: TurnOutcome): boolean {
    const turn = this.#findTurnOf(outcome)
    return turn !== undefined && !turn.isAnswered && !isAgentCommand(turn.entry.item)
  }

  /**
   * Foretells what #settleActiveTurn will decide, by the same two questions. It has to be asked
   * while the turn is still active; afterwards the turn is not found and the answer is false.
   */
  willResume(outcome: TurnOutcome): boolean {
    const turn = this.#findTurnOf(outcome)
    if (!turn) return false
    return this.#resumption.repeatsAfresh(turn, outcome) || this.#resumption.plan(turn, outcome) !== undefined
  }

  #findTurnOf({ sessionInstanceId, turnGeneration }: TurnOutcome): ActiveInputTurn | undefined {
    const turn = this.#state.activeTurn
    // The end must come from the same session instance and be no older than the turn. For a turn
    // of generation 4, an end of generation 3 belongs to an earlier turn and is ignored, while 4
    // or 5 ends it.
    const isOwn =
      turn?.sessionInstanceId === sessionInstanceId &&
      turn.vendorTurnGeneration !== null &&
      turn.vendorTurnGeneration <= turnGeneration
    return turn && isOwn ? turn : undefined
  }

  onSessionClosed(): void {
    // The end of its turn may still be on its way here.
    this.#retryLater()
  }

  #settleActiveTurn(turn: ActiveInputTurn, outcome: TurnResult): void {
    // Both questions are asked before settleTurn, since they depend on the state that it is given
    // to change. A repeat in a new conversation rules out a continuation.
    const isRepeated = this.#resumption.repeatsAfresh(turn, outcome)
    const resumption = isRepeated ? undefined : this.#resumption.plan(turn, outcome)
    settleTurn(this.#state, turn, isRepeated ? { ...outcome, mustRepeatInput: true } : outcome)
    if (isRepeated) repeatAfresh(this.#state, turn.entry)
    else if (resumption) this.#resumption.begin(turn.entry.item, resumption, turn.rights)
    // Whatever was in the way is over, evidently.
    else if (outcome.kind === 'done') this.#resumption.endWait()
    this.ends.noteTurnEnd(turn, outcome, resumption !== undefined)
    this.#changed()
    this.#drain()
  }

  /** One timer for everything that may end without telling the queue. */
  #retryLater(): void {
    if (this.#isOver) return
    // A timer that is already running is kept, so frequent calls don't push the look further away.
    this.#cancelRetry ??= this.#deps.clock.setTimer(() => {
      // Cleared first, so that the drain below can set the next timer.
      this.#cancelRetry = undefined
      this.#reclaimLeftoverActiveTurn()
      this.#drain()
    }, SESSION_RUNNING_RETRY_DELAY_MS)
  }

  /** Ends an active turn whose session is gone or idle: its end never came here. */
  #reclaimLeftoverActiveTurn(): void {
    const { sessionId, activeTurn } = this.#state
    // Before 'dispatched' the session may be idle simply because the input has not reached it.
    if (activeTurn?.dispatchLifecycle !== 'dispatched' || this.#isSessionRunning()) return
    this.#deps.log.warn('a turn ended without telling the input queue', { sessionId })
    // The same instance, now idle, counts as a turn that is done. If it is gone, or another has
    // taken its place, the turn is lost and ends with an error.
    const isAlive = this.#deps.host.getSession(sessionId)?.instanceId === activeTurn.sessionInstanceId
    const message = 'The agent ended before it finished.'
    // An answered turn has done some of its work, so its input is not marked for a repeat.
    const mustRepeatInput = !activeTurn.isAnswered
    const lost = { kind: 'error', message, reason: 'agent_process_ended', mustRepeatInput } as const
    this.#settleActiveTurn(activeTurn, isAlive ? { kind: 'done' } : lost)
  }

  // Small steps

  get #isOver(): boolean {
    return this.#isDisposed || !this.isCurrent()
  }

  #isElsewhere(): boolean {
    return this.#deps.hooks.isElsewhere.call(this.#state.sessionId)
  }

  #isSessionRunning(): boolean {
    return this.#deps.host.getSession(this.#state.sessionId)?.isTurnRunning() ?? false
  }

  /** What others say waits until nothing is lost by it. */
  #wouldEndWork(entry: QueueEntry | undefined): boolean {
    const session = this.#deps.host.getSession(this.#state.sessionId)
    // The user's own input is let through even if it ends work. Without a session there is no work
    // to end, and the answer is false.
    return entry !== undefined && !isUserInput(entry.item) && session?.wouldEndWork(entry.item.authority) === true
  }

  /** Hooks after the fact can't hold the queue up. */
  #tell(hook: 'onUndispatchedUserTurn' | 'onDiscardedQueuedMessage', item: QueuedAgentInput, reason = ''): void {
    try {
      this.#deps.hooks[hook].call(this.#state.sessionId, item, reason)
    } catch (error) {
      this.#deps.log.error('an input hook threw', { hook, error })
    }
  }

  /** The row of a turn that ran, or may have run, is part of the history. */
  #rewindUnread({ item: { clientId }, mayHaveArrived, isPersisted, isRestored }: QueueEntry): void {
    // Without a row there is nothing to take back. A restored entry counts as having one, even if
    // it is not marked as stored.
    if (mayHaveArrived || !(isPersisted || isRestored)) return
    const { sessionId } = this.#state
    // Not waited for: the input is gone from the queue either way, and a failure is only logged.
    this.#deps.records.rewindUserInput(sessionId, clientId).catch((error) => {
      this.#deps.log.warn('the row of a dropped input could not be taken back', { sessionId, clientId, error })
    })
  }

  #changedAndDrained(): InputQueueProjection {
    this.#changed()
    this.#drain()
    this.#restoreInBackground()
    // Taken last, so the caller already sees the turn that the drain may have started.
    return this.project()
  }

  #changed(): void {
    if (this.#isOver) return
    // Before the restore is through, the state lacks the stored inputs, and a snapshot of it would
    // lose them.
    if (this.#state.restore === 'restored') this.#snapshots.offer(computeQueueSnapshot(this.#state))
    this.ends.look()
    this.#deps.onChange(this.project())
  }
}
