import fs from 'node:fs'
import path from 'node:path'
import Sqlite from 'better-sqlite3'
import { DB_SIDECAR_SUFFIXES, flushDirectory, flushFile } from '../databaseFiles'
import { assertTablesSound } from '../soundness'
import { failingWith } from './slimmingErrors'
import type { MaintenancePaths } from './slimmingPaths'

/**
 * Puts the new database in the place of the old one, which stays beside it. One rename does it, so at every moment there
 * is a whole database under the name. The log of the old one has been written back, and nobody has it open.
 */
export function replaceDatabaseWithWorkCopy({ database, work, rollback }: MaintenancePaths): Promise<void> {
  return failingWith('replacement-failed', 'database replacement failed', () => {
    fs.rmSync(rollback, { force: true })
    keepAside(database, rollback)
    for (const suffix of DB_SIDECAR_SUFFIXES) fs.rmSync(database + suffix, { force: true })
    fs.renameSync(work, database)
    flushDirectory(path.dirname(database))
  })
}

/** Not every file system has hard links. */
function keepAside(database: string, rollback: string): void {
  try {
    fs.linkSync(database, rollback)
  } catch {
    fs.copyFileSync(database, rollback, fs.constants.COPYFILE_EXCL | fs.constants.COPYFILE_FICLONE)
    flushFile(rollback)
  }
}

/** The new database can't be used after all. Answers whether the old one is in its place again. */
export function rollbackDatabaseReplacement({ database, rollback }: MaintenancePaths): boolean {
  try {
    if (fs.existsSync(rollback)) {
      for (const suffix of DB_SIDECAR_SUFFIXES) fs.rmSync(database + suffix, { force: true })
      fs.renameSync(rollback, database)
      flushDirectory(path.dirname(database))
    }
    assertSoundFile(database)
    return true
  } catch {
    return false
  }
}

/** Reads all of its tables. */
export function assertSoundFile(file: string): void {
  const connection = new Sqlite(file, { readonly: true, fileMustExist: true })
  try {
    assertTablesSound(connection)
  } finally {
    connection.close()
  }
}
