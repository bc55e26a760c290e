import Sqlite, { type Database, type Options } from 'better-sqlite3'
import { type Report, restrictDbFilePermissions } from './databaseFiles'
import { ensureCjkFtsTempTriggersInstalled, registerSqlFunctions } from './search'

export interface ConnectionOptions extends Options {
  readonly report?: Report
}

/** Opens a connection with the functions and triggers that every connection of an owner's database needs. */
function createSqliteConnection(dbPath: string, { report, ...options }: ConnectionOptions = {}): Database {
  restrictDbFilePermissions(dbPath, report)
  const connection = new Sqlite(dbPath, options)
  return closeOnFailure(connection, () => {
    restrictDbFilePermissions(dbPath, report)
    registerSqlFunctions(connection)
    ensureCjkFtsTempTriggersInstalled(connection)
  })
}

const START_UP_PRAGMAS = [
  'journal_mode = WAL',
  'foreign_keys = ON',
  'synchronous = NORMAL',
  'temp_store = MEMORY',
  'mmap_size = 268435456',
  'cache_size = -65536',
  'busy_timeout = 5000',
]

/** The connection of whoever reads and writes an owner's database. */
export function openWithPragmas(dbPath: string, options: ConnectionOptions = {}): Database {
  const connection = createSqliteConnection(dbPath, options)
  return closeOnFailure(connection, () => {
    for (const pragma of START_UP_PRAGMAS) connection.pragma(pragma)
    // A change of where temporary tables live takes those that exist away.
    ensureCjkFtsTempTriggersInstalled(connection)
    restrictDbFilePermissions(dbPath, options.report)
  })
}

export function hasTable(connection: Database, name: string): boolean {
  return connection.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?").get(name) !== undefined
}

function closeOnFailure(connection: Database, prepare: () => void): Database {
  try {
    prepare()
    return connection
  } catch (error) {
    closeQuietly(connection)
    throw error
  }
}

export function closeQuietly(connection: Database): void {
  try {
    connection.close()
  } catch {
    // The failure that led here is the one to report.
  }
}
