import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import { RUN_REASONS } from '@marnu/maker-shared/scheduleRunReasons'
import { nextFireAt, type ScheduleInput, type ScheduleRecord, validateSchedule } from '@marnu/maker-shared/schedules'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { RunEnd, ScheduleStore } from './scheduleStore'

/** The computer may have slept, or its clock been set: a timer alone would be late. */
const MAX_WAIT_MS = 30_000
const MAX_CONCURRENT_RUNS = 4
/** So long a pause or a deletion waits for the runs that it ends. */
const ABORT_WAIT_MS = 5000
const TIMING = ['trigger', 'timezone', 'recurring'] as const

export interface RunContext {
  readonly runId: string
  readonly firedAt: number
  /** Aborted when the schedule is paused or deleted, and when the app ends. */
  readonly signal: AbortSignal
  onSessionBound(sessionId: string): Promise<void>
  /** A run that only waits, for the end of other work or for the user, keeps no other one from beginning. */
  setWaiting(isWaiting: boolean): void
}

/** The run is cut off with the app, and its agent may go on after the next start. */
export class AppEndsError extends Error {
  constructor() {
    super('Marnu ends')
  }
}

export interface SchedulerOptions {
  readonly store: ScheduleStore
  readonly run: (schedule: ScheduleRecord, context: RunContext) => Promise<RunEnd>
  readonly onChanged: (scheduleId: string) => void
  /** The user lets a schedule of a project run as it is now. */
  readonly onAccepted?: (schedule: ScheduleRecord) => Promise<void>
  readonly onEnded?: (schedule: ScheduleRecord, end: RunEnd, sessionId: string | null) => Promise<void>
  readonly log: Logger
  readonly now?: () => number
}

interface Attempt {
  readonly runId: string
  readonly abort: AbortController
  readonly whenOver: Promise<void>
  isWaiting: boolean
}

export class ScheduleNotFoundError extends Error {
  constructor(id: string) {
    super(`Schedule not found: ${id}`)
  }
}

export class ScheduleChangedError extends Error {
  constructor() {
    super('The schedule has changed meanwhile. Look at it again.')
  }
}

/** Starts what is due, once each. A schedule never runs beside itself; what it misses meanwhile is not made up for. */
export class Scheduler {
  readonly #options: SchedulerOptions
  readonly #attempts = new Map<string, Attempt>()
  #timer: NodeJS.Timeout | undefined
  #isStopped = true
  #lastCheck: Promise<void> = Promise.resolve()
  /** Those that can't be planned, by what they say: each is told of once. */
  readonly #unplannable = new Map<string, number>()

  constructor(options: SchedulerOptions) {
    this.#options = options
  }

  get #now(): number {
    return (this.#options.now ?? Date.now)()
  }

  /** Also while a run waits for the user: whoever ends the app cuts it off. */
  isRunning(): boolean {
    return this.#attempts.size > 0
  }

  /** First ends in the records what the last run of the app was in the middle of. */
  async start(): Promise<void> {
    this.#isStopped = false
    await this.#options.store.interruptRuns(this.#now)
    await this.#options.store.forgetAway(this.#now)
    await this.check()
  }

