/*
 * Keeps the local profile for one owner by a small claim file that moves between names: it is
 * written as pending, renamed to the marker, and renamed once more while it is taken back. A claim
 * with a token is a reservation that can be released; one without is final. Reserving, releasing
 * and recovering change these files only under one SQLite lock, and answer with a status where a
 * step fails. After a crash the name under which the claim is found tells how far things were, and
 * the recovery finishes or undoes them.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import Sqlite, { type Database } from 'better-sqlite3'
import { errorCode, errorText } from '../../foundation/errorCode'
import { flushFile } from '../databaseFiles'
import { closeQuietly } from '../dbConnection'
import {
  claimMarkerPath,
  LOCAL_PROFILE_DATA_OWNER_ID,
  type ProfileClaim,
  parseClaim,
  pendingOf,
  readClaim,
  releaseOf,
} from './claimFile'
import { removeLasting, renameLasting, replaceFile, writeNewFile } from './lastingFiles'

const LOCAL_PROFILE_MIGRATION_LOCK_RETRY_MS = 50
const LOCAL_PROFILE_MIGRATION_LOCK_TIMEOUT_MS = 10_000

type LockAttempt =
  | { readonly kind: 'acquired'; readonly connection: Database }
  | { readonly kind: 'busy' }
  | { readonly kind: 'failed'; readonly error: unknown }

/**
 * A file of its own, since the marker is renamed and removed while the lock is held.
 */
const migrationLockPath = (markerPath: string): string => `${markerPath}.lock`

/** The lock is held until the connection is closed, also by the end of the process. */
export function tryAcquireLocalProfileMigrationLock(markerPath: string): LockAttempt {
  const file = migrationLockPath(markerPath)
  let connection: Database | undefined
  try {
    fs.mkdirSync(path.dirname(file), { recursive: true })
    connection = new Sqlite(file)
    // SQLite's own waiting would block the thread; a busy lock is reported at once, and the caller
    // waits between tries.
    connection.pragma('busy_timeout = 0')
    // Takes the write lock without writing anything. A second connection fails here, also one of
    // the same process.
    connection.exec('BEGIN IMMEDIATE')
    return { kind: 'acquired', connection }
  } catch (error) {
    if (connection) closeQuietly(connection)
    // The prefix covers extended codes too, such as SQLITE_BUSY_SNAPSHOT. Only "busy" is worth
    // another try.
    return /^SQLITE_(BUSY|LOCKED)/.test(errorCode(error) ?? '') ? { kind: 'busy' } : { kind: 'failed', error }
  }
}

export async function acquireLocalProfileMigrationLock(
  markerPath: string,
  timeoutMs: number = LOCAL_PROFILE_MIGRATION_LOCK_TIMEOUT_MS,
): Promise<Database> {
  const deadline = performance.now() + timeoutMs
  for (;;) {
    const attempt = tryAcquireLocalProfileMigrationLock(markerPath)
    if (attempt.kind === 'acquired') return attempt.connection
    if (attempt.kind === 'failed') {
      throw new Error(`failed to acquire local profile migration lock: ${errorText(attempt.error)}`)
    }
    // Checked after the attempt, so even a timeout of 0 tries once. With the defaults there are at
    // most about 200 tries.
    if (performance.now() >= deadline) throw new Error('timed out acquiring local profile migration lock')
    await wait(LOCAL_PROFILE_MIGRATION_LOCK_RETRY_MS)
  }
}

/**
 * Gives `failure` both when the lock can't be had and when the step throws. The step has to be
 * synchronous: the lock is let go as soon as it returns.
 */
async function withLocalProfileMigrationLock<T>(markerPath: string, failure: T, step: () => T): Promise<T> {
  let lock: Database
  try {
    lock = await acquireLocalProfileMigrationLock(markerPath)
  } catch {
    return failure
  }
  try {
    return step()
  } catch {
    return failure
  } finally {
    closeQuietly(lock)
  }
}

export type Reservation =
  | { readonly status: 'reserved'; readonly claimToken: string }
  /** It is this owner's for good. */
  | { readonly status: 'committed' }
  | { readonly status: 'claimed-by-other' }
  | { readonly status: 'failed' }

/** Keeps the local profile for one owner, until the claim is released or made final. */
export const reserveLocalProfileDataOwnerDetailed = (ownerId: string, directory: string, prefix?: string) =>
  reserve(ownerId, directory, prefix, randomUUID())

/** The same for an owner whose data is open already. */
export const reserveCommittedLocalProfileDataOwnerDetailed = (ownerId: string, directory: string, prefix?: string) =>
  reserve(ownerId, directory, prefix)

/**
 * Without a token the claim is final from the start, and also turns this owner's own reservation
 * into a final one.
 */
async function reserve(wanted: string, directory: string, prefix?: string, claimToken?: string): Promise<Reservation> {
  const ownerId = wanted.trim()
  const failed: Reservation = { status: 'failed' }
  if (!ownerId || ownerId === LOCAL_PROFILE_DATA_OWNER_ID) return failed
  const marker = claimMarkerPath(directory, prefix)
  return withLocalProfileMigrationLock(marker, failed, (): Reservation => {
    // A release was cut off here; the recovery has to settle it before anything new is claimed.
    if (fs.existsSync(releaseOf(marker))) return failed
    const before = readClaim(marker)
    if (before === 'invalid') return failed
    if (before && before.ownerId !== ownerId) return { status: 'claimed-by-other' }
    // What gets past this line is no claim, or a reservation of the same owner. That one is
    // replaced: after tokens A and then B, only B releases it.
    if (before && !before.claimToken) return { status: 'committed' }
    // A leftover would make the exclusive creation below fail with EEXIST.
    fs.rmSync(pendingOf(marker), { force: true })
    const claim: ProfileClaim = { ownerId, ...(claimToken && { claimToken }), claimedAt: Date.now() }
    writeNewFile(pendingOf(marker), textOf(claim))
    // The marker changes only by this rename, so it is never half written. A crash just before
    // leaves the pending file, which the recovery puts in place.
    renameLasting(pendingOf(marker), marker)
    return claimToken ? { status: 'reserved', claimToken } : { status: 'committed' }
  })
}

