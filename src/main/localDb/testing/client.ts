import type { Database } from 'better-sqlite3'
import { openWithPragmas } from '../connection'
import { createInprocDbClient } from '../inprocClient'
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
  return { client: createInprocDbClient(connection), connection, close: () => connection.close() }
}
