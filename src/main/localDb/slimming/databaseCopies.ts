/*
 * Finds the kept copies of a database by their names, measures them and deletes them on request.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { DatabaseCopies } from '@marnu/maker-shared/channels'
import { fileBytes } from '../databaseFiles'

/** Earlier states that updates, repairs and slimming have kept beside the database. */
function listDatabaseCopies(databasePath: string): readonly string[] {
  const prefix = `${path.basename(databasePath)}.`
  const directory = path.dirname(databasePath)
  // Tested on what follows the database name and a dot. For app.db both app.db.slimming-backup and
  // app.db.slimming-backup-wal match, but app.db-wal does not.
  const kinds = /^(?:bak\.[\dTZ-]+|corrupt-[\dTZ-]+|slimming-backup)(?:-wal|-shm)?$/
  return fs
    .readdirSync(directory)
    .filter((name) => name.startsWith(prefix) && kinds.test(name.slice(prefix.length)))
    .map((name) => path.join(directory, name))
}

export function measureDatabaseCopies(databasePath: string): DatabaseCopies {
  const files = listDatabaseCopies(databasePath)
  // Sidecars add to the bytes but not to the count: a backup with its -wal file is one copy.
  return {
    count: files.filter((file) => !/-(?:wal|shm)$/.test(file)).length,
    bytes: files.reduce((sum, file) => sum + fileBytes(file), 0),
  }
}

/** Answers what is still there. */
export async function removeDatabaseCopies(databasePath: string): Promise<DatabaseCopies> {
  // A file that has meanwhile gone is no error; any other failure ends the loop.
  for (const file of listDatabaseCopies(databasePath)) await fs.promises.rm(file, { force: true })
  return measureDatabaseCopies(databasePath)
}
