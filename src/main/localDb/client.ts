import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import { DRAIN_MS } from './limits'
import type { DbOperation } from './operations'
import { createQueryBuilder } from './queryBuilder'
import type { WorkerTermination, WorkerThreadTransport } from './transport'
import type { DbClient, DbQueryBuilder } from './types'

/** Reports what goes wrong on the way to the database and decides whether a lost worker is replaced. */
export class DbErrorBoundary {
  terminatedCount = 0

  constructor(
    private readonly logger: Logger,
    readonly maxAutoRestart = 1,
  ) {}

  async wrap<T>(op: string, operation: () => Promise<T>): Promise<T> {
    try {
      return await operation()
    } catch (error) {
      this.logger.error('db client rpc failed', { op, err: errorText(error) })
      throw error
    }
  }

  onWorkerTerminated({ code, signal }: WorkerTermination): { readonly shouldRestart: boolean } {
    this.terminatedCount++
    const shouldRestart = this.terminatedCount <= this.maxAutoRestart
    this.logger.warn('db worker terminated', { code, signal, terminatedCount: this.terminatedCount, shouldRestart })
    return { shouldRestart }
  }
}

/** The client whose requests a database worker serves. */
export function createWorkerDbClient(
  transport: WorkerThreadTransport,
  boundary: DbErrorBoundary,
  onLost: () => void = () => undefined,
): DbClient {
  let vecAvailable = false
  transport.on('vectorStatus', (status) => {
    vecAvailable = status.loaded
  })
  transport.onTerminated((termination) => {
    if (boundary.onWorkerTerminated(termination).shouldRestart) return transport.restart()
    // Without a worker every request must fail at once instead of waiting for ever.
    void transport.close()
    onLost()
  })
  return createDbClient({
    send: (op, args) => boundary.wrap(op, () => transport.send(op, args)),
    isVecAvailable: () => vecAvailable,
    async dispose() {
      // What was written a moment before the app quits is to be kept.
      await transport.drain(DRAIN_MS)
      await transport.close()
    },
  })
}

interface ClientRoad {
  readonly send: (op: DbOperation, args?: unknown) => Promise<unknown>
  readonly isVecAvailable: () => boolean
  readonly dispose: () => Promise<void>
}

export function createDbClient({ send, isVecAvailable, dispose }: ClientRoad): DbClient {
  // The road answers what the operation promises; what a row holds only the caller's statement says.
  const ask = (op: DbOperation, args?: unknown) => send(op, args) as Promise<never>
  let queryBuilder: DbQueryBuilder | undefined
  return {
    query: (sql, params = []) => ask('query', { sql, params }),
    queryOne: (sql, params = []) => ask('queryOne', { sql, params }),
    exec: (sql, params = []) => ask('exec', { sql, params }),
    tx: (name, args) => ask('tx', { name, args }),
    get queryBuilder() {
      // Reading the schema takes some milliseconds, which the start of the database can do without.
      queryBuilder ??= createQueryBuilder(send)
      return queryBuilder
    },
    get vecAvailable() {
      return isVecAvailable()
    },
    readLocalWorktreeReferences: () => ask('worktreeReferences'),
    dispose,
  }
}
