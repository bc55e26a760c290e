/*
 * Carries out orders on SQLite files and answers each with a result or a failure, never with a
 * throw. An order is looked up by its op, its database is opened or taken from the open ones, and
 * its growth is limited before statements run. Single statements, batches and migrations all go
 * through the same gate, parameter check and size limits. The map of open databases is the only
 * state kept between orders.
 */
import path from 'node:path'
import { recordsIn } from '@marnu/maker-shared/records'
import Sqlite, { type Database } from 'better-sqlite3'
import { errorCode, errorText } from '../../../foundation/errorCode'
import { gateSqlStatement } from './gate'
import { MAX_ANSWER_CHARS, MAX_OPEN_DATABASES, MAX_ROWS, MAX_SQLITE_HEAP_BYTES, MAX_STATEMENTS } from './limits'
import { normalizeParameters, readable } from './parameters'

export interface DatabaseOrder {
  readonly id: number
  readonly op: string
  readonly dbPath: string
  /** How much it may grow by this. */
  readonly roomBytes: number
  readonly sql?: unknown
  readonly params?: unknown
  readonly statements?: unknown
  readonly targetVersion?: unknown
  readonly steps?: unknown
  readonly destAbs?: string
}

export type DatabaseAnswer =
  | ({ readonly ok: true } & Readonly<Record<string, unknown>>)
  | { readonly ok: false; readonly code: 'DB_ERROR' | 'DISK_FULL'; readonly message: string }

/** Works on the databases of one plug-in. Each text is one statement: nothing else can stand behind it. */
export function createDatabaseWork() {
  const open = new Map<string, Database>()

  // A database stays open for later orders. At the limit the one opened first is closed, even if
  // it was used just now, because a Map keeps the order of insertion.
  function find(dbPath: string): Database {
    const known = open.get(dbPath)
    if (known?.open) return known
    const oldest = open.keys().next().value
    if (open.size >= MAX_OPEN_DATABASES && oldest !== undefined) close(oldest)
    // The timeout is in milliseconds: a locked database is waited for that long before the
    // statement fails.
    const db = new Sqlite(dbPath, { timeout: 5000 })
    db.pragma(`hard_heap_limit = ${MAX_SQLITE_HEAP_BYTES}`)
    db.pragma('temp_store = MEMORY')
    db.pragma('trusted_schema = OFF')
    db.pragma('foreign_keys = ON')
    // SQLite's own takes an address in memory as a parameter, and so would run any code.
    db.function('fts3_tokenizer', (_name) => null)
    // SQLite tells functions apart by their number of arguments, and better-sqlite3 takes that
    // number from the function's length. So both forms are replaced, and the unused parameters
    // must stay.
    db.function('fts3_tokenizer', (_name, _address) => null)
    open.set(dbPath, db)
    return db
  }

  function close(dbPath: string): boolean {
    const db = open.get(dbPath)
    open.delete(dbPath)
    db?.close()
    return db !== undefined
  }

  /** On a full disk it can still be read, and made smaller. */
  function limitGrowth(db: Database, roomBytes: number): void {
    // Counted anew for each order, since the file may have grown. With 10 pages of 4096 bytes and
    // room for 10000, two more fit and the limit is 12; with no room it stays at 10, and pages
    // freed inside the file can still be used.
    const pages = Number(db.pragma('page_count', { simple: true }))
    const more = Math.floor(Math.max(0, roomBytes) / Number(db.pragma('page_size', { simple: true })))
    // A new database has 0 pages, and without room the sum would be 0, which SQLite doesn't take
    // as a limit. Hence at least 1.
    db.pragma(`max_page_count = ${Math.min(pages + more, 4_294_967_294) || 1}`)
  }

  const work: Readonly<Record<string, (order: DatabaseOrder) => object | Promise<object>>> = {
    open: ({ dbPath }) => ({ opened: find(dbPath).open }),
    close: ({ dbPath }) => ({ closed: close(dbPath) }),
    closeAll() {
      // Goes over a copy of the keys, since close removes entries from the map.
      for (const dbPath of [...open.keys()]) close(dbPath)
      return { closedAll: true }
    },
    exec({ dbPath, sql, params, roomBytes }) {
      const db = find(dbPath)
      limitGrowth(db, roomBytes)
      return run(db, { sql, params })
    },
    batch({ dbPath, statements, roomBytes }) {
      const db = find(dbPath)
      limitGrowth(db, roomBytes)
      // In one transaction: if any statement fails or is refused, the earlier ones are rolled back
      // as well.
      return { results: db.transaction(() => runAll(db, statements))() }
    },
    migrate({ dbPath, targetVersion, steps, roomBytes }) {
      const db = find(dbPath)
      limitGrowth(db, roomBytes)
      return migrate(db, targetVersion, steps)
    },
    async backup({ dbPath, destAbs = '' }) {
      await find(dbPath).backup(destAbs)
      return { name: path.basename(destAbs) }
    },
    check({ dbPath }) {
      // SQLite reports at most 20 problems here, or a single row 'ok' for a sound database. The
      // values are taken whatever the column is called.
      const found = find(dbPath).pragma('integrity_check(20)', { simple: false }) as readonly object[]
      const problems = found.flatMap((row) => Object.values(row)).filter((text) => text !== 'ok')
      return { healthy: problems.length === 0, problems }
    },
    userVersion: ({ dbPath }) => ({ version: versionOf(find(dbPath)) }),
  }

  return async (order: DatabaseOrder): Promise<DatabaseAnswer> => {
    try {
      // Only own keys count, so an op such as 'constructor' isn't found on the prototype.
      if (!Object.hasOwn(work, order.op)) throw new Error(`未知 op:${order.op}`)
      // The await serves plain and asynchronous work alike, and keeps a failed backup inside this
      // try.
      return { ok: true, ...(await work[order.op]?.(order)) }
    } catch (error) {
      if (errorCode(error) !== 'SQLITE_FULL') return { ok: false, code: 'DB_ERROR', message: errorText(error) }
      const message = '磁盘剩余空间低于保留水位,数据库写入已暂停;请清理磁盘或迁移 Library'
      return { ok: false, code: 'DISK_FULL', message }
    }
  }
}

