import fs from 'node:fs'
import { readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import { freeBytesOf } from '@marnu/host-files/freeBytes'
import Sqlite from 'better-sqlite3'
import { removeDatabaseFiles } from '../backups'
import { databaseBytes, ownerDatabasePath } from '../databaseFiles'
import { closeQuietly, openWithPragmas } from '../dbConnection'
import { BACKUP_DISK_MARGIN_BYTES } from '../limits'
import { isDatabaseInUse } from '../schemaLease'
import { LET_GO_KEY } from '../slimming/removeTasks'
import { ADOPTED_CONVERSATION } from './adoptedConversations'
import { LOCAL_PROFILE_DATA_OWNER_ID, type ProfileClaim, pendingCopyPath } from './claimFile'
import {
  copyDatabaseAtomically,
  parsePendingDatabaseCopyMarker,
  realPublicationFiles,
  recoverIncompleteDatabasePublication,
  writePendingDatabaseCopyMarker,
} from './databaseCopy'
import { removeLasting, replaceFile } from './lastingFiles'
import {
  type ClaimRecovery,
  recoverPendingLocalProfileDataOwner,
  releaseLocalProfileDataOwner,
  reserveLocalProfileDataOwnerDetailed,
} from './profileClaim'
import { forgetAdoption, readModelVisibilityAdoption } from './profileOrigin'

/** What an owner has beside the database: keys and files. */
export interface Belongings {
  /** Whether the owner has keys, of providers say. */
  hasKeys(ownerId: string): boolean
  /** Copies what the next owner has none of yet. What it is about to make is noted first, so that it can be removed again. */
  copy(fromOwnerId: string, toOwnerId: string): void
  /** Removes what a copy for this owner has made. */
  removeCopies(ownerId: string): void
  /** They are the owner's own from now on. */
  keepCopies(ownerId: string): void
}

/** "existing": the owner has data on this computer already. "nothing": there is none without an owner. */
export type AdoptionOutcome = 'adopted' | 'existing' | 'nothing'

/**
 * Gives an account a copy of all that was made without one. Until the account's data is opened, `settleAdoption` can take
 * every trace of it back. Nobody may have the local profile open.
 */
export async function adoptLocalProfile(
  userDataDir: string,
  ownerId: string,
  belongings: Belongings,
  onProgress?: (done: number) => void,
): Promise<AdoptionOutcome> {
  const source = ownerDatabasePath(userDataDir, LOCAL_PROFILE_DATA_OWNER_ID)
  const target = ownerDatabasePath(userDataDir, ownerId)
  await settleAdoption(userDataDir, null, belongings)
  if (!fs.existsSync(source)) return 'nothing'
  if (fs.existsSync(target)) return 'existing'
  const free = freeBytesOf(userDataDir)
  if (free !== null && free < databaseBytes(source) + BACKUP_DISK_MARGIN_BYTES)
    throw new Error('ENOSPC: there is no room for a copy')

  const claim = await reserveLocalProfileDataOwnerDetailed(ownerId, userDataDir)
  if (claim.status === 'failed') throw new Error('the local profile could not be claimed')
  if (claim.status !== 'reserved') return 'nothing'
  const { claimToken } = claim
  const takeBack = async () => {
    undoAdoption(userDataDir, { ownerId, claimToken }, belongings)
    await releaseLocalProfileDataOwner(ownerId, userDataDir, undefined, claimToken)
  }
  const marker = { version: 1, attemptId: claimToken } as const
  try {
    fs.rmSync(pendingCopyPath(target), { force: true }) // of an attempt that nobody claims any more
    writePendingDatabaseCopyMarker(pendingCopyPath(target), { ...marker, phase: 'claiming' })
    belongings.copy(LOCAL_PROFILE_DATA_OWNER_ID, ownerId)
    const real = realPublicationFiles(onProgress)
    const files = {
      ...real,
      async backupDatabase(from: string, to: string) {
        await real.backupDatabase(from, to)
        noteSharedWork(to)
      },
      hasExclusiveSourceAccess: async (file: string) => !(await isDatabaseInUse(file)),
    }
    const isPublished = await copyDatabaseAtomically(files, source, target)
    const phase = isPublished ? 'published' : 'raced'
    replaceFile(pendingCopyPath(target), `${JSON.stringify({ ...marker, phase })}\n`)
    if (!isPublished) await takeBack()
    return isPublished ? 'adopted' : 'existing'
  } catch (error) {
    await takeBack()
    throw error
  }
}

/**
 * Before an owner's data is opened, or nobody's: an adoption by this owner is final from now on, one that was made for
 * somebody else and never opened leaves no trace.
 */
export async function settleAdoption(
  userDataDir: string,
  ownerId: string | null,
  belongings: Belongings,
): Promise<ClaimRecovery> {
  const outcome = await recoverPendingLocalProfileDataOwner(ownerId, userDataDir, undefined, {
    undo: (claim) => undoAdoption(userDataDir, claim, belongings),
    keep: () => quietLocalProfile(userDataDir),
  })
  if (ownerId !== null) {
    // Whatever has become of the claim: what is opened must never be taken for a copy that nobody has seen.
    removeLasting(pendingCopyPath(ownerDatabasePath(userDataDir, ownerId)))
    belongings.keepCopies(ownerId)
  }
  return outcome
}

function undoAdoption(
  userDataDir: string,
  { ownerId, claimToken }: Pick<ProfileClaim, 'ownerId' | 'claimToken'>,
  belongings: Belongings,
): void {
  const target = ownerDatabasePath(userDataDir, ownerId)
  const marker = parsePendingDatabaseCopyMarker(readAtomicFileSync(pendingCopyPath(target)) ?? '')
  if (!marker || marker.attemptId !== claimToken) return
  // The app may have died between the publication and its note.
  const isOurs = marker.phase === 'claiming' && readModelVisibilityAdoption(target) === 'adopted'
  if (isOurs || marker.phase === 'published') {
    removeDatabaseFiles(target)
    forgetAdoption(target)
  }
  belongings.removeCopies(ownerId)
  // What else is there is somebody else's.
  if (recoverIncompleteDatabasePublication(realPublicationFiles(), target) === 'ambiguous') {
    removeLasting(pendingCopyPath(target))
  }
}

/** In the copy: which conversations of agents the local owner goes on with as well. What that one still has to do is left to it. */
function noteSharedWork(copy: string): void {
  const connection = new Sqlite(copy)
  try {
    connection.pragma('synchronous = OFF') // the whole file is flushed before anybody relies on it
    connection
      .prepare(
        `INSERT OR REPLACE INTO migration_meta (key, value)
         SELECT ? || id, coalesce(sdk_session_id, '') FROM sessions WHERE status <> 'deleted'`,
      )
      .run(ADOPTED_CONVERSATION)
    connection.prepare('DELETE FROM migration_meta WHERE key = ?').run(LET_GO_KEY)
    connection.pragma('wal_checkpoint(TRUNCATE)')
  } finally {
    connection.close()
  }
}

/** What waits to be done once (messages, turns that were cut off, goals, runs at one time) is done in the copy alone. */
function quietLocalProfile(userDataDir: string): void {
  const source = ownerDatabasePath(userDataDir, LOCAL_PROFILE_DATA_OWNER_ID)
  if (!fs.existsSync(source)) return
  try {
    const connection = openWithPragmas(source)
    try {
      connection.exec(`
        DELETE FROM agent_input_queue_snapshots;
        UPDATE sessions SET active_turn_started_at = NULL WHERE active_turn_started_at > coalesce(last_turn_ended_at, 0);
        UPDATE session_goals SET status = 'paused' WHERE status = 'active';
        UPDATE schedules SET status = 'paused' WHERE status = 'active' AND recurring = 0 AND next_fire_at IS NOT NULL;
        UPDATE orca_workers SET status = 'idle', idle_since = unixepoch() * 1000 WHERE status = 'running';
      `)
    } finally {
      closeQuietly(connection)
    }
  } catch {
    // A local profile that can't be written must not keep the account's data closed. It sends nothing by itself either.
  }
}