  /** Starts what is due now. */
  check(): Promise<void> {
    this.#lastCheck = this.#lastCheck
      .then(() => this.#fireDue())
      .catch((error) => {
        this.#options.log.error('schedules could not be checked', error)
        this.#wait(MAX_WAIT_MS)
      })
    return this.#lastCheck
  }

  async #fireDue(): Promise<void> {
    if (this.#isStopped) return
    const { store } = this.#options
    for (const schedule of await store.listDue(this.#now)) {
      if ([...this.#attempts.values()].filter(({ isWaiting }) => !isWaiting).length >= MAX_CONCURRENT_RUNS) break
      if (this.#attempts.has(schedule.id) || schedule.nextFireAt === null) continue
      if (await store.claimDueFire(schedule.id, schedule.nextFireAt, this.#now)) this.#begin(schedule, randomUUID())
    }
    for (const schedule of await store.listUnplanned(this.#now)) {
      if (!this.#attempts.has(schedule.id)) await this.#replan(schedule)
    }
    const next = await store.nextFireAt()
    // What is due and can't begin waits for a run to end, which checks again.
    if (next !== null) this.#wait(next > this.#now ? Math.min(MAX_WAIT_MS, next - this.#now) : MAX_WAIT_MS)
  }

  #wait(ms: number): void {
    clearTimeout(this.#timer)
    if (!this.#isStopped) this.#timer = setTimeout(() => void this.check(), ms).unref()
  }

  #begin(schedule: ScheduleRecord, runId: string): void {
    const abort = new AbortController()
    const setWaiting = (isWaiting: boolean) => {
      if (attempt.isWaiting === isWaiting) return
      attempt.isWaiting = isWaiting
      if (isWaiting) void this.check()
    }
    const whenOver = this.#perform(schedule, { runId, signal: abort.signal, setWaiting })
      .catch((error) =>
        this.#options.log.error('a run of a schedule was not recorded', { scheduleId: schedule.id, error }),
      )
      .finally(() => {
        this.#attempts.delete(schedule.id)
        this.#options.onChanged(schedule.id)
        void this.check()
      })
    const attempt: Attempt = { runId, abort, whenOver, isWaiting: false }
    this.#attempts.set(schedule.id, attempt)
    this.#options.onChanged(schedule.id)
  }

  async #perform(
    schedule: ScheduleRecord,
    attempt: Pick<RunContext, 'runId' | 'signal' | 'setWaiting'>,
  ): Promise<void> {
    const { store, run, log, onChanged, onEnded } = this.#options
    const { id } = schedule
    const { runId, signal } = attempt
    const firedAt = this.#now
    await store.insertRun({ id: runId, scheduleId: id, firedAt })
    let boundSession: string | null = null
    const onSessionBound = async (sessionId: string) => {
      boundSession = sessionId
      await store.bindRun(runId, sessionId)
      onChanged(id)
    }
    const work = async () => {
      signal.throwIfAborted()
      return run(schedule, { ...attempt, firedAt, onSessionBound })
    }
    const end = await work().catch((error): RunEnd => {
      if (!signal.aborted) log.warn('a run of a schedule failed', { scheduleId: id, runId, error })
      return { status: signal.aborted ? 'aborted' : 'failed', errorMsg: errorText(error) }
    })
    // The next start of the app writes down what it has ended.
    if (this.#isStopped) return
    await store.finishRun(runId, end, this.#now)
    if (end.isLast) await store.setStatus(id, 'paused', null, this.#now)
    const latest = await store.get(id)
    if (latest) await this.#planNext(latest)
    await onEnded?.(schedule, end, boundSession)
  }

  async #planNext(schedule: ScheduleRecord): Promise<void> {
    const isOver = !schedule.recurring && schedule.trigger.kind !== 'manual' && schedule.lastFiredAt !== null
    const next = isOver ? null : this.#nextFireAt(schedule)
    await this.#options.store.planNext(schedule, next, isOver)
  }

  /** One that was never planned, or not as it is now. */
  async #replan(schedule: ScheduleRecord): Promise<void> {
    if (schedule.nextFireAt === null) return this.#planNext(schedule)
    await this.#options.store.replan(schedule.id, this.#nextFireAt(schedule), this.#now)
  }

  #nextFireAt(schedule: ScheduleRecord): number | null {
    const { id, updatedAt } = schedule
    try {
      return nextFireAt(schedule, this.#now)
    } catch (error) {
      if (this.#unplannable.get(id) !== updatedAt) {
        this.#options.log.warn('a schedule has no next run', { scheduleId: id, error })
      }
      this.#unplannable.set(id, updatedAt)
      return null
    }
  }

  async create(input: ScheduleInput, projectConfigId?: string): Promise<ScheduleRecord> {
    validateSchedule(input)
    const id = randomUUID()
    await this.#options.store.insert(id, input, nextFireAt(input, this.#now), this.#now, projectConfigId)
    return this.#changed(id)
  }

  /** What is due already stays due, unless the user has set another time. */
  async update(id: string, input: ScheduleInput): Promise<ScheduleRecord> {
    validateSchedule(input)
    const { store } = this.#options
    const before = await this.#require(id)
    const isNewTime = TIMING.some((name) => !isDeepStrictEqual(before[name], input[name]))
    const runsAgain = isNewTime && before.status === 'expired'
    await store.update(id, input, this.#now, runsAgain ? 'active' : undefined)
    if (isNewTime) await store.replan(id, nextFireAt(input, this.#now), this.#now)
    return this.#changed(id)
  }

  /** For what the user has not seen yet: it waits for them from the same moment on. */
  async updateAndPause(id: string, input: ScheduleInput): Promise<void> {
    validateSchedule(input)
    await this.#options.store.update(id, input, this.#now, 'paused')
    await this.#abort(id, undefined)
    await this.#changed(id)
  }

  /** What runs goes on to its end: it may be the one that has changed the branch. */
  async setAway(id: string, isAway: boolean): Promise<void> {
    await this.#options.store.setAway(id, isAway, this.#now)
    if (!isAway && !this.#attempts.has(id)) await this.#planNext(await this.#require(id))
    await this.#changed(id)
  }

  /** A run may pause or delete its own schedule: then it goes on to its end. */
  async pause(id: string, exemptRunId?: string): Promise<ScheduleRecord> {
    const schedule = await this.#require(id)
    await this.#options.store.setStatus(id, 'paused', schedule.nextFireAt, this.#now)
    await this.#abort(id, exemptRunId)
    return this.#changed(id)
  }

  /** What was missed meanwhile is not made up for. */
  async resume(id: string, seenAt?: number): Promise<ScheduleRecord> {
    const schedule = await this.#requireSeen(id, seenAt)
    const next = this.#attempts.has(id) ? null : nextFireAt(schedule, this.#now)
    if (!(await this.#options.store.resume(schedule, next, this.#now))) throw new ScheduleChangedError()
    return this.#changed(id)
  }

  async delete(id: string, exemptRunId?: string): Promise<void> {
    const { store, onChanged } = this.#options
    // First, so that nothing of it begins meanwhile.
    await store.delete(id)
    await this.#abort(id, exemptRunId)
    await store.deleteRuns(id)
    onChanged(id)
  }

  /** Changes nothing about when it runs by itself. */
  async runNow(id: string, seenAt?: number): Promise<string> {
    const schedule = await this.#requireSeen(id, seenAt)
    const running = this.#attempts.get(id)
    if (running) return running.runId
    const runId = randomUUID()
    this.#begin(schedule, runId)
    return runId
  }

  async stop(): Promise<void> {
    this.#isStopped = true
    clearTimeout(this.#timer)
    for (const { abort } of this.#attempts.values()) abort.abort(new AppEndsError())
    await Promise.all([...this.#attempts.values()].map(({ whenOver }) => whenOver))
  }

  async #abort(id: string, exemptRunId: string | undefined): Promise<void> {
    const attempt = this.#attempts.get(id)
    if (!attempt || attempt.runId === exemptRunId) return
    attempt.abort.abort(new Error(RUN_REASONS.paused))
    let timer: NodeJS.Timeout | undefined
    const limit = new Promise<void>((resolve) => {
      timer = setTimeout(resolve, ABORT_WAIT_MS)
    })
    await Promise.race([attempt.whenOver, limit])
    clearTimeout(timer)
  }

  /** What a project brings along was written by others: it begins only as the user has seen it. */
  async #requireSeen(id: string, seenAt: number | undefined): Promise<ScheduleRecord> {
    const schedule = await this.#require(id)
    const isAccepted = schedule.projectConfigId === null || schedule.status === 'active'
    if (isAccepted) return schedule
    if (schedule.updatedAt !== seenAt) throw new ScheduleChangedError()
    await this.#options.onAccepted?.(schedule)
    return schedule
  }

  async #require(id: string): Promise<ScheduleRecord> {
    const schedule = await this.#options.store.get(id)
    if (!schedule) throw new ScheduleNotFoundError(id)
    return schedule
  }

  async #changed(id: string): Promise<ScheduleRecord> {
    this.#options.onChanged(id)
    void this.check()
    return this.#require(id)
  }
}
