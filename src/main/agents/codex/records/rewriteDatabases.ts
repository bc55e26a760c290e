import Sqlite from 'better-sqlite3'

/** A process of Codex may be writing. */
const WAIT_MS = 10_000

/** What is deleted from a database stands in its file until something else takes the place. */
export function rewriteDatabases(files: readonly string[]): void {
  for (const file of files) {
    const database = new Sqlite(file, { fileMustExist: true, timeout: WAIT_MS })
    try {
      database.exec('VACUUM')
      database.pragma('wal_checkpoint(TRUNCATE)')
    } finally {
      database.close()
    }
  }
}
