import fs from 'node:fs'
import { pathToFileURL } from 'node:url'
import type { Database } from 'better-sqlite3'
import { errorText } from '../foundation/errorCode'
import { hashFile, type Migration, pendingMigrations, readSchemaVersion } from './migrationFiles'

interface MigrationScript {
  readonly run?: (connection: Database) => unknown
}

export interface MigrationReplayOptions {
  readonly migrationsDir: string
  readonly currentVersion?: number
  readonly scriptLoader?: (path: string) => Promise<MigrationScript>
  readonly onMigrationStart?: (migration: Migration) => void
  readonly onMigrationApplied?: (migration: Migration, elapsedMs: number) => void
  readonly onMigrationHistoryWriteFailed?: (failure: HistoryWriteFailure) => void
}

interface HistoryWriteFailure {
  readonly seq: number
  readonly fileName: string
  readonly contentHash: string
  readonly error: unknown
}

/** Applies what is pending, one transaction each. A failure undoes its own migration and ends the replay. */
export async function runMigrationReplay(connection: Database, options: MigrationReplayOptions) {
  const currentVersion = options.currentVersion ?? readSchemaVersion(connection)
  const applied: Migration[] = []
  for (const migration of pendingMigrations(options.migrationsDir, currentVersion)) {
    options.onMigrationStart?.(migration)
    const started = performance.now()
    await applyMigration(connection, migration, options)
    applied.push(migration)
    options.onMigrationApplied?.(migration, performance.now() - started)
  }
  return { currentVersion, finalVersion: applied.at(-1)?.seq ?? currentVersion, applied }
}

async function applyMigration(connection: Database, migration: Migration, options: MigrationReplayOptions) {
  const sql = fs.readFileSync(migration.sqlPath, 'utf8')
  const contentHash = hashFile(migration.sqlPath)
  const script = migration.scriptPath ? await (options.scriptLoader ?? importScript)(migration.scriptPath) : null
  const { run } = script ?? {}
  if (script && !run) throw new Error(`migration script without run(): ${migration.scriptPath}`)

  // With foreign keys on, a table that is dropped to be rebuilt takes the rows of its child tables along. SQLite
  // ignores the switch inside a transaction.
  connection.pragma('foreign_keys = OFF')
  try {
    connection.exec('BEGIN IMMEDIATE')
    const violationsBefore = countViolations(connection)
    connection.exec(sql)
    await run?.(connection)
    connection
      .prepare("INSERT OR REPLACE INTO migration_meta (key, value) VALUES ('schema_version', ?)")
      .run(String(migration.seq))
    writeMigrationHistory(
      connection,
      migration.seq,
      migration.fileName,
      contentHash,
      options.onMigrationHistoryWriteFailed,
    )
    for (const [reference, count] of countViolations(connection)) {
      if (count > (violationsBefore.get(reference) ?? 0)) {
        throw new Error(`${migration.fileName} leaves rows without their parent: ${reference}`)
      }
    }
    connection.exec('COMMIT')
  } finally {
    if (connection.inTransaction) connection.exec('ROLLBACK')
    connection.pragma('foreign_keys = ON')
  }
}

/** Rows whose parent is missing, counted by "child table → parent table". */
function countViolations(connection: Database): Map<string, number> {
  const counts = new Map<string, number>()
  for (const row of connection.prepare('PRAGMA foreign_key_check').iterate()) {
    const { table, parent } = row as { table: string; parent: string }
    const reference = `${table} → ${parent}`
    counts.set(reference, (counts.get(reference) ?? 0) + 1)
  }
  return counts
}

/** Never fails a migration: the history only serves to notice changed files. */
function writeMigrationHistory(
  connection: Database,
  seq: number,
  fileName: string,
  contentHash: string,
  onFailed?: (failure: HistoryWriteFailure) => void,
): void {
  try {
    connection
      .prepare(
        'INSERT OR REPLACE INTO migration_history (seq, file_name, content_hash, applied_at) VALUES (?, ?, ?, ?)',
      )
      .run(seq, fileName, contentHash, Date.now())
  } catch (error) {
    // The history table itself arrives with a migration.
    if (!/no such table/i.test(errorText(error))) onFailed?.({ seq, fileName, contentHash, error })
  }
}

async function importScript(file: string): Promise<MigrationScript> {
  return (await import(pathToFileURL(file).href)) as MigrationScript
}
