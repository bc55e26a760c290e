import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { SlimmingPhase, SlimmingProgress } from '@marnu/maker-shared/channels'
import Sqlite, { type Database } from 'better-sqlite3'
import { errorCode, errorText } from '../../foundation/errorCode'
import { ownProcessStartIdentity } from '../../foundation/processIdentity'
import { isDiskFull, removeDatabaseFiles, timeStamp } from '../backups'
import {
  DB_SIDECAR_SUFFIXES,
  damageMarker,
  databaseBytes,
  flushDirectory,
  flushFile,
  isDamageCode,
  type Report,
} from '../databaseFiles'
import { closeQuietly, openWithPragmas } from '../dbConnection'
import { acquireSchemaStartupLease, releaseSchemaLease } from '../schemaLease'
import { assertTablesSound } from '../soundness'
import { recordSlimmingBackupRetention } from './backupIndex'
import { assertSlimmingDiskSpace } from './diskSpace'
import { removeTasks } from './removeTasks'
import { assertSoundFile, replaceDatabaseWithWorkCopy, rollbackDatabaseReplacement } from './replace'
import { DbSlimmingMaintenanceError, failingWith } from './slimmingErrors'
import { type MaintenancePaths, maintenancePaths, removeRunFiles } from './slimmingPaths'
import {
  type DbSlimmingRequest,
  type DbSlimmingResultRecord,
  failedResult,
  type SlimmingState,
  writeSlimmingState,
} from './slimmingRecords'

const PAGES_AT_ONCE = 4096

export interface SlimmingHooks {
  /** Loads vector search on the connection, where there is one. */
  readonly loadVectorExtension: (connection: Database) => void
  readonly onProgress: (progress: SlimmingProgress) => void
  /** Resolves with the host's go-ahead. From then on nothing can be cancelled. */
  readonly beforeReplacement: () => Promise<void>
  readonly log: Report
  readonly inUseWaitMs?: number
}

/**
 * Makes the database smaller, or ends what a killed run has begun: one that had the new database in its place is
 * finished, any other is undone. All work is done on copies until the last moment.
 */
export async function runSlimming(state: SlimmingState, hooks: SlimmingHooks): Promise<DbSlimmingResultRecord> {
  const { request } = state
  const paths = maintenancePaths(request)
  const lease = await acquireSchemaStartupLease({
    dbPath: request.databasePath,
    token: randomUUID(),
    passive: false,
    // A reader could not keep others from writing.
    isUsableAsItIs: () => false,
    inUseWaitMs: hooks.inUseWaitMs,
  })
  if (!lease.acquired && state.phase !== 'scheduled') throw new Error(`the database is ${lease.reason}`)
  let result: DbSlimmingResultRecord
  if (lease.acquired) {
    try {
      result = await (state.phase === 'scheduled' ? slim(request, paths, hooks) : settle(state, paths, hooks))
    } catch (error) {
      result = undo(error, request, paths, hooks)
    } finally {
      releaseSchemaLease(lease.lease)
    }
  } else result = failedResult(request, 'database-in-use', true)
  await writeSlimmingState({ phase: 'done', request, result })
  return result
}

async function slim(request: DbSlimmingRequest, paths: MaintenancePaths, hooks: SlimmingHooks) {
  const tell = (phase: SlimmingPhase, progress = 0) =>
    hooks.onProgress({ phase, progress, cancellable: phase !== 'finalizing' })
  const worker = { pid: process.pid, startIdentity: await ownProcessStartIdentity() }
  tell('preparing')
  removeRunFiles(paths)
  assertSlimmingDiskSpace(paths, request)
  await writeSlimmingState({ phase: 'working', request, worker })
  const source = await openSlimmingSourceDatabase(paths.database)
  try {
    if (paths.backupCandidate) await createCustomDirectoryBackup(source, paths, (done) => tell('backing-up', done))
    tell('copying')
    await failingWith('cleanup-failed', 'the database could not be copied', () =>
      copyDatabase(source, paths.copy, (done) => tell('copying', done)),
    )
  } finally {
    closeQuietly(source)
  }
  await failingWith('cleanup-failed', 'the tasks could not be removed', () => {
    tell('cleaning')
    const copy = openWithPragmas(paths.copy)
    try {
      hooks.loadVectorExtension(copy)
      // Nobody needs a copy that was not finished, so nothing has to be written twice.
      copy.unsafeMode()
      for (const mode of ['DELETE', 'OFF']) copy.pragma(`journal_mode = ${mode}`)
      copy.pragma('synchronous = OFF')
      copy.transaction(() => removeTasks(copy, request))()
      copy.exec("INSERT INTO messages_fts (messages_fts) VALUES ('optimize')")
      tell('compacting')
      fs.closeSync(fs.openSync(paths.work, 'w', 0o600))
      copy.prepare('VACUUM INTO ?').run(paths.work)
    } finally {
      closeQuietly(copy)
    }
    removeDatabaseFiles(paths.copy)
  })
  tell('verifying')
  await failingWith('integrity-check-failed', 'the smaller database is not sound', () => {
    assertSoundFile(paths.work)
    flushFile(paths.work)
    flushDirectory(path.dirname(paths.work))
  })
  await hooks.beforeReplacement()
  tell('finalizing')
  await writeSlimmingState({ phase: 'replacing', request, worker })
  await replaceDatabaseWithWorkCopy(paths)
  return await finish(request, paths, hooks)
}

