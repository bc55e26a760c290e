import fs from 'node:fs'
import path from 'node:path'
import { BRAND_IDENTITY } from '@marnu/maker-shared/brandIdentity'
import { errorCode, errorText } from '../foundation/errorCode'
import { dataOwnerStorageKey } from '../foundation/ownerStorageKey'

/** The files that SQLite keeps beside a database. */
export const DB_SIDECAR_SUFFIXES = ['-wal', '-shm', '-journal'] as const

/** Writes a warning: an event name and its facts. */
export type Report = (
  level: 'info' | 'warn' | 'error',
  payload: { readonly event: string } & Record<string, unknown>,
) => void

/** Two ids may differ in letter case alone, and some file systems would take both names for one. */
const PLAIN_ID = /^[a-z\d][a-z\d_-]{0,63}$/

export function ownerDatabasePath(
  userDataDir: string,
  ownerId: string,
  prefix: string = BRAND_IDENTITY.dbFilePrefix,
): string {
  if (!ownerId.trim()) throw new Error('an owner without an id has no database')
  const name = PLAIN_ID.test(ownerId) ? ownerId : dataOwnerStorageKey(ownerId)
  return path.join(userDataDir, `${prefix}-${name}.db`)
}

/** The databases of all owners, each with its path. Only one of them is open. */
export const listOwnerDatabases = (userDataDir: string): string[] =>
  fs
    .readdirSync(userDataDir)
    .filter((name) => name.startsWith(`${BRAND_IDENTITY.dbFilePrefix}-`) && name.endsWith('.db'))
    .map((name) => path.join(userDataDir, name))

/** Only the user may read the database, its sidecars included. A file that is missing is none to protect. */
export function restrictDbFilePermissions(dbPath: string, report?: Report): void {
  if (process.platform === 'win32' || !dbPath || isMemoryPath(dbPath)) return
  for (const file of [dbPath, ...DB_SIDECAR_SUFFIXES.map((suffix) => dbPath + suffix)]) {
    try {
      fs.chmodSync(file, 0o600)
    } catch (error) {
      if (errorCode(error) === 'ENOENT') continue
      report?.('warn', { event: '[localDb] chmod 0600 failed', file: path.basename(file), error: errorText(error) })
    }
  }
}

function isMemoryPath(dbPath: string): boolean {
  return dbPath === ':memory:' || dbPath.startsWith('file::memory:')
}

/** Size of the database with everything that is not yet written back into it. */
export function databaseBytes(dbPath: string): number {
  return [dbPath, `${dbPath}-wal`].reduce((sum, file) => sum + fileBytes(file), 0)
}

export function fileBytes(file: string): number {
  return fs.statSync(file, { throwIfNoEntry: false })?.size ?? 0
}

/** Makes renames and new names in a directory last through a power failure. Some file systems can't. */
export function flushDirectory(directory: string): void {
  if (process.platform === 'win32') return
  const handle = fs.openSync(directory, 'r')
  try {
    fs.fsyncSync(handle)
  } catch {
    // The rename itself has happened; only its durability is the file system's own affair.
  } finally {
    fs.closeSync(handle)
  }
}

export function flushFile(file: string): void {
  const handle = fs.openSync(file, 'r+')
  try {
    fs.fsyncSync(handle)
  } finally {
    fs.closeSync(handle)
  }
}

/** Stands beside a database in which a statement met damage. The next start then reads it to its end. */
export const damageMarker = (dbPath: string) => `${dbPath}.suspect`

/** Stands beside a database that is to be made smaller, until everybody knows what has become of it. */
export const slimmingStatePath = (dbPath: string) => `${dbPath}.slimming.json`

/** Names the backups that slimming has made, which may lie anywhere. */
export const slimmingBackupIndexPath = (userDataDir: string) => path.join(userDataDir, 'database-slimming-backups.json')

export function isDamageCode(code: string | undefined): boolean {
  return code !== undefined && /^SQLITE_(CORRUPT|NOTADB)/.test(code)
}
