import fs from 'node:fs'
import type { Database } from 'better-sqlite3'
import { errorCode, errorText } from '../foundation/errorCode'
import { damageMarker, isDamageCode, type Report } from './databaseFiles'
import { openWithPragmas } from './dbConnection'
import { createOperations } from './dbOperations'
import { FLUSH_AFTER_WRITE_MS } from './limits'
import { repairDamagedSearchIndex } from './messageIndexRepair'
import { detectSchemaDriftInDir, pendingMigrations, readSchemaVersion } from './migrationFiles'
import { loadSqliteVec, type VectorStatus } from './vectorExtension'

export interface DatabaseWorkerData {
  readonly userId: string
  readonly dbPath?: string
  readonly migrationsDir?: string
  readonly sqliteVecExtPath?: string
}

export interface DbRequest {
  readonly id: number
  readonly op: string
  readonly args: unknown
}

interface DbFailure {
  readonly message: string
  readonly code?: string
  readonly [field: string]: unknown
}

export type DbReply =
  { readonly id: number; readonly result: unknown } | { readonly id: number; readonly error: DbFailure }

export type DbWorkerEvent =
  | {
      readonly event: 'log'
      readonly payload: { readonly level: 'info' | 'warn'; readonly scope: 'db-worker'; readonly payload: LogRecord }
    }
  | { readonly event: 'vectorStatus'; readonly payload: VectorStatus }
  /** A statement met damage that only a look into the whole file can mend. */
  | { readonly event: 'damaged'; readonly payload: { readonly dbPath: string } }

type LogRecord = { readonly event: string } & Record<string, unknown>

/** Answers the function that serves requests. The first of them opens the database, and nothing here ever migrates it. */
export function createDatabaseWorker(
  data: DatabaseWorkerData,
  post: (message: DbReply | DbWorkerEvent) => void,
): (request: DbRequest) => void {
  let connection: Database | undefined
  let operations: ReturnType<typeof createOperations> = {}
  let failure: DbFailure = { message: 'db worker is not initialized', code: 'INIT_FAILED' }
  let flushTimer: NodeJS.Timeout | undefined

  const log: Report = (level, payload) =>
    post({ event: 'log', payload: { level: level === 'info' ? 'info' : 'warn', scope: 'db-worker', payload } })

  let isBegun = false
  function begin() {
    isBegun = true
    try {
      connection = open(data, log, (status) => post({ event: 'vectorStatus', payload: status }))
      operations = createOperations(connection)
      // "file" also for a database in memory: log readers know no other mode.
      log('info', { event: 'dbWorker.init.ok', runtimeMode: 'file', userId: data.userId, dbPath: data.dbPath })
    } catch (error) {
      failure = describeFailure(error, 'INIT_FAILED')
    }
  }

  /**
   * A commit is in the log at once but on the disk only when the log is flushed, which SQLite may leave for long. Only
   * the log may be opened beside SQLite: closing the database file would drop the locks that protect it.
   */
  function flushSoon(dbPath: string) {
    flushTimer ??= setTimeout(() => {
      flushTimer = undefined
      fs.open(`${dbPath}-wal`, 'r+', (openError, log) => {
        // Without a log everything has been written back.
        if (!openError) fs.fdatasync(log, () => fs.close(log))
      })
    }, FLUSH_AFTER_WRITE_MS)
  }

  /** Every message that is written goes through the search index. A damaged one must not keep it from being stored. */
  function runWithSoundIndex(open: Database, operation: () => unknown): unknown {
    try {
      return operation()
    } catch (error) {
      // What failed was undone, so it can run again.
      if (errorCode(error) !== 'SQLITE_CORRUPT_VTAB' || !repairDamagedSearchIndex(open, log)) throw error
      return operation()
    }
  }

  function markDamaged(dbPath: string, error: unknown) {
    log('warn', { event: 'dbWorker.damaged', dbPath, error: errorText(error) })
    try {
      // At once: the thread may be ended right after the answer.
      fs.writeFileSync(damageMarker(dbPath), '')
      post({ event: 'damaged', payload: { dbPath } })
    } catch {
      // The next statement that meets the damage tries again.
    }
  }

  function close(open: Database) {
    clearTimeout(flushTimer)
    open.close()
    connection = undefined
    failure = { message: 'db worker is not initialized', code: 'INIT_FAILED' }
  }

  return ({ id, op, args }) => {
    if (!isBegun && op !== 'closeDb') begin()
    if (!connection) return post({ id, error: failure })
    try {
      if (op === 'sleep') {
        const ms = Number((args as { ms?: unknown } | undefined)?.ms) || 0
        setTimeout(() => post({ id, result: { slept: ms } }), ms)
        return
      }
      if (op === 'closeDb') return post({ id, result: close(connection) })
      if (op === 'echoTransfer') {
        const buffer = (args as { buffer?: ArrayBuffer } | undefined)?.buffer
        return post({ id, result: { byteLength: buffer?.byteLength ?? 0 } })
      }
      const operation = Object.hasOwn(operations, op) ? operations[op] : undefined
      if (!operation) return post({ id, error: { message: `unknown op: ${op}`, code: 'UNKNOWN_OP' } })
      post({ id, result: runWithSoundIndex(connection, () => operation(args)) })
      // Any statement may have written; flushing a log that nothing was added to costs nothing.
      if (data.dbPath) flushSoon(data.dbPath)
    } catch (error) {
      if (data.dbPath && isDamageCode(errorCode(error))) markDamaged(data.dbPath, error)
      post({ id, error: describeFailure(error) })
    }
  }
}