async function openSlimmingSourceDatabase(file: string): Promise<Database> {
  const connection = await failingWith(
    'cleanup-failed',
    'source database could not be opened',
    () => new Sqlite(file, { fileMustExist: true }),
  )
  try {
    connection.pragma('busy_timeout = 5000')
    connection.pragma('wal_checkpoint(TRUNCATE)')
    assertTablesSound(connection)
    flushFile(file)
    return connection
  } catch (error) {
    closeQuietly(connection)
    throw new DbSlimmingMaintenanceError('integrity-check-failed', 'source database is invalid', error)
  }
}

async function copyDatabase(source: Database, target: string, onProgress: (done: number) => void): Promise<void> {
  fs.closeSync(fs.openSync(target, 'w', 0o600))
  await source.backup(target, {
    progress({ totalPages, remainingPages }) {
      onProgress(totalPages ? 1 - remainingPages / totalPages : 0)
      return PAGES_AT_ONCE
    },
  })
}

/** The last backup there goes when the new one is complete. */
function createCustomDirectoryBackup(
  source: Database,
  { backupCandidate = '', backupFinal = '' }: MaintenancePaths,
  onProgress: (done: number) => void,
): Promise<void> {
  return failingWith('backup-failed', 'database backup failed', async () => {
    removeDatabaseFiles(backupCandidate)
    await copyDatabase(source, backupCandidate, onProgress)
    assertSoundFile(backupCandidate)
    flushFile(backupCandidate)
    nameBackup(backupCandidate, backupFinal)
  })
}

function nameBackup(complete: string, backupFinal: string): void {
  // SQLite would replay a log that belongs to the backup before.
  for (const suffix of DB_SIDECAR_SUFFIXES) fs.rmSync(backupFinal + suffix, { force: true })
  fs.renameSync(complete, backupFinal)
  flushDirectory(path.dirname(backupFinal))
}

/** The new database is in its place. Until the old one has another name, everything can still be undone. */
async function finish(
  request: DbSlimmingRequest,
  paths: MaintenancePaths,
  { log }: SlimmingHooks,
): Promise<DbSlimmingResultRecord> {
  const { database, rollback, backupFinal, backupLocation, backupCandidate } = paths
  // It was read to its end before. This tells whether it can be opened where it is now.
  openWithPragmas(database, { fileMustExist: true }).close()
  if (backupFinal) {
    await failingWith('backup-failed', 'the old database could not be kept as a backup', () => {
      if (!backupCandidate && fs.existsSync(rollback)) nameBackup(rollback, backupFinal)
    })
    try {
      recordSlimmingBackupRetention(request.userDataDir, request.ownerId, backupFinal)
    } catch (error) {
      log('warn', { event: 'dbSlimming.earlierBackupsStay', error: errorText(error) })
    }
  }
  removeRunFiles(paths)
  const afterBytes = databaseBytes(database)
  const { id, ownerId, archiveAgeMonths, deletedTaskCount, archivedTaskCount, messageCount, beforeBytes } = request
  log('info', { event: 'dbSlimming.completed', beforeBytes, afterBytes })
  return {
    status: 'completed',
    id,
    ownerId,
    archiveAgeMonths,
    finishedAt: Date.now(),
    activeTaskCount: request.activeTaskCount ?? 0,
    deletedTaskCount,
    archivedTaskCount,
    messageCount,
    beforeBytes,
    afterBytes,
    reclaimedBytes: Math.max(0, beforeBytes - afterBytes),
    backupCreated: request.backupEnabled,
    ...(backupFinal && { backupLocation, backupPath: backupFinal }),
  }
}

/** An earlier run was killed. Its work copy is gone only when it has become the database. */
async function settle(state: SlimmingState, paths: MaintenancePaths, hooks: SlimmingHooks) {
  if (state.phase === 'replacing' && !fs.existsSync(paths.work)) return finish(state.request, paths, hooks)
  throw new DbSlimmingMaintenanceError('interrupted', 'the app ended in the middle')
}

function undo(
  error: unknown,
  request: DbSlimmingRequest,
  paths: MaintenancePaths,
  { log }: SlimmingHooks,
): DbSlimmingResultRecord {
  const { database, rollback, work } = paths
  const [code, cause] =
    error instanceof DbSlimmingMaintenanceError
      ? ([error.code, error.cause ?? error] as const)
      : (['cleanup-failed', error] as const)
  const reason = isDiskFull(cause, path.dirname(database)) ? 'insufficient-space' : code
  // Before the swap, what was put aside may be half a copy.
  const isSwapped = fs.existsSync(rollback) && !fs.existsSync(work)
  const isRestored = !isSwapped || rollbackDatabaseReplacement(paths)
  log(isRestored ? 'warn' : 'error', { event: 'dbSlimming.failed', reason, error: errorText(error), isRestored })
  // The start that follows repairs the database from its backups. One of them is what could not be put back.
  if (!isRestored && fs.existsSync(rollback)) fs.renameSync(rollback, `${database}.bak.${timeStamp()}`)
  if (!isRestored || isDamageCode(errorCode(cause))) fs.writeFileSync(damageMarker(database), '')
  removeRunFiles(paths)
  return failedResult(request, reason, isRestored)
}
