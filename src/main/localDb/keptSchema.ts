import fs from 'node:fs'
import { isRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import Sqlite, { type Database } from 'better-sqlite3'
import { errorText } from '../foundation/errorCode'
import type { Report } from './databaseFiles'
import { closeQuietly } from './dbConnection'
import { ordinaryTables } from './soundness'

// SQLite finds every table by a few pages at the beginning of the file. When those are damaged, nothing can be read,
// though all rows may still be there. So what they say is kept beside the database.

export const keptSchemaPath = (dbPath: string) => `${dbPath}.schema.json`

/** Notes where the tables begin. A table stays where it is for as long as it exists. */
export function keepSchema(connection: Database, dbPath: string, report: Report): void {
  const places = connection.prepare(
    `SELECT name, rootpage, sql FROM sqlite_master
     WHERE type = 'table' AND name IN (SELECT value FROM json_each(?)) ORDER BY name`,
  )
  const pageSize = connection.pragma('page_size', { simple: true })
  const text = JSON.stringify({ pageSize, tables: places.all(JSON.stringify(ordinaryTables(connection))) })
  const file = keptSchemaPath(dbPath)
  try {
    if (fs.existsSync(file) && fs.readFileSync(file, 'utf8') === text) return
    fs.writeFileSync(file, text, { mode: 0o600 })
  } catch (error) {
    report('warn', { event: 'localDb.schema.notKept', dbPath, error: errorText(error) })
  }
}

/** Copies a database whose schema can't be read and gives the copy the kept one. False when that doesn't help either. */
export function copyWithKeptSchema(dbPath: string, target: string, report: Report): boolean {
  try {
    const kept = parseJsonRecord(fs.readFileSync(keptSchemaPath(dbPath), 'utf8'))
    const tables = Array.isArray(kept?.tables) ? kept.tables.filter(isRecord) : []
    const firstPage = emptyFirstPage(Number(kept?.pageSize))
    fs.copyFileSync(dbPath, target, fs.constants.COPYFILE_FICLONE)
    if (fs.existsSync(`${dbPath}-wal`)) fs.copyFileSync(`${dbPath}-wal`, `${target}-wal`)
    foldLogIn(target, firstPage)
    overwriteStart(target, firstPage)
    const connection = new Sqlite(target)
    try {
      connection.unsafeMode()
      connection.pragma('writable_schema = ON')
      const insert = connection.prepare(
        `INSERT INTO sqlite_master (type, name, tbl_name, rootpage, sql) VALUES ('table', $name, $name, $rootpage, $sql)`,
      )
      connection.transaction(() => {
        for (const table of tables) insert.run(table)
      })()
    } finally {
      closeQuietly(connection)
    }
    return hasReadableTable(target)
  } catch (error) {
    report('warn', { event: 'localDb.schema.notRestored', dbPath, error: errorText(error) })
    return false
  }
}

/** That of a database without tables. It leaves the length of the file to be looked up. */
function emptyFirstPage(pageSize: number): Buffer {
  const connection = new Sqlite(':memory:')
  try {
    connection.pragma(`page_size = ${pageSize}`)
    connection.pragma('user_version = 1')
    const page = connection.serialize()
    page.writeUInt32BE(0, 28)
    return page
  } finally {
    connection.close()
  }
}

/** The newest rows may still be in the log. SQLite writes them back when the last connection closes. */
function foldLogIn(file: string, firstPage: Buffer): void {
  const withLog = Buffer.from(firstPage)
  withLog.fill(2, 18, 20)
  overwriteStart(file, withLog)
  const connection = new Sqlite(file)
  try {
    connection.pragma('user_version')
  } finally {
    closeQuietly(connection)
  }
  removeLog(file)
}

const removeLog = (file: string) => {
  for (const suffix of ['-wal', '-shm']) fs.rmSync(file + suffix, { force: true })
}

function overwriteStart(file: string, bytes: Buffer): void {
  const handle = fs.openSync(file, 'r+')
  try {
    fs.writeSync(handle, bytes, 0, bytes.length, 0)
  } finally {
    fs.closeSync(handle)
  }
}

function hasReadableTable(file: string): boolean {
  const connection = new Sqlite(file, { readonly: true })
  try {
    return ordinaryTables(connection).some((table) => {
      try {
        return connection.prepare(`SELECT * FROM "${table}" NOT INDEXED LIMIT 1`).get() !== undefined
      } catch {
        return false
      }
    })
  } finally {
    closeQuietly(connection)
  }
}
