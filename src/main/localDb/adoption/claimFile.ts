import fs from 'node:fs'
import path from 'node:path'
import { readAtomicFileSync } from '@marnu/host-files/atomicFiles'
import { BRAND_IDENTITY } from '@marnu/maker-shared/brandIdentity'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { LOCAL_DATA_OWNER_ID } from '../../accounts/types'
import { ownerDatabasePath } from '../databaseFiles'

// The host looks at these files with every start, so this one loads next to nothing.

export const LOCAL_PROFILE_DATA_OWNER_ID = LOCAL_DATA_OWNER_ID
const LOCAL_PROFILE_MIGRATION_MARKER_SUFFIX = '.adopted-by.json'
const DB_COPY_PENDING_SUFFIX = '.copying.json'

/** Whose the local profile is. With a token it is only reserved: the owner's data has not been opened yet. */
export interface ProfileClaim {
  readonly ownerId: string
  readonly claimToken?: string
  readonly claimedAt: number
}

/** Where the claim on the local profile lies. */
export const claimMarkerPath = (directory: string, prefix: string = BRAND_IDENTITY.dbFilePrefix): string =>
  path.join(directory, `${prefix}-${LOCAL_PROFILE_DATA_OWNER_ID}${LOCAL_PROFILE_MIGRATION_MARKER_SUFFIX}`)

/** A claim that is written, and one that is taken back. */
export const pendingOf = (marker: string) => `${marker}.pending`
export const releaseOf = (marker: string) => `${marker}.release`

/** Tells of a copy that is to become the database at this place. */
export const pendingCopyPath = (target: string) => target + DB_COPY_PENDING_SUFFIX

/** Whether an adoption has to be settled before this owner's data, or nobody's, is opened. */
export function isAdoptionOpen(userDataDir: string, ownerId: string | null): boolean {
  if (ownerId !== null && fs.existsSync(pendingCopyPath(ownerDatabasePath(userDataDir, ownerId)))) return true
  const marker = claimMarkerPath(userDataDir)
  if (fs.existsSync(pendingOf(marker)) || fs.existsSync(releaseOf(marker))) return true
  const claim = readClaim(marker)
  return claim !== null && claim !== 'invalid' && claim.claimToken !== undefined
}

/** Null: nobody has the local profile but the local owner. */
export function readClaim(marker: string): ProfileClaim | 'invalid' | null {
  const text = readAtomicFileSync(marker)
  return text === null ? null : (parseClaim(text) ?? 'invalid')
}

export function parseClaim(text: string): ProfileClaim | null {
  const { ownerId, claimToken, claimedAt } = parseJsonRecord(text) ?? {}
  if (typeof ownerId !== 'string' || !ownerId || typeof claimedAt !== 'number') return null
  if (claimToken === undefined) return { ownerId, claimedAt }
  return typeof claimToken === 'string' && claimToken ? { ownerId, claimToken, claimedAt } : null
}