/** Takes back a reservation that has come to nothing. A final claim has no token, and so stays for ever. */
export async function releaseLocalProfileDataOwner(
  ownerId: string,
  directory: string,
  prefix: string | undefined,
  claimToken: string,
): Promise<boolean> {
  if (!ownerId || !claimToken) return false
  const marker = claimMarkerPath(directory, prefix)
  return withLocalProfileMigrationLock(marker, false, () => {
    const released = releaseOf(marker)
    try {
      // Moved away first and compared afterwards: a crash from here on leaves the release file, by
      // which the recovery knows that the claim was being given up.
      fs.renameSync(marker, released)
      const claim = parseClaim(fs.readFileSync(released, 'utf8'))
      if (claim?.ownerId === ownerId && claim.claimToken === claimToken) {
        removeLasting(released)
        return true
      }
    } catch {
      // Whatever is left of the claim goes back to its place.
    }
    // Reached with a wrong owner or token too: the claim is back under its name, unchanged.
    if (fs.existsSync(released)) fs.renameSync(released, marker)
    return false
  })
}

/**
 * "none": there was no reservation to settle, though there may be a final claim. "failed" also
 * stands for a lock that wasn't had and for files that contradict each other.
 */
export type ClaimRecovery = 'none' | 'finalized' | 'released' | 'failed'

/** What belongs to the end of a reservation. A crash in between has it run again. */
export interface ClaimEnds {
  /** Takes back what was made for the claim. */
  readonly undo: (claim: ProfileClaim) => void
  /**
   * Runs while the claim still has its token. If it throws, the claim stays a reservation and the
   * recovery answers "failed".
   */
  readonly keep: (claim: ProfileClaim) => void
}

/**
 * Settles a claim that an earlier run has left in the middle: it becomes final for the owner whose data is opened now, and
 * is released under any other one.
 */
export async function recoverPendingLocalProfileDataOwner(
  currentOwnerId: string | null,
  directory: string,
  prefix?: string,
  { undo, keep }: ClaimEnds = { undo: () => {}, keep: () => {} },
): Promise<ClaimRecovery> {
  const marker = claimMarkerPath(directory, prefix)
  // With null as the current owner no claim is his own, so a reservation is released.
  const isOwn = ({ ownerId }: ProfileClaim) => ownerId === currentOwnerId
  const finalize = (claim: ProfileClaim): ClaimRecovery => {
    keep(claim)
    // Leaving out the token is what makes the claim final.
    replaceFile(marker, textOf({ ownerId: claim.ownerId, claimedAt: Date.now() }))
    return 'finalized'
  }
  return withLocalProfileMigrationLock(marker, 'failed', (): ClaimRecovery => {
    // Comes before the pending file is touched, so that a contradiction is found while all files
    // are still as they were.
    const released = recoverReleasedLocalProfileMigrationMarker(marker, { isOwn, finalize, undo })
    if (released) return released
    recoverPendingLocalProfileMigrationMarker(marker)
    const claim = readClaim(marker)
    if (claim === 'invalid') return 'failed'
    if (!claim?.claimToken) return 'none'
    if (isOwn(claim)) return finalize(claim)
    // Undone before the marker goes: the other way round, a crash in between would leave nothing
    // that tells what to undo.
    undo(claim)
    removeLasting(marker)
    return 'released'
  })
}

interface ReleaseSteps {
  readonly isOwn: (claim: ProfileClaim) => boolean
  readonly finalize: (claim: ProfileClaim) => ClaimRecovery
  readonly undo: (claim: ProfileClaim) => void
}

/** Undefined where the recovery goes on. */
function recoverReleasedLocalProfileMigrationMarker(
  marker: string,
  { isOwn, finalize, undo }: ReleaseSteps,
): ClaimRecovery | undefined {
  const released = releaseOf(marker)
  if (!fs.existsSync(released)) return undefined
  if (fs.existsSync(marker) || fs.existsSync(pendingOf(marker))) return 'failed'
  const claim = parseClaim(fs.readFileSync(released, 'utf8'))
  if (!claim) return 'failed'
  if (claim.claimToken && !isOwn(claim)) {
    undo(claim)
    removeLasting(released)
    return 'released'
  }
  // The current owner's reservation is made final after all. A final claim is only put back; the
  // caller then reads it and answers "none".
  renameLasting(released, marker)
  return claim.claimToken ? finalize(claim) : undefined
}

function recoverPendingLocalProfileMigrationMarker(marker: string): void {
  const pending = pendingOf(marker)
  if (!fs.existsSync(pending)) return
  // Where a marker stands, it counts and the pending file goes. An unreadable one comes from a
  // write that was cut off.
  if (fs.existsSync(marker) || !parseClaim(fs.readFileSync(pending, 'utf8'))) removeLasting(pending)
  else {
    // The earlier run may have ended before its flush, and the marker must not get a content that
    // isn't on the disk yet.
    flushFile(pending)
    renameLasting(pending, marker)
  }
}

const textOf = (claim: ProfileClaim) => `${JSON.stringify(claim)}\n`
