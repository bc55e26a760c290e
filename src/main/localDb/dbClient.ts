import { errorCode, errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { DbOperation } from './dbOperations'
import { DRAIN_MS, MAX_REQUEST_TRIES, SLOW_REQUEST_MS, SLOW_REQUESTS_LOG_MS } from './limits'
import type { WorkerTermination, WorkerThreadTransport } from './transport'
import type { DbClient, DbQueryBuilder } from './types'

/** Reports what goes wrong on the way to the database and decides whether a lost worker is replaced. */
export class DbErrorBoundary {
  terminatedCount = 0
  /** The slowest of the last moment, and how many there were. */
  #slow: { readonly op: string; readonly what: string; readonly ms: number; readonly requests: number } | undefined

  constructor(
    private readonly logger: Logger,
    readonly maxAutoRestart = 1,
  ) {}

  /** `what` is the name of a transaction or the beginning of a statement, never a value. */
  async wrap<T>(op: string, what: string, operation: () => Promise<T>): Promise<T> {
    const started = performance.now()
    try {
      return await operation()
    } catch (error) {
      this.logger.error('db client rpc failed', { op, what, err: errorText(error) })
      throw error
    } finally {
      const ms = Math.round(performance.now() - started)
      if (ms >= SLOW_REQUEST_MS) this.#noteSlow(op, what, ms)
    }
  }

  /** Whatever waits behind a slow request is slow as well: hundreds of them are one line. */
  #noteSlow(op: string, what: string, ms: number): void {
    if (!this.#slow) {
      setTimeout(() => {
        this.logger.info('slow database request', { ...this.#slow })
        this.#slow = undefined
      }, SLOW_REQUESTS_LOG_MS).unref()
    }
    const { requests = 0, ...slowest } = this.#slow ?? { op, what, ms }
    this.#slow = { ...(ms > slowest.ms ? { op, what, ms } : slowest), requests: requests + 1 }
  }

  onWorkerTerminated({ code, signal }: WorkerTermination): { readonly shouldRestart: boolean } {
    this.terminatedCount++
    const shouldRestart = this.terminatedCount <= this.maxAutoRestart
    this.logger.warn('db worker terminated', { code, signal, terminatedCount: this.terminatedCount, shouldRestart })
    return { shouldRestart }
  }
}

/**
 * The client whose requests a database worker serves. It outlives its workers: the first that is lost is replaced.
 * After a later one, when the new one can't open the file, and when a statement met damage, `reopen` looks into the
 * database before it starts another. Requests wait meanwhile, and what certainly did nothing runs again. `reopen`
 * answers null when there is no way to go on.
 */
export function createWorkerDbClient(
  first: WorkerThreadTransport,
  boundary: DbErrorBoundary,
  reopen: () => Promise<WorkerThreadTransport | null> = async () => null,
): DbClient {
  let transport = first
  let losses = 0
  let reopening: Promise<void> | undefined

  function follow(next: WorkerThreadTransport): void {
    transport = next
    next.onTerminated((termination) => {
      losses++
      if (!boundary.onWorkerTerminated(termination).shouldRestart) return replace(next)
      next.restart()
      const lossesBefore = losses
      // Only its first answer tells whether it could open the file.
      const probe = next.send('echoTransfer').then(
        () => {
          if (reopening === probe) reopening = undefined
        },
        () => {
          if (losses === lossesBefore) replace(next)
          return reopening
        },
      )
      reopening = probe
    })
    next.on('damaged', () => {
      if (transport !== next) return
      losses++
      replace(next)
    })
  }

  function replace(lost: WorkerThreadTransport): void {
    void lost.close()
    reopening = reopen().then((fresh) => {
      reopening = undefined
      if (fresh) follow(fresh)
    })
  }

  async function send(op: DbOperation, args: unknown): Promise<unknown> {
    for (let tries = 1; ; tries++) {
      if (reopening) await reopening
      const lossesBefore = losses
      try {
        return await transport.send(op, args)
      } catch (error) {
        if (losses === lossesBefore || tries === MAX_REQUEST_TRIES || !didNothing(op, args, error)) throw error
      }
    }
  }

  follow(first)
  return createDbClient({
    send: (op, args) => boundary.wrap(op, describeRequest(args), () => send(op, args)),
    isVecAvailable: () => transport.vecAvailable,
    async dispose() {
      await reopening
      // What was written a moment before the app quits is to be kept.
      await transport.drain(DRAIN_MS)
      await transport.close()
    },
  })
}

function describeRequest(args: unknown): string {
  const { name, sql } = (args ?? {}) as { readonly name?: string; readonly sql?: string }
  return name ?? sql?.replace(/\s+/g, ' ').trim().slice(0, 80) ?? ''
}

function didNothing(op: DbOperation, args: unknown, error: unknown): boolean {
  if (errorCode(error) === 'DB_TRANSPORT_NOT_SENT' || op === 'worktreeReferences') return true
  return /^\s*SELECT\b/i.test((args as { readonly sql?: string } | undefined)?.sql ?? '')
}

/** Runs a write again whose outcome was lost with the database worker. Only for one that may be applied twice. */
export async function repeatAfterLoss<T>(write: () => Promise<T>): Promise<T> {
  for (let tries = 1; ; tries++) {
    try {
      return await write()
    } catch (error) {
      if (tries === MAX_REQUEST_TRIES || errorCode(error) !== 'DB_TRANSPORT_OUTCOME_UNKNOWN') throw error
    }
  }
}

interface ClientRoad {
  readonly send: (op: DbOperation, args?: unknown) => Promise<unknown>
  readonly isVecAvailable: () => boolean
  readonly dispose: () => Promise<void>
}

export function createDbClient({ send, isVecAvailable, dispose }: ClientRoad): DbClient {
  // The road answers what the operation promises; what a row holds only the caller's statement says.
  const ask = (op: DbOperation, args?: unknown) => send(op, args) as Promise<never>
  let queryBuilder: Promise<DbQueryBuilder> | undefined
  return {
    query: (sql, params = []) => ask('query', { sql, params }),
    queryOne: (sql, params = []) => ask('queryOne', { sql, params }),
    exec: (sql, params = []) => ask('exec', { sql, params }),
    tx: (name, args) => ask('tx', { name, args }),
    queryBuilder() {
      queryBuilder ??= import('./queryBuilder').then(({ createQueryBuilder }) => createQueryBuilder(send))
      return queryBuilder
    },
    get vecAvailable() {
      return isVecAvailable()
    },
    readLocalWorktreeReferences: () => ask('worktreeReferences'),
    dispose,
  }
}
