/*
 * Turns pending rows of the embedding_jobs table into stored vectors. A wake starts one background
 * run, which takes due jobs in batches, fetches their texts, has the client embed them and commits
 * the vectors. Refusals are sorted by error code: some suspend the worker, some split the batch,
 * others are recorded on the jobs. A run that isn't cut short ends by setting a timer for the next
 * wake. Stopping is final, as the abort signal can't be reset.
 */
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import { type DbClient, runAsBackgroundDbWork } from '../localDb'
import { getTextsForJobs } from './chatMessages'
import type { EmbeddingClient } from './embeddingClient'
import { EmbeddingError } from './embeddingErrors'
import { JOBS_AT_ONCE, SOURCE, SUSPENDED_MS, VEC_TABLE } from './limits'

interface Job {
  readonly rowid: number
  readonly sourceId: string
  readonly attempts: number
}

export interface EmbeddingWorkerOptions {
  readonly getDb: () => DbClient
  readonly client: Pick<EmbeddingClient, 'embed'>
  readonly logger: Logger
  readonly now?: () => number
}

/** Does the jobs that are due, a batch after the other, whenever it is woken or one becomes due. */
export class EmbeddingWorker {
  readonly #options: EmbeddingWorkerOptions
  readonly #now: () => number
  readonly #end = new AbortController()
  #timer: NodeJS.Timeout | undefined
  #running: Promise<void> | undefined
  #isWanted = false
  /**
   * In milliseconds of the `#now` clock; 0 means not suspended. It lives in memory only, so a new
   * worker starts without a suspension.
   */
  #suspendedUntil = 0

  constructor(options: EmbeddingWorkerOptions) {
    this.#options = options
    this.#now = options.now ?? Date.now
  }

  /**
   * Calls during a run start no second one: they only set the flag, which makes the loop in `#run`
   * go round again.
   */
  wake(): void {
    this.#isWanted = true
    this.#running ??= runAsBackgroundDbWork(() => this.#run()).finally(() => {
      this.#running = undefined
    })
  }

  async stop(): Promise<void> {
    this.#end.abort()
    clearTimeout(this.#timer)
    await this.#running
  }

  async #run(): Promise<void> {
    try {
      while (this.#isWanted && !this.#end.signal.aborted) {
        // Cleared before the work, not after it, so that a wake arriving during the batches isn't
        // lost.
        this.#isWanted = false
        // Leaves the loop rather than the method, so `#planNext` still sets a timer for the end of
        // the suspension.
        if (this.#now() < this.#suspendedUntil) break
        while (await this.#doBatch()) if (this.#end.signal.aborted) return
      }
      await this.#planNext()
    } catch (error) {
      // Another owner is active, or the database is being closed: the next wake begins anew.
      this.#options.logger.warn('embeddingWorker.stopped', { error: errorText(error) })
    }
  }

  /** False when nothing is due, or when the service can do nothing just now. */
  async #doBatch(): Promise<boolean> {
    const db = this.#options.getDb()
    const jobs = await db.query<Job>(
      `SELECT id AS rowid, source_id AS sourceId, attempts FROM embedding_jobs
       WHERE status = 'pending' AND scheduled_at <= ? AND source = '${SOURCE}' ORDER BY scheduled_at, id LIMIT ?`,
      [this.#now(), JOBS_AT_ONCE],
    )
    if (!jobs.length) return false
    const texts = await getTextsForJobs(db, jobs)
    const [silent, speaking]: [Job[], { job: Job; text: string }[]] = [[], []]
    for (const [at, job] of jobs.entries()) {
      const text = texts[at]
      if (text) speaking.push({ job, text })
      else silent.push(job)
    }
    if (silent.length) await this.#fail(db, silent, 'there is nothing to embed', true)
    // With nothing but silent jobs the answer is true, so the run goes on to the next batch.
    return !speaking.length || (await this.#embed(db, speaking))
  }

  async #embed(db: DbClient, batch: readonly { readonly job: Job; readonly text: string }[]): Promise<boolean> {
    const { client } = this.#options
    try {
      const vectors = await client.embed(
        batch.map(({ text }) => text),
        { signal: this.#end.signal },
      )
      // Vectors belong to jobs by position alone, so the order of the batch must not change
      // between the request and here.
      const items = batch.map(({ job }, at) => ({ rowid: job.rowid, embedding: vectors[at], vecTable: VEC_TABLE }))
      await db.tx('embedding.commit', { items })
      return true
    } catch (error) {
      // A stop is not the jobs' fault: no failure is recorded for them.
      if (this.#end.signal.aborted) return false
      return await this.#handle(db, batch, error)
    }
  }

  /**
   * Answers whether the run may go on. Of three jobs where only the second is refused as
   * INVALID_INPUT, each is sent alone: the first and third are committed, the second fails for
   * good, and the answer is true.
   */
  async #handle(
    db: DbClient,
    batch: readonly { readonly job: Job; readonly text: string }[],
    error: unknown,
  ): Promise<boolean> {
    const code = error instanceof EmbeddingError ? error.code : 'UNKNOWN'
    if (code === 'UNAUTHORIZED' || (code === 'INVALID_MODEL' && (await this.#probeModelLevelInvalidModel()))) {
      // The jobs get no failure recorded, since the cause lies outside them.
      this.#suspendedUntil = this.#now() + SUSPENDED_MS
      this.#options.logger.warn('embeddingWorker.suspended', { code, error: errorText(error) })
      return false
    }
    if (code === 'INVALID_INPUT' && batch.length > 1) {
      // One of them may be what the service doesn't take: the others shall not suffer.
      for (const one of batch) if (!(await this.#embed(db, [one]))) return false
      return true
    }
    const jobs = batch.map(({ job }) => job)
    await this.#fail(db, jobs, errorText(error), code === 'INVALID_INPUT')
    return code === 'INVALID_INPUT'
  }

  /** Whether the model itself can't be used, and not just what was sent to it. */
  async #probeModelLevelInvalidModel(): Promise<boolean> {
    const { client, logger } = this.#options
    try {
      await client.embed([`marnu embedding probe ${this.#now()}`])
      const reason = 'probe input embedded fine; batch failure is input-specific, keeping backoff semantics'
      logger.warn('embeddingWorker.invalidModelProbe.requestLevel', { source: SOURCE, reason })
      return false
    } catch (error) {
      const probeCode = error instanceof EmbeddingError ? error.code : 'UNKNOWN'
      if (probeCode === 'INVALID_MODEL') return true
      const reason = 'probe failed with a different code; not suspending'
      logger.warn('embeddingWorker.invalidModelProbe.inconclusive', { source: SOURCE, probeCode, reason })
      return false
    }
  }

  #fail(db: DbClient, jobs: readonly Job[], errMsg: string, terminal: boolean) {
    return db.tx('embedding.recordFailures', { jobs, errMsg, now: this.#now(), ...(terminal && { terminal }) })
  }

  async #planNext(): Promise<void> {
    if (this.#end.signal.aborted) return
    const next = await this.#options
      .getDb()
      .queryOne<{ at: number | null }>("SELECT min(scheduled_at) AS at FROM embedding_jobs WHERE status = 'pending'")
    if (typeof next?.at !== 'number') return
    // The floor of a second keeps an overdue job from waking the worker in a tight loop: at 10000,
    // with a job due at 4000 and no suspension, the wait is 1000.
    const wait = Math.max(next.at, this.#suspendedUntil, this.#now() + 1000) - this.#now()
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.wake(), wait).unref()
  }
}
