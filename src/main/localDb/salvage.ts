import type { Database, Statement } from 'better-sqlite3'
import Sqlite from 'better-sqlite3'
import { errorText } from '../foundation/errorCode'
import type { Report } from './databaseFiles'
import { closeQuietly } from './dbConnection'
import { repairMessagesFtsRows } from './messageIndexRepair'
import { ordinaryTables } from './soundness'

export interface SalvageReport {
  readonly rows: number
  /** Tables of which some rows could not be read; there the backup's rows stay, too. */
  readonly damagedTables: readonly string[]
}

/** Reads at most this many times into the damaged places of one table. */
const MAX_PROBES = 100_000
/** What belongs to the schema or to an index that stays behind with the damaged file. */
const NOT_SALVAGED = ['migration_meta', 'migration_history', 'messages_fts_rows', 'embedding_jobs']

/**
 * Brings over every row that can still be read in a damaged database. A backup is as old as the last schema change;
 * what the user wrote since is only in the damaged file.
 */
export function salvageRows(connection: Database, damagedPath: string, report: Report): SalvageReport {
  const damaged = new Sqlite(damagedPath, { readonly: true })
  const damagedTables: string[] = []
  let rows = 0
  connection.pragma('foreign_keys = OFF')
  try {
    connection.transaction(() => {
      // The index is built anew afterwards, which is faster than following every row.
      dropTriggers(connection, 'messages')
      for (const table of ordinaryTables(connection).filter((name) => !NOT_SALVAGED.includes(name))) {
        const salvaged = salvageTable(connection, damaged, table, report)
        rows += salvaged.rows
        if (!salvaged.complete) damagedTables.push(table)
      }
    })()
    repairMessagesFtsRows(connection)
  } finally {
    connection.pragma('foreign_keys = ON')
    closeQuietly(damaged)
  }
  report('warn', { event: 'localDb.salvage.done', damagedPath, rows, damagedTables })
  return { rows, damagedTables }
}

function salvageTable(connection: Database, damaged: Database, table: string, report: Report) {
  let columns: string[]
  try {
    const theirs = columnsOf(damaged, table)
    columns = columnsOf(connection, table).filter((name) => theirs.includes(name))
  } catch (error) {
    report('warn', { event: 'localDb.salvage.tableLost', table, error: errorText(error) })
    return { rows: 0, complete: false }
  }
  if (!columns.length) return { rows: 0, complete: true }
  const list = columns.map((name) => `"${name}"`).join(', ')
  const read = damaged
    .prepare(`SELECT rowid, ${list} FROM "${table}" NOT INDEXED WHERE rowid > ? AND rowid <= ? ORDER BY rowid`)
    .raw()
    .safeIntegers()
  const insert = connection.prepare(
    `INSERT OR REPLACE INTO "${table}" (${list}) VALUES (${columns.map(() => '?').join(', ')})`,
  )

  // A table that can be read to its end replaces the backup's rows, so that what the user deleted stays deleted.
  const whole = connection.transaction(() => {
    connection.exec(`DELETE FROM "${table}"`)
    let rows = 0
    for (const [, ...values] of read.iterate(SMALLEST_ROWID, LARGEST_ROWID) as Iterable<unknown[]>) {
      insert.run(...values)
      rows++
    }
    return rows
  })
  try {
    return { rows: whole(), complete: true }
  } catch (error) {
    report('warn', { event: 'localDb.salvage.tableDamaged', table, error: errorText(error) })
    return { rows: readAroundDamage(read, (values) => insert.run(...values)), complete: false }
  }
}

const SMALLEST_ROWID = -(2n ** 63n)
const LARGEST_ROWID = 2n ** 63n - 1n

/** Reads up to a damaged page, halves what lies behind it, and so finds every row on the sound pages. */
function readAroundDamage(read: Statement<unknown[]>, keep: (values: unknown[]) => void): number {
  const ranges: [after: bigint, last: bigint][] = [[0n, LARGEST_ROWID]]
  let rows = 0
  for (let probe = 0; probe < MAX_PROBES; probe++) {
    const range = ranges.pop()
    if (!range) break
    let [after, last] = range
    try {
      for (const [rowid, ...values] of read.iterate(after, last) as Iterable<unknown[]>) {
        keep(values)
        rows++
        after = rowid as bigint
      }
    } catch {
      if (last - after <= 1n) continue
      const middle = (after + last) / 2n
      ranges.push([middle, last], [after, middle])
    }
  }
  return rows
}

function dropTriggers(connection: Database, table: string): void {
  for (const schema of ['main', 'temp']) {
    const triggers = connection
      .prepare(`SELECT name FROM ${schema}.sqlite_master WHERE type = 'trigger' AND tbl_name = ?`)
      .pluck()
      .all(table)
    for (const trigger of triggers) connection.exec(`DROP TRIGGER ${schema}."${trigger}"`)
  }
}

function columnsOf(connection: Database, table: string): string[] {
  return connection.prepare('SELECT name FROM pragma_table_info(?)').pluck().all(table) as string[]
}
