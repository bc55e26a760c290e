import Sqlite, { type Database, type Options } from 'better-sqlite3'
import { type Report, restrictDbFilePermissions } from './databaseFiles'
import { ensureCjkFtsTempTriggersInstalled, registerSqlFunctions } from './search'

export interface ConnectionOptions extends Options {
  readonly report?: Report
}

const START_UP_PRAGMAS = [
  'journal_mode = WAL',
  'foreign_keys = ON',
  'synchronous = NORMAL',
  'temp_store = MEMORY',
  'mmap_size = 268435456',
  'cache_size = -65536',
  'busy_timeout = 5000',
  // Old words don't stay between the new ones, where that takes no further writing.
  'secure_delete = FAST',
]

/**
 * The connection of whoever reads and writes an owner's database, with the functions and triggers that every one needs.
 */
export function openWithPragmas(dbPath: string, { report, ...options }: ConnectionOptions = {}): Database {
  restrictDbFilePermissions(dbPath, report)
  const connection = new Sqlite(dbPath, options)
  try {
    restrictDbFilePermissions(dbPath, report)
    registerSqlFunctions(connection)
    for (const pragma of START_UP_PRAGMAS) connection.pragma(pragma)
    // Only now: a change of where temporary tables live takes the triggers that exist away.
    ensureCjkFtsTempTriggersInstalled(connection)
    restrictDbFilePermissions(dbPath, report)
    return connection
  } catch (error) {
    closeQuietly(connection)
    throw error
  }
}

export function hasTable(connection: Database, name: string): boolean {
  return connection.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?").get(name) !== undefined
}

export function closeQuietly(connection: Database): void {
  try {
    connection.close()
  } catch {
    // The failure that led here is the one to report.
  }
}
