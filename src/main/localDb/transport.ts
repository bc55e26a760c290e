/*
 * Posts requests to a worker, matches the replies by id and limits how many are under way. A
 * request goes out at once if it may take a place; otherwise it waits in the foreground or
 * background lane, or is refused when there is no room. Each reply frees a place and draws in
 * waiting requests. When the worker ends or the transport closes, everything outstanding fails:
 * what was sent with an unknown outcome, what waited as not sent. Restarting is left to whoever
 * listens for the termination.
 */
import fs from 'node:fs'
import path from 'node:path'
import { Worker } from 'node:worker_threads'
import { isBackgroundDbRpc } from './background'
import type { DatabaseWorkerData, DbReply, DbRequest, DbWorkerEvent } from './databaseWorker'
import type { DbOperation } from './dbOperations'
import {
  MAX_BACKGROUND_IN_FLIGHT,
  MAX_QUEUED_BACKGROUND,
  MAX_QUEUED_REQUESTS,
  MAX_REQUESTS_IN_FLIGHT,
  RPC_TIMEOUT_MS,
  TIMER_DELAY_AFTER_SLEEP_MS,
} from './limits'
import { createDbTransportError } from './transportErrors'

export interface TransportOptions extends DatabaseWorkerData {
  readonly workersDir: string
  /** Serves the database on the host's own thread. Only for an installation whose worker script is lost. */
  readonly useInlineWorker?: boolean
  readonly rpcTimeoutMs?: number
}

export interface WorkerTermination {
  readonly code: number | null
  readonly signal: string | null
  readonly error?: unknown
}

/** The part of a worker thread that the transport uses. */
export interface WorkerLike {
  postMessage(message: unknown, transfer?: readonly ArrayBuffer[]): void
  on(event: 'message', listener: (message: DbReply | DbWorkerEvent) => void): unknown
  on(event: 'error', listener: (error: Error) => void): unknown
  on(event: 'exit', listener: (code: number) => void): unknown
  terminate(): Promise<unknown>
}

/**
 * While it is outstanding, an entry is either in a lane or in `#pending`, never in both. `timer`
 * is set only for one that had to wait.
 */
interface Entry {
  readonly request: DbRequest
  readonly transfer: readonly ArrayBuffer[]
  readonly background: boolean
  readonly resolve: (result: unknown) => void
  readonly reject: (error: unknown) => void
  timer?: NodeJS.Timeout
}

/** Carries requests to the database worker and its answers back. */
export class WorkerThreadTransport {
  /** Whether the worker has the vector extension, as it tells when it opens the database. */
  vecAvailable = false
  /**
   * Goes on counting across restarts, so a late reply from an earlier worker can't match a newer
   * request.
   */
  #nextId = 1
  #state: 'open' | 'closing' | 'closed' = 'open'
  #worker: WorkerLike
  #workerAlive = false
  /**
   * Has to equal the number of background entries in `#pending`, so the two change together. If it
   * drifted upwards, background work would stop being sent.
   */
  #backgroundInFlight = 0
  readonly #pending = new Map<number, Entry>()
  // Sets keep the order of arrival and give up any entry at once.
  readonly #queued = { foreground: new Set<Entry>(), background: new Set<Entry>() }
  readonly #eventListeners = new Map<string, Set<(payload: never) => void>>()
  readonly #terminationListeners = new Set<(termination: WorkerTermination) => void>()
  /**
   * Callbacks of `drain`, each called once, when nothing is outstanding.
   */
  #whenIdle: (() => void)[] = []
  readonly #rpcTimeoutMs: number
  readonly #createWorker: () => WorkerLike

  constructor(createWorker: () => WorkerLike, options: { readonly rpcTimeoutMs?: number } = {}) {
    this.#createWorker = createWorker
    this.#rpcTimeoutMs = options.rpcTimeoutMs ?? RPC_TIMEOUT_MS
    this.#worker = this.#spawnWorker()
  }

