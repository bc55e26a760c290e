/*
 * Brings a local SQLite database to the current schema under a lease that admits one writer at a
 * time. A start-up that gets a reader lease returns at once. A writer finishes an interrupted
 * replacement, migrates, repairs drift and then steps down to a reader lease. Errors with a damage
 * code lead to a rebuild from a backup and salvaged rows, while other errors end as an outcome
 * that is not ready. What one run must tell the next lies in files beside the database, such as
 * the damage marker, a finished replacement and the list of drift repairs that did not help.
 */
import fs from 'node:fs'
import path from 'node:path'
import Sqlite, { type Database } from 'better-sqlite3'
import { errorCode, errorText } from '../foundation/errorCode'
import { prepareModelDefaultsProfile } from './adoption/profileOrigin'
import {
  backupDb,
  type DiskShortage,
  isDiskFull,
  listIsoBackups,
  prepareBackupDiskSpace,
  removeDatabaseFiles,
} from './backups'
import { damageMarker, databaseBytes, flushFile, isDamageCode, type Report } from './databaseFiles'
import { closeQuietly, openWithPragmas } from './dbConnection'
import { copyWithKeptSchema, keepSchema, keptSchemaPath } from './keptSchema'
import { repairDamagedSearchIndex } from './messageIndexRepair'
import { listMigrations, pendingMigrations, readSchemaVersion } from './migrationFiles'
import { runMigrationReplay } from './migrationReplay'
import {
  copySoundBackup,
  finishReplacement,
  RollbackError,
  replacementOf,
  restoreDbFromBackup,
} from './restoreDatabase'
import { type SalvageReport, salvageRows } from './salvage'
import { acquireSchemaStartupLease, downgradeToReader, releaseSchemaLease, type SchemaLease } from './schemaLease'
import { planSchemaDriftRepair, repairSchemaDriftWithBackup } from './schemaRepair'
import { ensureCjkFtsTempTriggersInstalled } from './search'
import { assertTablesSound, damage } from './soundness'
import { initializeTaskTagPresets, repairManagedDialogueWorkspaceSessions } from './startupRepairs'
import type { StartupErrorCode } from './types'

export interface StartupOptions {
  readonly dbPath: string
  readonly migrationsDir: string
  /** Names this start-up in its leases, so that the host can release them when the thread dies. */
  readonly leaseToken: string
  readonly passive?: boolean
  readonly dialogueWorkspaceRoots?: readonly string[]
  readonly writerWaitMs?: number
  readonly inUseWaitMs?: number
}

export type StartupOutcome =
  | {
      readonly ready: true
      readonly lease: SchemaLease
      readonly recovery?: Recovery
      /** A newer version of the app has changed the schema. */
      readonly isFromNewerApp?: boolean
    }
  | {
      readonly ready: false
      readonly code: StartupErrorCode
      readonly detail: string
      readonly shortage?: DiskShortage
      /**
       * Set when a migration failed after a backup had been taken.
       */
      readonly backupPath?: string
    }

/** A damaged database was replaced. */
export interface Recovery extends SalvageReport {
  readonly damagedPath: string
  readonly backupPath: string | null
}

/**
 * Carries a code that is already decided, so `describeFailure` passes it on with its facts instead
 * of classifying the error.
 */
class StartupFailure extends Error {
  constructor(
    readonly code: StartupErrorCode,
    message: string,
    readonly facts: { readonly shortage?: DiskShortage; readonly backupPath?: string } = {},
  ) {
    super(message)
  }
}

