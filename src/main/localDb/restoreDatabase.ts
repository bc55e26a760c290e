import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import Sqlite, { type Database } from 'better-sqlite3'
import { errorText } from '../foundation/errorCode'
import { removeDatabaseFiles, timeStamp } from './backups'
import { DB_SIDECAR_SUFFIXES, flushDirectory, flushFile, type Report } from './databaseFiles'
import { assertTablesSound } from './soundness'

/** Copies a backup to a new file and checks the copy. Answers false for a backup that is no good. */
export function copySoundBackup(backupPath: string, target: string, report: Report): boolean {
  try {
    copyDurably(backupPath, target)
  } catch (error) {
    report('warn', { event: '[localDb] tryRestoreFrom copy failed', backupPath, error: errorText(error) })
    return false
  }
  try {
    const connection = new Sqlite(target, { readonly: true })
    try {
      assertTablesSound(connection)
    } finally {
      connection.close()
    }
    return true
  } catch (error) {
    report('warn', { event: '[localDb] tryRestoreFrom probe failed', backupPath, error: errorText(error) })
    removeDatabaseFiles(target)
    return false
  }
}

/** The name under which a complete replacement waits for its place. It is found there again after a crash. */
export const replacementOf = (dbPath: string) => `${dbPath}.recovered`

/** Puts the waiting replacement in the place of a damaged database, which is kept aside. Answers where. */
export function finishReplacement(dbPath: string): string {
  const aside = `${dbPath}.corrupt-${timeStamp()}`
  if (fs.existsSync(dbPath)) linkOrCopy(dbPath, aside)
  // The log goes along: it may hold the newest rows.
  if (fs.existsSync(`${dbPath}-wal`)) fs.renameSync(`${dbPath}-wal`, `${aside}-wal`)
  putInPlace(replacementOf(dbPath), dbPath)
  return aside
}

function linkOrCopy(source: string, target: string): void {
  try {
    fs.linkSync(source, target)
  } catch {
    // Not every file system has hard links.
    copyDurably(source, target)
  }
}

/** Puts the backup back after a migration that failed half-way. */
export function restoreDbFromBackup(
  connection: Database,
  dbPath: string,
  backupPath: string,
  originalError: unknown,
  report: Report,
): void {
  const originalErr = errorText(originalError)
  try {
    connection.close()
  } catch (error) {
    report('warn', { event: '[localDb] migrate rollback: db.close() failed', error: errorText(error) })
  }
  try {
    const copy = `${dbPath}.restore-${randomUUID()}`
    copyDurably(backupPath, copy)
    putInPlace(copy, dbPath)
    report('warn', { event: 'migrate_rollback.ok', backupPath, dbFilePath: dbPath, originalErr })
  } catch (error) {
    const copyErr = errorText(error)
    report('error', {
      event: 'error.migrate_rollback_copy_failed',
      backupPath,
      dbFilePath: dbPath,
      originalErr,
      copyErr,
    })
    throw new RollbackError(`schema migration 失败后的备份回滚也失败：${copyErr}（原始错误：${originalErr}）`)
  }
}

export class RollbackError extends Error {}

function copyDurably(source: string, target: string): void {
  try {
    fs.copyFileSync(source, target, fs.constants.COPYFILE_EXCL | fs.constants.COPYFILE_FICLONE)
    fs.chmodSync(target, 0o600)
    flushFile(target)
  } catch (error) {
    removeDatabaseFiles(target)
    throw error
  }
}

function putInPlace(complete: string, dbPath: string): void {
  // SQLite would replay a log that belongs to the replaced file.
  for (const suffix of DB_SIDECAR_SUFFIXES) fs.rmSync(dbPath + suffix, { force: true })
  fs.renameSync(complete, dbPath)
  removeDatabaseFiles(complete)
  flushDirectory(path.dirname(dbPath))
}