  send<Result = unknown>(op: DbOperation, args?: unknown, transfer: readonly ArrayBuffer[] = []): Promise<Result> {
    if (this.#state !== 'open') {
      return Promise.reject(createDbTransportError('DB_TRANSPORT_NOT_SENT', 'db worker transport is closed'))
    }
    return new Promise((resolve, reject) => {
      // Whether this is background work is asked now and kept, because a waiting request is sent
      // later, while the reply to another one is handled.
      const entry: Entry = {
        request: { id: this.#nextId++, op, args },
        transfer,
        background: isBackgroundDbRpc(),
        resolve: resolve as (result: unknown) => void,
        reject,
      }
      // This can't overtake a waiting foreground request: one waits only while all places are
      // taken, and `#handleMessage` refills a freed place before anything else can be sent.
      if (this.#canDispatch(entry)) this.#dispatch(entry)
      else if (this.#canEnqueue(entry)) this.#enqueue(entry)
      else reject(this.#overloaded(op))
    })
  }

  on<K extends DbWorkerEvent['event']>(
    event: K,
    listener: (payload: Extract<DbWorkerEvent, { event: K }>['payload']) => void,
  ): void {
    const listeners = this.#eventListeners.get(event) ?? new Set()
    this.#eventListeners.set(event, listeners.add(listener))
  }

  onTerminated(listener: (termination: WorkerTermination) => void): void {
    this.#terminationListeners.add(listener)
  }

  /** False once the worker has ended, until it is replaced. */
  get isAlive(): boolean {
    return this.#workerAlive
  }

  /** Replaces a worker that ended by itself. */
  restart(): void {
    // Requests that failed with the old worker are not sent again from here. Once closing has
    // begun, no worker is started.
    if (this.#state === 'open') this.#worker = this.#spawnWorker()
  }

  /** Ends when every request has its answer, or after this time. */
  drain(limitMs: number): Promise<void> {
    if (this.#pending.size === 0 && this.#queuedCount() === 0) return Promise.resolve()
    return new Promise((resolve) => {
      // Running out of time resolves as well, so the caller can't tell from the promise whether
      // all is answered. The callback then stays in the list, where calling it later does nothing.
      const timer = setTimeout(resolve, limitMs)
      this.#whenIdle.push(() => {
        clearTimeout(timer)
        resolve()
      })
    })
  }

  async close(): Promise<void> {
    // A second call returns at once and doesn't wait for the first to finish.
    if (this.#state !== 'open') return
    const idle = this.#pending.size === 0 && this.#queuedCount() === 0
    // Must come before the change of state, after which `send` refuses everything. As nothing is
    // outstanding, the request is posted right away. With work under way or a dead worker, there
    // is no goodbye.
    const closed = idle && this.#workerAlive ? this.send('closeDb') : undefined
    this.#state = 'closing'
    // A worker that can't close its database any more is ended all the same.
    await closed?.catch(() => undefined)
    this.#state = 'closed'
    // Comes before `terminate`, so that callers are told of the closing and not of the exit code
    // that follows it.
    this.#failOutstanding('db worker transport closed')
    await this.#worker.terminate()
  }

  #canDispatch(entry: Entry): boolean {
    if (this.#pending.size >= MAX_REQUESTS_IN_FLIGHT) return false
    // Background work needs a free place and must also be below its own, lower limit.
    return !entry.background || this.#backgroundInFlight < MAX_BACKGROUND_IN_FLIGHT
  }

  #dispatch(entry: Entry): void {
    clearTimeout(entry.timer)
    try {
      // The buffers in `transfer` are moved, not copied: once posted, the sender can no longer use
      // them.
      this.#worker.postMessage(entry.request, entry.transfer)
    } catch (error) {
      // Arguments that can't leave this thread are the caller's fault, and the next request must still go out.
      entry.reject(error)
      return
    }
    // Recorded only after posting has worked. An entry that was never posted gets no reply and
    // would hold its place until the worker ends.
    this.#pending.set(entry.request.id, entry)
    if (entry.background) this.#backgroundInFlight++
  }

  #canEnqueue(entry: Entry): boolean {
    if (this.#queuedCount() >= MAX_QUEUED_REQUESTS) return false
    // Background work has its own limit within the common one, so it can be refused while
    // foreground requests still find room.
    return !entry.background || this.#queued.background.size < MAX_QUEUED_BACKGROUND
  }

  #enqueue(entry: Entry): void {
    this.#lane(entry).add(entry)
    this.#armQueuedTimeout(entry, Date.now())
  }

  /**
   * Limits only the wait in a lane. `#dispatch` clears the timer, so a request that has reached
   * the worker may take as long as it needs.
   */
  #armQueuedTimeout(entry: Entry, budgetStart: number): void {
    entry.timer = setTimeout(() => {
      if (!this.#lane(entry).has(entry)) return
      if (evaluateRpcTimeout(budgetStart, Date.now(), this.#rpcTimeoutMs) === 'rearm') {
        // The wait counts anew from now, with the full time.
        this.#armQueuedTimeout(entry, Date.now())
        return
      }
      this.#lane(entry).delete(entry)
      const { id, op } = entry.request
      const message = `db worker RPC queue timeout: op="${op}" id=${id} exceeded ${this.#rpcTimeoutMs / 1000}s total budget`
      entry.reject(createDbTransportError('DB_TRANSPORT_NOT_SENT', message))
    }, this.#rpcTimeoutMs)
  }

  #takeNextQueued(): Entry | undefined {
    // A waiting request of the user holds back every background one.
    const [next] = this.#queued.foreground.size ? this.#queued.foreground : this.#queued.background
    // The entry is only looked at first. It leaves its lane once it can really be sent, so it
    // keeps its turn and its timer until then.
    if (!next || !this.#canDispatch(next)) return undefined
    this.#lane(next).delete(next)
    return next
  }

  #lane(entry: Entry): Set<Entry> {
    return entry.background ? this.#queued.background : this.#queued.foreground
  }

  #queuedCount(): number {
    return this.#queued.foreground.size + this.#queued.background.size
  }

  #spawnWorker(): WorkerLike {
    const worker = this.#createWorker()
    this.#workerAlive = true
    // Belongs to this one worker, so a late event of an old worker can't fail the requests of its
    // replacement.
    let ended = false
    const end = (message: string, termination: WorkerTermination) => {
      // An "error" is followed by an "exit".
      if (ended) return
      ended = true
      this.#workerAlive = false
      // Comes before the listeners, because one of them may restart the worker and send requests,
      // which must not fail with the old ones.
      this.#failOutstanding(message, termination.error)
      // A worker that is ended on purpose didn't terminate by itself.
      if (this.#state !== 'open') return
      for (const listener of this.#terminationListeners) listener(termination)
    }
    worker.on('message', (message) => this.#handleMessage(message))
    worker.on('error', (error) => end(error.message, { code: null, signal: null, error }))
    worker.on('exit', (code) => end(`db worker exited with code ${code}`, { code, signal: null }))
    return worker
  }

  #handleMessage(message: DbReply | DbWorkerEvent): void {
    if ('event' in message) {
      if (message.event === 'vectorStatus') this.vecAvailable = message.payload.loaded
      for (const listener of this.#eventListeners.get(message.event) ?? []) listener(message.payload as never)
      return
    }
    // An unknown id belongs to a request that has already failed, so its reply is dropped.
    const entry = this.#pending.get(message.id)
    if (!entry) return
    this.#pending.delete(message.id)
    if (entry.background) this.#backgroundInFlight--
    if ('error' in message) entry.reject(Object.assign(new Error(message.error.message), message.error))
    else entry.resolve(message.result)
    // One reply can bring out several requests: if posting one fails, its place is still free and
    // the next is tried.
    for (let next = this.#takeNextQueued(); next; next = this.#takeNextQueued()) this.#dispatch(next)
    if (this.#pending.size === 0 && this.#queuedCount() === 0) this.#tellIdle()
  }

  #tellIdle(): void {
    // The list is replaced first, so a callback that is added during the calls waits for the next
    // idle moment.
    const waiting = this.#whenIdle
    this.#whenIdle = []
    for (const tell of waiting) tell()
  }

  #failOutstanding(message: string, cause?: unknown): void {
    const inFlight = [...this.#pending.values()]
    const queued = [...this.#queued.foreground, ...this.#queued.background]
    this.#pending.clear()
    this.#backgroundInFlight = 0
    this.#queued.foreground.clear()
    this.#queued.background.clear()
    // The worker may have applied these before it ended, so they must not be reported as not sent:
    // a sender that repeats a write on that word could apply it twice.
    for (const entry of inFlight) entry.reject(createDbTransportError('DB_TRANSPORT_OUTCOME_UNKNOWN', message, cause))
    for (const entry of queued) {
      clearTimeout(entry.timer)
      entry.reject(createDbTransportError('DB_TRANSPORT_NOT_SENT', message, cause))
    }
    // `drain` ends here too, as failed requests leave nothing to wait for.
    this.#tellIdle()
  }

  #overloaded(op: string) {
    const counts = `inFlight=${this.#pending.size} queued=${this.#queuedCount()} backgroundInFlight=${this.#backgroundInFlight} backgroundQueued=${this.#queued.background.size}`
    return createDbTransportError('DB_TRANSPORT_NOT_SENT', `db worker RPC queue overloaded: op="${op}" ${counts}`)
  }
}

/** A timer that comes far too late, or before its time, tells of a sleeping machine or a changed clock, not of a wait. */
export function evaluateRpcTimeout(budgetStart: number, now: number, timeoutMs: number): 'rearm' | 'expired' {
  // With a limit of 60,000 ms, 59,949 ms gives "rearm" and 59,950 ms gives "expired". A clock that
  // was set back makes this negative, which also gives "rearm".
  const elapsed = now - budgetStart
  // Timers can fire a millisecond early.
  return elapsed < timeoutMs - 50 || elapsed > timeoutMs + TIMER_DELAY_AFTER_SLEEP_MS ? 'rearm' : 'expired'
}

/** Starts the database worker from its script. */
export async function createTransport(options: TransportOptions): Promise<WorkerThreadTransport> {
  // What is left after taking out the transport's own options is handed to the worker.
  const { workersDir, useInlineWorker, rpcTimeoutMs, ...workerData } = options
  // A given `useInlineWorker` wins, even when it is false. Otherwise only the exact text "true" in
  // the variable switches it on.
  if (useInlineWorker ?? process.env.TOVRA_DB_WORKER_INLINE === 'true') {
    const { createInlineWorker } = await import('./inlineWorker')
    return new WorkerThreadTransport(() => createInlineWorker(workerData), { rpcTimeoutMs })
  }
  const script = path.join(workersDir, 'database.js')
  // Checked beforehand, because a thread with a missing script reports that only later, as an
  // "error" event, when this function has already returned.
  if (!fs.existsSync(script)) {
    throw new Error(
      `db worker script not found: ${script}; set TOVRA_DB_WORKER_INLINE=true only for temporary fallback`,
    )
  }
  // Passed as a function, since each restart needs a new thread.
  return new WorkerThreadTransport(() => new Worker(script, { workerData }) as WorkerLike, { rpcTimeoutMs })
}