/** Brings an owner's database to the schema of this build. Runs in a thread of its own. */
export async function runDatabaseStartup(options: StartupOptions, report: Report): Promise<StartupOutcome> {
  let lease: SchemaLease | undefined
  try {
    assertDirectoryWritable(path.dirname(options.dbPath))
    // Without any migration file this is -1. With 41 as the newest file, a database at 41 or 43 is
    // usable as it is, and after a writer's start 43 also sets `isFromNewerApp`.
    const latestVersion = listMigrations(options.migrationsDir).at(-1)?.seq ?? -1
    const result = await acquireSchemaStartupLease({
      dbPath: options.dbPath,
      token: options.leaseToken,
      passive: options.passive ?? false,
      isUsableAsItIs: () => versionOf(options.dbPath) >= latestVersion,
      writerWaitMs: options.writerWaitMs,
      inUseWaitMs: options.inUseWaitMs,
    })
    if (!result.acquired) {
      throw new StartupFailure(result.reason === 'busy' ? 'DATABASE_BUSY' : 'DATABASE_IN_USE', result.reason)
    }
    lease = result.lease
    if (lease.kind === 'reader') return { ready: true, lease }
    const recovery = await prepareAsWriter(options, report)
    // Read from the file again, because migrations or a recovery may have changed the version
    // since the lease was taken.
    const isFromNewerApp = versionOf(options.dbPath) > latestVersion
    // If stepping down throws, `lease` still holds the writer lease, and the catch block releases
    // that one.
    lease = await downgradeToReader(options.dbPath, lease)
    return { ready: true, lease, ...(recovery && { recovery }), ...(isFromNewerApp && { isFromNewerApp }) }
  } catch (error) {
    if (lease) releaseSchemaLease(lease)
    const failure = describeFailure(error, path.dirname(options.dbPath))
    report('error', {
      event: 'localDb.startup.failed',
      dbPath: options.dbPath,
      code: failure.code,
      error: failure.detail,
    })
    return { ready: false, ...failure }
  }
}

async function prepareAsWriter(options: StartupOptions, report: Report): Promise<Recovery | undefined> {
  const { dbPath } = options
  // A file under this name is complete, since `recover` flushes it before renaming it. An earlier
  // run stopped before putting it in place. This comes before the check for a missing database, so
  // that the check sees the finished state.
  if (fs.existsSync(replacementOf(dbPath))) finishReplacement(dbPath)
  if (!fs.existsSync(dbPath)) prepareModelDefaultsProfile(dbPath)
  try {
    assertUndamaged(dbPath, report)
    await bringUpToDate(dbPath, options, report)
    return undefined
  } catch (error) {
    // Only damage leads to a recovery. A failed migration, a full disk or a missing backup leaves
    // through here with its own code.
    if (!isDamage(error)) throw error
    report('error', { event: 'localDb.damaged', dbPath, error: errorText(error) })
    return await recover(options, error, report)
  }
}

/** A database is only read to its end when something pointed to damage: that takes long for a large one. */
function assertUndamaged(dbPath: string, report: Report): void {
  const isEmpty = fs.existsSync(dbPath) && databaseBytes(dbPath) === 0
  // SQLite takes a file of zero bytes for a valid new database. Without this check the migrations
  // would fill it with empty tables and the backups would go unused. With no backups it passes as
  // new.
  if (isEmpty && listIsoBackups(dbPath).length) throw damage('the file is empty')
  const marker = damageMarker(dbPath)
  if (!fs.existsSync(marker)) return
  if (fs.existsSync(dbPath)) {
    const connection = openWithPragmas(dbPath, { report })
    try {
      assertTablesSound(connection)
      repairDamagedSearchIndex(connection, report)
    } finally {
      closeQuietly(connection)
    }
  }
  // Reached only when both checks passed or the database is gone. When a check throws, the marker
  // stays and the next start checks again.
  fs.rmSync(marker, { force: true })
}

async function bringUpToDate(
  dbPath: string,
  options: StartupOptions,
  report: Report,
  backUp: BackUp = backUpForChange,
): Promise<void> {
  const { migrationsDir } = options
  const connection = openWithPragmas(dbPath, { report })
  try {
    const currentVersion = readSchemaVersion(connection)
    const pending = pendingMigrations(migrationsDir, currentVersion)
    // Migrations come before the drift repair, so that the drift is planned against the migrated
    // schema.
    if (pending.length) await migrate(connection, dbPath, migrationsDir, currentVersion, report, backUp)
    // A newer build may have renamed or dropped what this one would miss.
    const isNewerThanWe = currentVersion > (listMigrations(migrationsDir).at(-1)?.seq ?? -1)
    if (!isNewerThanWe) await repairDrift(connection, dbPath, report, backUp)
    repairManagedDialogueWorkspaceSessions(connection, options.dialogueWorkspaceRoots ?? [])
    initializeTaskTagPresets(connection)
    // Kept only after migrations and repairs, so that the copy shows the finished schema.
    // `recover` falls back on it when the database no longer gives its own.
    keepSchema(connection, dbPath, report)
    ensureCjkFtsTempTriggersInstalled(connection)
  } finally {
    closeQuietly(connection)
  }
}

