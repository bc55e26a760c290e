import type { Database } from 'better-sqlite3'
import { openWithPragmas } from '../dbConnection'
import { type MigrationReplayOptions, runMigrationReplay } from '../migrationReplay'
import { migrationsDir } from './workers'

/** For the test of a migration: a database as it was before, which `fill` gives its old rows, and then every migration since. */
export async function migrateOldRows(
  seq: number,
  fill: (connection: Database) => void,
  options: Partial<MigrationReplayOptions> = {},
): Promise<Database> {
  const connection = openWithPragmas(':memory:')
  const all = { migrationsDir, ...options }
  await runMigrationReplay(connection, { ...all, lastSeq: seq - 1 })
  fill(connection)
  await runMigrationReplay(connection, all)
  return connection
}
