import type { Database } from 'better-sqlite3'
import { createDbClient } from './client'
import { createOperations } from './operations'
import type { DbClient } from './types'

/** A client on a connection of this very thread: for worker threads, helper processes and tests. */
export function createInprocDbClient(
  connection: Database,
  options: { readonly vecAvailable?: boolean } = {},
): DbClient {
  const operations = createOperations(connection)
  return createDbClient({
    send: async (op, args) => operations[op]?.(args),
    isVecAvailable: () => options.vecAvailable ?? false,
    dispose: async () => undefined,
  })
}