/** Secures the database before a change. Answers the backup's path, or null where none is needed. */
type BackUp = (connection: Database, dbPath: string, report: Report) => Promise<string | null>

async function migrate(
  connection: Database,
  dbPath: string,
  migrationsDir: string,
  currentVersion: number,
  report: Report,
  backUp: BackUp,
) {
  const backupPath = await backUp(connection, dbPath, report)
  // Decides whether the backup must go back. If the second of three migrations fails, the count is
  // 1 and the backup is restored; if the first fails, it is 0 and the file stays as it is.
  let appliedCount = 0
  try {
    const { finalVersion } = await runMigrationReplay(connection, {
      migrationsDir,
      currentVersion,
      report,
      onMigrationApplied: ({ seq, fileName }, elapsedMs) => {
        appliedCount++
        report('info', { event: 'localDb.migrate.applied', seq, fileName, elapsedMs: Math.round(elapsedMs) })
      },
      onMigrationHistoryWriteFailed: ({ error, ...migration }) =>
        report('warn', { event: 'localDb.migrate.historyWriteFailed', ...migration, error: errorText(error) }),
    })
    report('info', { event: 'localDb.migrate.done', dbPath, currentVersion, finalVersion })
  } catch (error) {
    // While nothing was committed the file is the old one. Putting a copy in its place could only do harm.
    if (backupPath && appliedCount) restoreDbFromBackup(connection, dbPath, backupPath, error, report)
    // Damage must keep its own code, because `prepareAsWriter` starts the recovery by it. Wrapped
    // as `MIGRATION_FAILED` it would end the start-up instead.
    if (isDamage(error) || classify(error, path.dirname(dbPath)) === 'DISK_FULL') throw error
    throw new StartupFailure('MIGRATION_FAILED', errorText(error), backupPath ? { backupPath } : {})
  }
}

const backUpForChange: BackUp = async (connection, dbPath, report) => {
  // A database without a single table holds nothing to lose.
  if (connection.prepare('SELECT 1 FROM sqlite_master LIMIT 1').get() === undefined) return null
  // The copies of a damaged database would in time push out the good ones.
  assertTablesSound(connection)
  const shortage = prepareBackupDiskSpace(dbPath, report)
  // This failure and the next one stop the start-up before the first change to the schema.
  if (shortage) throw new StartupFailure('DISK_FULL', 'no room for a backup', { shortage })
  const backup = await backupDb(connection, dbPath, report)
  if (backup === null) throw new StartupFailure('BACKUP_FAILED', 'the database could not be backed up')
  return backup
}

async function repairDrift(connection: Database, dbPath: string, report: Report, backUp: BackUp): Promise<void> {
  const plan = planSchemaDriftRepair(connection, report)
  const memory = `${dbPath}.unrepaired.json`
  // The statements themselves are compared, so a plan that differs in any of them is tried anew.
  const wanted = JSON.stringify(plan.actions.map((action) => action.ddl))
  // What failed once fails again. Trying it at every start would take a full backup each time.
  if (plan.actions.length && fs.existsSync(memory) && fs.readFileSync(memory, 'utf8') === wanted) return
  const result = await repairSchemaDriftWithBackup(connection, plan, () => backUp(connection, dbPath, report), report)
  // Planning again after the repair shows what it could not mend. If A and B were wanted and only
  // A worked, B is written down, and the next start, which plans just B, skips it. Any other
  // outcome deletes the file, so the next start may try again.
  const remaining = result.outcome === 'applied' ? planSchemaDriftRepair(connection, report).actions : []
  if (remaining.length) fs.writeFileSync(memory, JSON.stringify(remaining.map((action) => action.ddl)), { mode: 0o600 })
  else fs.rmSync(memory, { force: true })
}

/**
 * Builds a replacement from the newest sound backup, or from nothing, and from every row that the damaged file still
 * gives. The damaged file stays in its place until the replacement is complete, and beside it afterwards.
 */
