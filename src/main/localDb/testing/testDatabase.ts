/*
 * Builds a migrated in-memory database for tests, with a client that calls the operations directly
 * on the same connection, so rows written through one are visible through the other.
 */
import type { Database } from 'better-sqlite3'
import { createDbClient } from '../dbClient'
import { openWithPragmas } from '../dbConnection'
import { createOperations } from '../dbOperations'
import { runMigrationReplay } from '../migrationReplay'
import { ensureCjkFtsTempTriggersInstalled } from '../search'
import type { DbClient } from '../types'
import { migrationsDir } from './workers'

export interface TestDatabase {
  readonly client: DbClient
  readonly connection: Database
  close(): void
}

/** A client on an owner's database in memory with the whole schema, for the tests of any subsystem. */
export async function createTestDatabase(): Promise<TestDatabase> {
  const connection = openWithPragmas(':memory:')
  await runMigrationReplay(connection, { migrationsDir })
  ensureCjkFtsTempTriggersInstalled(connection)
  const operations = createOperations(connection)
  const client = createDbClient({
    // No worker stands between them. An unknown operation answers undefined instead of failing.
    send: async (op, args) => operations[op]?.(args),
    isVecAvailable: () => false,
    dispose: async () => undefined,
  })
  // Closing the connection discards the database, as it exists only in memory.
  return { client, connection, close: () => connection.close() }
}
