import type { TurnRights } from '@marnu/maker-shared/authority'
import type { AutoResume } from '@marnu/maker-shared/inputQueue'
import type { Clock } from '../../foundation/clock'
import type { InputRecords, SessionHost } from '../contracts'
import { RESUME_CHECK_MS } from '../limits'
import type { QueuePartHost } from './queuePart'
import {
  afterAppExit,
  afterOverflow,
  canRepeatAfresh,
  createContinuation,
  type Interrupted,
  planResumption,
} from './resumptionPlan'
import { type ActiveInputTurn, nextEntry, type QueueEntry } from './state'
import { letTurnGoOn, removeWaiting, showHeldError, type TurnResult } from './transitions'

export interface ResumptionDeps {
  readonly host: Pick<SessionHost, 'getSession'>
  readonly records: Pick<InputRecords, 'persistHeldError' | 'readCreateOptions' | 'readLastRights'>
  readonly clock: Clock
  /** Turns that something interrupted may go on by themselves. */
  readonly isResumptionOn: () => boolean
}

/** Lets interrupted turns of a session go on by themselves: by an input at the head of the queue that waits for its time. */
export class Resumption {
  readonly #deps: ResumptionDeps
  readonly #queue: QueuePartHost
  #cancelCheck: (() => void) | undefined
  /** The continuation whose usage limit is that of an earlier choice. */
  #waitsForOldModel: string | undefined

  constructor(deps: ResumptionDeps, queue: QueuePartHost) {
    this.#deps = deps
    this.#queue = queue
  }

  /** Whether and when the turn goes on that ends like this. */
  plan(turn: ActiveInputTurn, outcome: TurnResult): AutoResume | undefined {
    const { clock, isResumptionOn } = this.#deps
    if (this.#queue.state.queueAbortPending || !isResumptionOn()) return undefined
    return planResumption(turn, outcome, clock.now())
  }

  /** Whether the turn's input goes out once more, to a new conversation. What works in the background would end for that. */
  repeatsAfresh(turn: ActiveInputTurn, outcome: TurnResult): boolean {
    const { sessionId, queueAbortPending } = this.#queue.state
    if (queueAbortPending || !canRepeatAfresh(turn, outcome)) return false
    return !this.#deps.host.getSession(sessionId)?.hasBackgroundTask()
  }

  /** True when the failed turn goes on in a new conversation, instead of from its start. */
  goOnAfresh(): boolean {
    const { recovery } = this.#queue.state
    if (recovery?.kind !== 'active-turn' || !recovery.goesOnAfresh) return false
    const { entry, goesOnAfresh } = recovery
    this.begin(entry.item, afterOverflow(this.#deps.clock.now()), goesOnAfresh)
    return true
  }

  /** `rights`: those of the turn that goes on. */
  begin(interrupted: Interrupted, plan: AutoResume, rights: TurnRights): void {
    letTurnGoOn(this.#queue.state, createContinuation(interrupted, plan, rights, this.#deps.clock.now()))
  }

  /** The end of the app has cut the last turn off: it goes on when the user says so. */
  async offerAfterExit(): Promise<void> {
    const { state, ensureRestored, changed } = this.#queue
    const { host, records, clock } = this.#deps
    await ensureRestored()
    const { sessionId } = state
    const [options, rights] = await Promise.all([
      records.readCreateOptions(sessionId),
      records.readLastRights(sessionId),
    ])
    const isBusy = state.activeTurn !== null || host.getSession(sessionId)?.isTurnRunning()
    // A message that did not arrive is tried again instead.
    if (!options || isBusy || state.recovery || this.#find()) return
    this.begin({ createOpts: options }, afterAppExit(clock.now()), rights)
    state.queuePaused = true
    state.queuePausedByRestore = true
    changed()
  }

  noteModelChosen(): void {
    this.#waitsForOldModel = this.#find()?.item.clientId
  }

  /** The user goes on himself. What he sends during a usage limit waits for its end, too, unless he has left that model. */
  supersede({ alsoUsageLimit = false } = {}): void {
    const entry = this.#find()
    if (!entry) return
    const { clientId, autoResumeInfo } = entry.item
    const waits = autoResumeInfo?.kind === 'usage-limit' && clientId !== this.#waitsForOldModel
    if (waits && !alsoUsageLimit) return
    removeWaiting(this.#queue.state, clientId)
    this.#tellError(entry)
  }

  /** The user has dropped an input. If it was to continue a turn, that turn's error is shown. */
  noteDropped(entry: QueueEntry): void {
    if (this.#tellError(entry)) showHeldError(this.#queue.state, entry)
  }

  /** The turn need not wait any longer. */
  endWait(): void {
    const { state } = this.#queue
    const entry = this.#find()
    if (!entry?.item.autoResumeInfo) return
    const autoResumeInfo = { ...entry.item.autoResumeInfo, resumeAtMs: this.#deps.clock.now() }
    const ready = { ...entry, item: { ...entry.item, autoResumeInfo } }
    state.pendingQueue = state.pendingQueue.map((other) => (other === entry ? ready : other))
  }

  lookAgainLater(): void {
    const { clock } = this.#deps
    const resumeAtMs = nextEntry(this.#queue.state)?.item.autoResumeInfo?.resumeAtMs ?? 0
    this.dispose()
    this.#cancelCheck = clock.setTimer(
      () => this.#queue.drain(),
      Math.min(Math.max(resumeAtMs - clock.now(), 0), RESUME_CHECK_MS),
    )
  }

  dispose(): void {
    this.#cancelCheck?.()
  }

  #find(): QueueEntry | undefined {
    return this.#queue.state.pendingQueue.find(({ item }) => item.autoResumeInfo)
  }

  /** Writes down what was held back while the turn was to go on. */
  #tellError({ item: { autoResumeInfo } }: QueueEntry): boolean {
    if (!autoResumeInfo || autoResumeInfo.isErrorTold) return false
    this.#deps.records.persistHeldError(this.#queue.state.sessionId, autoResumeInfo.error)
    return true
  }
}