async function recover(options: StartupOptions, cause: unknown, report: Report): Promise<Recovery> {
  const { dbPath } = options
  const workPath = `${dbPath}.recovering`
  removeDatabaseFiles(workPath)
  // Goes from the newest backup to the oldest and stops at the first that could be copied to
  // `workPath`. If none could, the path stays undefined and the migrations build the schema from
  // nothing.
  const backupPath = listIsoBackups(dbPath)
    .reverse()
    .find((backup) => copySoundBackup(backup, workPath, report))
  const readablePath = `${dbPath}.readable`
  removeDatabaseFiles(readablePath)
  try {
    const isSchemaLost = !isReadable(dbPath)
    const isSchemaKept = isSchemaLost && copyWithKeptSchema(dbPath, readablePath, report)
    // Gives up only when all three sources fail: the file's own schema, the kept one and every
    // backup. Nothing has touched the damaged file by then.
    if (isSchemaLost && !isSchemaKept && !backupPath) throw new StartupFailure('DATABASE_DAMAGED', errorText(cause))
    // The work copy needs the current schema before the salvaged rows go in. It gets no backup of
    // its own, since it can be built again.
    await bringUpToDate(workPath, options, report, async () => null)
    const connection = openWithPragmas(workPath, { report })
    let salvaged: SalvageReport
    try {
      salvaged = salvageRows(connection, isSchemaKept ? readablePath : dbPath, report)
      // Moves everything from the write-ahead log into the main file. Only that file is renamed
      // below, so rows still in the log would be lost.
      connection.pragma('wal_checkpoint(TRUNCATE)')
    } finally {
      closeQuietly(connection)
    }
    flushFile(workPath)
    // The new name says that the replacement is complete, hence the flush before it. If the
    // process dies after this line, the next writer finishes the work.
    fs.renameSync(workPath, replacementOf(dbPath))
    const damagedPath = finishReplacement(dbPath)
    fs.rmSync(damageMarker(dbPath), { force: true })
    fs.rmSync(keptSchemaPath(dbPath), { force: true })
    // `bringUpToDate` kept the schema beside the work file, so it has to move to the name that
    // belongs to the database.
    if (fs.existsSync(keptSchemaPath(workPath))) fs.renameSync(keptSchemaPath(workPath), keptSchemaPath(dbPath))
    return { damagedPath, backupPath: backupPath ?? null, ...salvaged }
  } finally {
    // After a success the work file has already been renamed; after a failure this clears the
    // half-built copy.
    for (const file of [workPath, readablePath]) removeDatabaseFiles(file)
    fs.rmSync(keptSchemaPath(workPath), { force: true })
  }
}

/**
 * SQLite opens a file without reading it, so damage often shows only at the query. Both steps
 * therefore count, and a file without a single table is unreadable too.
 */
function isReadable(dbPath: string): boolean {
  try {
    const connection = new Sqlite(dbPath, { readonly: true })
    try {
      return connection.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table'").get() !== undefined
    } finally {
      closeQuietly(connection)
    }
  } catch {
    return false
  }
}

function versionOf(dbPath: string): number {
  const connection = new Sqlite(dbPath, { readonly: true, fileMustExist: true })
  try {
    return readSchemaVersion(connection)
  } finally {
    closeQuietly(connection)
  }
}

function isDamage(error: unknown): boolean {
  return isDamageCode(errorCode(error))
}

function assertDirectoryWritable(directory: string): void {
  // Succeeds when the directory exists already. A refusal here or in the next line reaches
  // `classify` as `EACCES`, `EPERM` or `EROFS`.
  fs.mkdirSync(directory, { recursive: true })
  fs.accessSync(directory, fs.constants.W_OK)
}

function describeFailure(error: unknown, directory: string) {
  const detail = errorText(error)
  if (error instanceof StartupFailure) return { code: error.code, detail, ...error.facts }
  if (error instanceof RollbackError) return { code: 'MIGRATION_ROLLBACK_FAILED' as const, detail }
  return { code: classify(error, directory), detail }
}

function classify(error: unknown, directory: string): StartupErrorCode {
  // Asked first, so a full disk wins over whatever code the error carries.
  if (isDiskFull(error, directory)) return 'DISK_FULL'
  const code = errorCode(error) ?? ''
  // Matches only the beginning, so extended codes such as `SQLITE_READONLY_DBMOVED` count as well.
  if (/^(EACCES|EPERM|EROFS|SQLITE_READONLY|SQLITE_CANTOPEN)/.test(code)) return 'DIRECTORY_NOT_WRITABLE'
  if (code.startsWith('SQLITE_BUSY')) return 'DATABASE_BUSY'
  return isDamage(error) ? 'DATABASE_DAMAGED' : 'STARTUP_FAILED'
}