const versionOf = (db: Database) => Number(db.pragma('user_version', { simple: true }))

function run(db: Database, { sql, params }: { readonly sql?: unknown; readonly params?: unknown }): object {
  // Before prepare, so a refused kind of statement never reaches SQLite.
  const gate = gateSqlStatement(sql)
  if (!gate.ok) throw new Error(gate.reason)
  const given = normalizeParameters(params)
  if (!given.ok) throw new Error(given.reason)
  const statement = db.prepare(String(sql))
  // True for whatever returns rows, which includes an INSERT with RETURNING, not just SELECT.
  if (!statement.reader) {
    const { changes, lastInsertRowid } = statement.run(...given.args)
    return { changes, lastInsertRowid: Number(lastInsertRowid) }
  }
  const rows: object[] = []
  let size = 0
  // Row by row instead of all at once, so a huge result stops at the limit and never fills the
  // memory.
  for (const row of statement.iterate(...given.args)) {
    const entry = Object.fromEntries(Object.entries(row as object).map(([name, value]) => [name, readable(value)]))
    size += JSON.stringify(entry).length
    // Checked before the row is added: exactly MAX_ROWS rows pass, and one more fails the whole
    // request instead of cutting the result short.
    if (rows.length >= MAX_ROWS || size > MAX_ANSWER_CHARS) throw new Error('结果过大;请用 LIMIT 分页')
    rows.push(entry)
  }
  return { rows }
}

function runAll(db: Database, statements: unknown): object[] {
  if (!Array.isArray(statements) || statements.length > MAX_STATEMENTS) {
    throw new Error(`statements 必须是至多 ${MAX_STATEMENTS} 条语句的数组`)
  }
  // A bare string is a statement without parameters. An entry that is no record becomes an empty
  // one, which the gate refuses, so the batch fails instead of skipping it.
  return statements.map((one) => run(db, typeof one === 'string' ? { sql: one } : (recordsIn([one])[0] ?? {})))
}

/** All steps above the version that it has, or none of them. */
function migrate(db: Database, target: unknown, steps: unknown): object {
  // The upper bound is that of a signed 32-bit number, which is how SQLite stores user_version.
  if (!Number.isInteger(target) || Number(target) < 0 || Number(target) > 2 ** 31 - 1) {
    throw new Error('targetVersion 必须是非负整数')
  }
  const from = versionOf(db)
  if (from > Number(target)) throw new Error(`数据库版本 ${from} 高于 targetVersion ${target}`)
  // At version 2 with target 4, steps 1, 3, 4 and 5 leave 3 and 4. A step without a numeric
  // version compares as NaN and is left out.
  const wanted = recordsIn(steps).filter(({ version }) => Number(version) > from && Number(version) <= Number(target))
  // The steps run by ascending version, in whatever order they were given.
  db.transaction(() => {
    for (const { statements } of wanted.toSorted((a, b) => Number(a.version) - Number(b.version)))
      runAll(db, statements)
    db.pragma(`user_version = ${Number(target)}`)
  })()
  return { from, version: Number(target), applied: wanted.length }
}
