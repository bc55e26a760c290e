/*
 * Reads the numbered SQL files of a folder and sets them against what a database says was applied.
 * The replay takes its list, its starting version and its hashes from here, while the drift check
 * later hashes the same files again and compares them with the recorded values. Nothing here
 * writes to the database or the folder.
 */
import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { Database } from 'better-sqlite3'
import { errorText } from '../foundation/errorCode'
import type { Report } from './databaseFiles'
import { hasTable } from './dbConnection'

export interface Migration {
  readonly seq: number
  readonly fileName: string
  readonly sqlPath: string
}

/** Every migration of a directory in its order. A number that two files share is a fault of the build. */
export function listMigrations(migrationsDir: string): Migration[] {
  // Four padded digits make the order of the names the order of the numbers: "0010_b.sql" comes
  // after "0009_a.sql" and gets seq 10. A name of another shape is passed over without an error.
  const migrations = fs
    .readdirSync(migrationsDir)
    .filter((name) => /^\d{4}_.+\.sql$/.test(name))
    .sort()
    .map((fileName) => ({
      seq: Number(fileName.slice(0, 4)),
      fileName,
      sqlPath: path.join(migrationsDir, fileName),
    }))
  // After sorting, files with one number are neighbours, so looking at the previous entry is
  // enough. The first entry has none and can't match.
  const twin = migrations.find((migration, index) => migrations[index - 1]?.seq === migration.seq)
  if (twin) throw new Error(`two migrations have the number of ${twin.fileName}`)
  return migrations
}

export function pendingMigrations(migrationsDir: string, currentVersion: number): Migration[] {
  return listMigrations(migrationsDir).filter((migration) => migration.seq > currentVersion)
}

/** The number of the last applied migration; -1 before the first. */
export function readSchemaVersion(connection: Database): number {
  // Not 0, since a file that starts with "0000" has that number and must still count as pending.
  if (!hasTable(connection, 'migration_meta')) return -1
  const value = connection.prepare("SELECT value FROM migration_meta WHERE key = 'schema_version'").pluck().get()
  return value === undefined ? -1 : Number(value)
}

/**
 * Takes the raw bytes, so even a changed line ending gives another hash.
 */
export function hashFile(file: string): string {
  return createHash('sha256').update(fs.readFileSync(file)).digest('hex')
}

export interface MigrationFileDrift {
  readonly status: 'clean' | 'drifted' | 'unknown'
  readonly entries: readonly {
    readonly seq: number
    readonly fileName: string
    readonly recordedHash: string
    /**
     * Null only for a file that is gone.
     */
    readonly currentHash: string | null
    readonly kind: 'missing' | 'drifted'
  }[]
}

/** Compares the migration files with what was applied. A difference is reported, never repaired. */
export function detectSchemaDriftInDir(
  connection: Database,
  migrationsDir: string,
  report: Report,
): MigrationFileDrift {
  if (!hasTable(connection, 'migration_history')) return { status: 'unknown', entries: [] }
  let applied: { seq: number; fileName: string; recordedHash: string }[]
  try {
    applied = connection
      .prepare('SELECT seq, file_name AS fileName, content_hash AS recordedHash FROM migration_history ORDER BY seq')
      .all() as typeof applied
  } catch (error) {
    report('warn', { event: 'dbWorker.schemaDrift.queryFailed', error: errorText(error) })
    return { status: 'unknown', entries: [] }
  }
  // A file that is there but can't be hashed makes no entry, yet "clean" must not be claimed then.
  let allHashed = true
  const entries = applied.flatMap((row): MigrationFileDrift['entries'][number][] => {
    const file = path.join(migrationsDir, row.fileName)
    if (!fs.existsSync(file)) return [{ ...row, currentHash: null, kind: 'missing' }]
    try {
      const currentHash = hashFile(file)
      return currentHash === row.recordedHash ? [] : [{ ...row, currentHash, kind: 'drifted' }]
    } catch (error) {
      allHashed = false
      report('warn', { event: 'dbWorker.schemaDrift.hashFailed', fileName: row.fileName, error: errorText(error) })
      return []
    }
  })
  // A proven difference outweighs an unreadable file: one of each gives "drifted", the unreadable
  // one alone "unknown".
  return { status: entries.length ? 'drifted' : allHashed ? 'clean' : 'unknown', entries }
}
