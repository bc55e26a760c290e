import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { freeBytesOf } from '@marnu/host-files/freeBytes'
import type { Database } from 'better-sqlite3'
import { errorCode, errorText } from '../foundation/errorCode'
import {
  DB_SIDECAR_SUFFIXES,
  databaseBytes,
  fileBytes,
  flushDirectory,
  type Report,
  restrictDbFilePermissions,
} from './databaseFiles'
import { BACKUP_DISK_MARGIN_BYTES, isoBackupTotalBudgetBytes, MAX_ISO_BACKUPS } from './limits'

/** Backups stand beside the database as "<database>.bak.<UTC time>". The newest comes last. */
export function listIsoBackups(dbPath: string): string[] {
  const prefix = `${path.basename(dbPath)}.bak.`
  const directory = path.dirname(dbPath)
  if (!fs.existsSync(directory)) return []
  return fs
    .readdirSync(directory)
    .filter(
      (name) => name.startsWith(prefix) && /^\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z$/.test(name.slice(prefix.length)),
    )
    .sort()
    .map((name) => path.join(directory, name))
}

export function timeStamp(now = new Date()): string {
  return now.toISOString().replace(/[:.]/g, '-')
}

/** Copies the open database. Answers the backup's path, or null when there is none to rely on. */
export async function backupDb(
  connection: Database,
  dbPath: string,
  report: Report,
): Promise<string | 'NO_DB_TO_BACKUP' | null> {
  if (!fs.existsSync(dbPath)) return 'NO_DB_TO_BACKUP'
  const backup = `${dbPath}.bak.${timeStamp()}`
  // Half a copy must never pass for a backup, so it gets its name when it is complete.
  const partial = `${backup}.partial-${randomUUID()}`
  try {
    fs.closeSync(fs.openSync(partial, 'wx', 0o600))
    await connection.backup(partial, { progress: () => 10_000 })
    restrictDbFilePermissions(partial, report)
    fs.renameSync(partial, backup)
    flushDirectory(path.dirname(dbPath))
    return backup
  } catch (error) {
    report('error', { event: '[localDb] backupDb failed', error: errorText(error) })
    removeDatabaseFiles(partial)
    return null
  }
}

export interface BackupBudget {
  readonly maxCount: number
  readonly maxTotalBytes: number
  readonly keepNewest?: boolean
}

/** Deletes backups outside the budget, decided one by one from the newest. Answers what it deleted. */
export function pruneIsoBackupsToBudget(dbPath: string, budget: BackupBudget, report: Report): string[] {
  const { maxCount, maxTotalBytes, keepNewest = true } = budget
  let keptCount = 0
  let keptBytes = 0
  const removed: string[] = []
  for (const [age, backup] of listIsoBackups(dbPath).reverse().entries()) {
    const size = fileBytes(backup)
    if ((age === 0 && keepNewest) || (keptCount < maxCount && keptBytes + size <= maxTotalBytes)) {
      keptCount++
      keptBytes += size
      continue
    }
    try {
      fs.rmSync(backup)
      removed.push(backup)
    } catch (error) {
      report('warn', { event: '[localDb] pruneIsoBackupsToBudget failed for', backup, error: errorText(error) })
    }
  }
  if (removed.length) {
    const names = removed.map((file) => path.basename(file))
    report('warn', {
      event: 'localDb.backup.pruned',
      removedCount: removed.length,
      removed: names,
      keptCount,
      keptBytes,
    })
  }
  return removed
}

export interface DiskShortage {
  readonly freeBytes: number
  readonly neededBytes: number
  readonly directory: string
}

/** Makes room for one more backup. Answers null, or what is missing when the disk stays too full. */
export function prepareBackupDiskSpace(
  dbPath: string,
  report: Report,
  readFreeBytes: (directory: string) => number | null = freeBytesOf,
): DiskShortage | null {
  const size = databaseBytes(dbPath)
  if (size === 0) return null
  removePartialBackups(dbPath)
  const directory = path.dirname(dbPath)
  const maxTotalBytes = Math.max(0, isoBackupTotalBudgetBytes(size) - size)
  pruneIsoBackupsToBudget(dbPath, { maxCount: MAX_ISO_BACKUPS - 1, maxTotalBytes }, report)
  const neededBytes = size + BACKUP_DISK_MARGIN_BYTES
  let freeBytes = readFreeBytes(directory)
  if (freeBytes === null || freeBytes >= neededBytes) return null
  const removed = pruneIsoBackupsToBudget(dbPath, { maxCount: 0, maxTotalBytes: 0 }, report)
  freeBytes = readFreeBytes(directory) ?? freeBytes
  report('warn', { event: 'localDb.migrate.diskLow', neededBytes, freeBytes, removedOldBackups: removed.length })
  return freeBytes < neededBytes ? { freeBytes, neededBytes, directory } : null
}

const FEW_BYTES = 1024 * 1024

/** Whether a write into the directory failed for want of room. SQLite may only see that it came out short. */
export function isDiskFull(error: unknown, directory: string): boolean {
  const code = errorCode(error) ?? ''
  if (code === 'ENOSPC' || code === 'EDQUOT' || code === 'SQLITE_FULL') return true
  return code.startsWith('SQLITE_IOERR') && (freeBytesOf(directory) ?? FEW_BYTES) < FEW_BYTES
}

/** What a crash in the middle of a backup left behind. */
function removePartialBackups(dbPath: string): void {
  const directory = path.dirname(dbPath)
  const prefix = `${path.basename(dbPath)}.bak.`
  for (const name of fs.readdirSync(directory)) {
    if (name.startsWith(prefix) && name.includes('.partial-')) fs.rmSync(path.join(directory, name), { force: true })
  }
}

export function removeDatabaseFiles(dbPath: string): void {
  for (const suffix of ['', ...DB_SIDECAR_SUFFIXES]) fs.rmSync(dbPath + suffix, { force: true })
}
