import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { isHardLinkUnsupported, readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import Sqlite from 'better-sqlite3'
import { errorCode } from '../../foundation/errorCode'
import { DB_SIDECAR_SUFFIXES, flushDirectory, flushFile } from '../databaseFiles'
import { pendingCopyPath } from './claimFile'
import { removeLasting, writeNewFile } from './lastingFiles'
import { forgetAdoption, recordModelVisibilityAdoption } from './profileOrigin'

const LOCAL_PROFILE_MIGRATION_TMP_SUFFIX = '.adopting'
const DB_COPY_PENDING_VERSION = 1
const PHASES = ['claiming', 'copying', 'raced', 'published'] as const

/** How far a copy is that is to become an owner's database. */
export interface PendingDatabaseCopy {
  readonly version: typeof DB_COPY_PENDING_VERSION
  /** The claim for which it is made. */
  readonly attemptId: string
  /** "claiming": what stands in the owner's place, if anything, is somebody else's. */
  readonly phase: (typeof PHASES)[number]
}

export interface PublicationFiles {
  /** Copies a database into a new file, also one that is in use. */
  readonly backupDatabase: (source: string, target: string) => Promise<void>
  readonly link: (source: string, target: string) => void
  /** Fails with EEXIST where the target exists. */
  readonly copyNoReplace: (source: string, target: string) => void
  readonly removeIfExists: (file: string) => void
  readonly readDir: (directory: string) => readonly string[]
  /** True while no other instance of the app uses the source. */
  readonly hasExclusiveSourceAccess?: (source: string) => boolean | Promise<boolean>
}

/** Pages handed over at once: between two stretches a signal can end the copy. */
const PAGES_AT_ONCE = 10_000

export const realPublicationFiles = (onProgress: (done: number) => void = () => {}): PublicationFiles => ({
  async backupDatabase(source, target) {
    const connection = new Sqlite(source, { fileMustExist: true })
    try {
      writeNewFile(target, '')
      await connection.backup(target, {
        progress({ totalPages, remainingPages }) {
          if (totalPages) onProgress(1 - remainingPages / totalPages)
          return PAGES_AT_ONCE
        },
      })
    } finally {
      connection.close()
    }
  },
  link: fs.linkSync,
  copyNoReplace(source, target) {
    // An empty file takes the place, and is replaced by the whole copy at once.
    fs.closeSync(fs.openSync(target, 'wx', 0o600))
    fs.renameSync(source, target)
  },
  removeIfExists: (file) => fs.rmSync(file, { force: true }),
  readDir: fs.readdirSync,
})

/**
 * Puts a copy of the source where no database is yet. False when there is one: it is never replaced. At every moment the
 * target is missing or whole.
 */
export async function copyDatabaseAtomically(
  files: PublicationFiles,
  source: string,
  target: string,
): Promise<boolean> {
  const { hasExclusiveSourceAccess, removeIfExists } = files
  const assertExclusiveAccess = async () => {
    if ((await hasExclusiveSourceAccess?.(source)) !== false) return
    throw new Error('local profile database adoption deferred: concurrent live instance')
  }
  cleanupTemps(files, target)
  const temporary = `${target}${LOCAL_PROFILE_MIGRATION_TMP_SUFFIX}.${randomUUID()}`
  try {
    await files.backupDatabase(source, temporary)
    await assertExclusiveAccess()
    recordModelVisibilityAdoption(target, temporary)
    if (!claimDatabaseTargetWithoutReplacement(files, temporary, target)) return false
    try {
      flushPublishedDatabase(target)
      await assertExclusiveAccess()
    } catch (error) {
      removeIfExists(target)
      forgetAdoption(target)
      throw error
    }
    return true
  } finally {
    for (const suffix of ['', ...DB_SIDECAR_SUFFIXES]) removeIfExists(temporary + suffix)
  }
}

function claimDatabaseTargetWithoutReplacement(files: PublicationFiles, copy: string, target: string): boolean {
  try {
    try {
      files.link(copy, target)
    } catch (error) {
      if (!isHardLinkUnsupported(error)) throw error
      files.copyNoReplace(copy, target)
      // It can be another file now.
      recordModelVisibilityAdoption(target)
    }
    return true
  } catch (error) {
    if (errorCode(error) === 'EEXIST') return false
    throw error
  }
}

function flushPublishedDatabase(target: string): void {
  flushFile(target)
  flushDirectory(path.dirname(target))
}

/** What attempts that were killed have left. */
function cleanupTemps({ readDir, removeIfExists }: PublicationFiles, target: string): void {
  const directory = path.dirname(target)
  const own = ['', ...DB_SIDECAR_SUFFIXES].map(
    (suffix) => path.basename(target) + suffix + LOCAL_PROFILE_MIGRATION_TMP_SUFFIX,
  )
  for (const name of readDir(directory)) {
    if (own.some((start) => name === start || name.startsWith(`${start}.`))) removeIfExists(path.join(directory, name))
  }
}

export function writePendingDatabaseCopyMarker(markerPath: string, marker: PendingDatabaseCopy): void {
  writeNewFile(markerPath, `${JSON.stringify(marker)}\n`)
  flushDirectory(path.dirname(markerPath))
}

export function parsePendingDatabaseCopyMarker(text: string): PendingDatabaseCopy | null {
  const { version, attemptId, phase } = parseJsonRecord(text) ?? {}
  const known = PHASES.find((one) => one === phase)
  if (version !== DB_COPY_PENDING_VERSION || typeof attemptId !== 'string' || !attemptId || !known) return null
  return { version, attemptId, phase: known }
}

export type PassiveMarkerRead =
  | { readonly kind: 'present'; readonly raw: string }
  | { readonly kind: 'recovery-required' }
  | { readonly kind: 'absent' }

/** For an instance that only joins another one: it looks, and repairs nothing. */
export function readPendingDatabaseCopyMarkerForPassivePreflight(markerPath: string): PassiveMarkerRead {
  for (let attempt = 1; ; attempt++) {
    try {
      return { kind: 'present', raw: fs.readFileSync(markerPath, 'utf8') }
    } catch (error) {
      if (errorCode(error) !== 'ENOENT') throw error
      if (fs.existsSync(`${markerPath}.bak`)) return { kind: 'recovery-required' }
      // It may have been replaced just now.
      if (attempt === 2) return { kind: 'absent' }
    }
  }
}

/** Settles what a killed copy has left in an owner's place. "ambiguous": it may be somebody else's, and stays. */
export function recoverIncompleteDatabasePublication(
  { removeIfExists }: Pick<PublicationFiles, 'removeIfExists'>,
  target: string,
): 'clean' | 'ambiguous' {
  const markerPath = pendingCopyPath(target)
  const text = readAtomicFileSync(markerPath)
  if (text === null) return 'clean'
  const marker = parsePendingDatabaseCopyMarker(text)
  if (!marker) throw new Error('database copy pending marker is malformed')
  const sidecars = DB_SIDECAR_SUFFIXES.map((suffix) => target + suffix)
  const isThere = fs.existsSync(target)
  switch (marker.phase) {
    case 'claiming':
      if (isThere || sidecars.some((file) => fs.existsSync(file))) return 'ambiguous'
      break
    case 'published':
      if (!isThere) sidecars.forEach(removeIfExists)
      break
    case 'copying':
      for (const file of [target, ...sidecars]) removeIfExists(file)
      break
    case 'raced':
      fs.rmSync(markerPath, { force: true })
      return 'clean'
  }
  removeLasting(markerPath)
  return 'clean'
}
