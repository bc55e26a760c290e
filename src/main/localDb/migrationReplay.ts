import fs from 'node:fs'
import type { Database } from 'better-sqlite3'
import { errorText } from '../foundation/errorCode'
import type { Report } from './databaseFiles'
import { hashFile, listMigrations, type Migration, pendingMigrations, readSchemaVersion } from './migrationFiles'
import { MIGRATION_STEPS, type MigrationStep } from './migrations/steps'

export interface MigrationReplayOptions {
  readonly migrationsDir: string
  readonly currentVersion?: number
  /** The migrations after this one wait. */
  readonly lastSeq?: number
  readonly steps?: Readonly<Record<number, MigrationStep>>
  /** For what the steps have to say. */
  readonly report?: Report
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
  const { migrationsDir, lastSeq = Number.POSITIVE_INFINITY, steps = MIGRATION_STEPS } = options
  const known = new Set(listMigrations(migrationsDir).map(({ seq }) => seq))
  const lost = Object.keys(steps).find((seq) => !known.has(Number(seq)))
  if (lost) throw new Error(`the migration step ${lost} has no SQL file beside it`)
  for (const migration of pendingMigrations(migrationsDir, currentVersion)) {
    if (migration.seq > lastSeq) break
    options.onMigrationStart?.(migration)
    const started = performance.now()
    applyMigration(connection, migration, options)
    applied.push(migration)
    options.onMigrationApplied?.(migration, performance.now() - started)
  }
  return { currentVersion, finalVersion: applied.at(-1)?.seq ?? currentVersion, applied }
}

function applyMigration(connection: Database, migration: Migration, options: MigrationReplayOptions) {
  const sql = fs.readFileSync(migration.sqlPath, 'utf8')
  const contentHash = hashFile(migration.sqlPath)
  const { steps = MIGRATION_STEPS, report = () => {} } = options

  // With foreign keys on, a table that is dropped to be rebuilt takes the rows of its child tables along. SQLite
  // ignores the switch inside a transaction.
  connection.pragma('foreign_keys = OFF')
  try {
    connection.exec('BEGIN IMMEDIATE')
    const violationsBefore = countViolations(connection)
    connection.exec(sql)
    steps[migration.seq]?.(connection, report)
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