function open(data: DatabaseWorkerData, log: Report, onVectorStatus: (status: VectorStatus) => void): Database {
  const connection = openWithPragmas(data.dbPath || ':memory:', { report: log })
  if (!data.dbPath) return connection
  try {
    const status = loadSqliteVec(connection, data.sqliteVecExtPath)
    log(status.loaded ? 'info' : 'warn', { event: 'dbWorker.sqliteVec', dbPath: data.dbPath, ...status })
    onVectorStatus(status)
    refusePendingMigrations(connection, data, log)
    const drift = detectSchemaDriftInDir(connection, data.migrationsDir ?? '', log)
    log(drift.status === 'clean' ? 'info' : 'warn', {
      event: 'dbWorker.schemaDrift',
      dbPath: data.dbPath,
      status: drift.status,
      entryCount: drift.entries.length,
    })
    return connection
  } catch (error) {
    connection.close()
    throw error
  }
}

function refusePendingMigrations(connection: Database, { dbPath, migrationsDir }: DatabaseWorkerData, log: Report) {
  if (!migrationsDir || !fs.existsSync(migrationsDir)) {
    throw Object.assign(new Error(`migrations directory missing: ${migrationsDir}`), { code: 'MIGRATION_DIR_MISSING' })
  }
  const currentVersion = readSchemaVersion(connection)
  const pending = pendingMigrations(migrationsDir, currentVersion).map(({ seq, fileName }) => ({ seq, fileName }))
  log('info', {
    event: 'dbWorker.migrate.scan',
    dbPath,
    migrationsDir,
    currentVersion,
    pendingCount: pending.length,
  })
  if (!pending.length) return
  const message = `db worker found ${pending.length} pending migration(s); call localDb.ensureReady before createDbClient`
  throw Object.assign(new Error(message), { code: 'MIGRATION_REQUIRED', pending })
}

function describeFailure(error: unknown, fallbackCode?: string): DbFailure {
  const code = errorCode(error) ?? fallbackCode
  const pending = (error as { pending?: unknown } | null)?.pending
  return { message: errorText(error), ...(code && { code }), ...(pending !== undefined && { pending }) }
}
