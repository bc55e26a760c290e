import { randomUUID } from 'node:crypto'
import { nextFireAt, type ScheduleInput, type ScheduleRecord, validateSchedule } from '@marnu/maker-shared/schedules'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { RunEnd, ScheduleStore } from './store'

/** The computer may have slept, or its clock been set: a timer alone would be late. */
const MAX_WAIT_MS = 30_000
const MAX_CONCURRENT_RUNS = 4
/** So long a pause or a deletion waits for the runs that it ends. */
const ABORT_WAIT_MS = 5000

export interface RunContext {
  readonly runId: string
  readonly firedAt: number
  /** Aborted when the schedule is paused or deleted, and when the app ends. */
  readonly signal: AbortSignal
  onSessionBound(sessionId: string): Promise<void>
}

export interface SchedulerOptions {
  readonly store: ScheduleStore
  readonly run: (schedule: ScheduleRecord, context: RunContext) => Promise<RunEnd>
  readonly onChanged: (scheduleId: string) => void
  readonly log: Logger
  readonly now?: () => number
}

interface Attempt {
  readonly runId: string
  readonly abort: AbortController
  readonly whenOver: Promise<void>
}

export class ScheduleNotFoundError extends Error {
  constructor(id: string) {
    super(`Schedule not found: ${id}`)
  }
}

/** Starts what is due, once each. A schedule never runs beside itself; what it misses meanwhile is not made up for. */
export class Scheduler {
  readonly #options: SchedulerOptions
  readonly #attempts = new Map<string, Attempt>()
  #timer: NodeJS.Timeout | undefined
  #isStopped = true
  #lastCheck: Promise<void> = Promise.resolve()

  constructor(options: SchedulerOptions) {
    this.#options = options
  }

  get #now(): number {
    return (this.#options.now ?? Date.now)()
  }

  /** First ends in the records what the last run of the app was in the middle of. */
  async start(): Promise<void> {
    this.#isStopped = false
    const { store } = this.#options
    await store.interruptRuns(this.#now)
    for (const schedule of await store.list()) {
      // The app ended between a run and the plan for the next one.
      if (schedule.status === 'active' && schedule.nextFireAt === null) await this.#planNext(schedule)
    }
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
      if (this.#attempts.size >= MAX_CONCURRENT_RUNS) break
      if (this.#attempts.has(schedule.id) || schedule.nextFireAt === null) continue
      if (await store.claimDueFire(schedule.id, schedule.nextFireAt, this.#now)) this.#begin(schedule, randomUUID())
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
    const whenOver = this.#perform(schedule, runId, abort.signal)
      .catch((error) =>
        this.#options.log.error('a run of a schedule was not recorded', { scheduleId: schedule.id, error }),
      )
      .finally(() => {
        this.#attempts.delete(schedule.id)
        this.#options.onChanged(schedule.id)
        void this.check()
      })
    this.#attempts.set(schedule.id, { runId, abort, whenOver })
    this.#options.onChanged(schedule.id)
  }

  async #perform(schedule: ScheduleRecord, runId: string, signal: AbortSignal): Promise<void> {
    const { store, run, log, onChanged } = this.#options
    const firedAt = this.#now
    await store.insertRun({ id: runId, scheduleId: schedule.id, firedAt })
    const onSessionBound = async (sessionId: string) => {
      await store.bindRun(runId, sessionId)
      onChanged(schedule.id)
    }
    const end = await run(schedule, { runId, firedAt, signal, onSessionBound }).catch((error): RunEnd => {
      if (!signal.aborted) log.warn('a run of a schedule failed', { scheduleId: schedule.id, runId, error })
      return { status: signal.aborted ? 'aborted' : 'failed', errorMsg: errorText(error) }
    })
    // The next start of the app writes down what it has ended.
    if (this.#isStopped) return
    await store.finishRun(runId, end, this.#now)
    const latest = await store.get(schedule.id)
    if (latest) await this.#planNext(latest)
  }

  async #planNext(schedule: ScheduleRecord): Promise<void> {
    const { store, log } = this.#options
    try {
      const isOver = !schedule.recurring && !schedule.manual && schedule.lastFiredAt !== null
      await store.planNext(schedule.id, isOver ? null : nextFireAt(schedule, this.#now), isOver)
    } catch (error) {
      log.warn('a schedule has no next run', { scheduleId: schedule.id, error })
    }
  }

  async create(input: ScheduleInput, projectConfigId?: string): Promise<ScheduleRecord> {
    validateSchedule(input)
    const id = randomUUID()
    await this.#options.store.insert(id, input, nextFireAt(input, this.#now), this.#now, projectConfigId)
    return this.#changed(id)
  }

  async update(id: string, input: ScheduleInput): Promise<ScheduleRecord> {
    validateSchedule(input)
    const schedule = await this.#require(id)
    // What runs now plans the next run when it is over.
    const isPlanned = schedule.status === 'active' && !this.#attempts.has(id)
    await this.#options.store.update(
      id,
      input,
      isPlanned ? nextFireAt(input, this.#now) : schedule.nextFireAt,
      this.#now,
    )
    return this.#changed(id)
  }

  /** A run may pause or delete its own schedule: then it goes on to its end. */
  async pause(id: string, exemptRunId?: string): Promise<ScheduleRecord> {
    const schedule = await this.#require(id)
    await this.#options.store.setStatus(id, 'paused', schedule.nextFireAt, this.#now)
    await this.#abort(id, exemptRunId)
    return this.#changed(id)
  }

  /** What was missed meanwhile is not made up for. */
  async resume(id: string): Promise<ScheduleRecord> {
    const schedule = await this.#require(id)
    const next = this.#attempts.has(id) ? null : nextFireAt(schedule, this.#now)
    await this.#options.store.setStatus(id, 'active', next, this.#now)
    return this.#changed(id)
  }

  async delete(id: string, exemptRunId?: string): Promise<void> {
    await this.#abort(id, exemptRunId)
    await this.#options.store.delete(id)
    this.#options.onChanged(id)
  }

  /** Changes nothing about when it runs by itself. */
  async runNow(id: string): Promise<string> {
    const schedule = await this.#require(id)
    const running = this.#attempts.get(id)
    if (running) return running.runId
    const runId = randomUUID()
    this.#begin(schedule, runId)
    return runId
  }

  /** The run that works in this session. */
  findRun(runId: string): string | undefined {
    return [...this.#attempts].find(([, attempt]) => attempt.runId === runId)?.[0]
  }

  isRunning(id: string): boolean {
    return this.#attempts.has(id)
  }

  async stop(): Promise<void> {
    this.#isStopped = true
    clearTimeout(this.#timer)
    for (const { abort } of this.#attempts.values()) abort.abort(new Error('Marnu ends'))
    await Promise.all([...this.#attempts.values()].map(({ whenOver }) => whenOver))
  }

  async #abort(id: string, exemptRunId: string | undefined): Promise<void> {
    const attempt = this.#attempts.get(id)
    if (!attempt || attempt.runId === exemptRunId) return
    attempt.abort.abort(new Error('the schedule was stopped'))
    let timer: NodeJS.Timeout | undefined
    const limit = new Promise<void>((resolve) => {
      timer = setTimeout(resolve, ABORT_WAIT_MS)
    })
    await Promise.race([attempt.whenOver, limit])
    clearTimeout(timer)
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
