/*
 * Keeps a JSON index of each owner's current backup and deletes the backups that it replaces. The
 * index is written before the deletions and again after them, so paths that are still to go stay
 * listed.
 */
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import { parseJson } from '@marnu/maker-shared/records'
import * as z from 'zod'
import { removeDatabaseFiles } from '../backups'
import { slimmingBackupIndexPath } from '../databaseFiles'

const backupIndex = z.object({
  owners: z.record(z.string(), z.object({ currentPath: z.string(), stalePaths: z.array(z.string()) })),
})

/** Of each owner one backup stays, wherever the earlier ones were put. What can't be deleted now goes the next time. */
export function recordSlimmingBackupRetention(userDataDir: string, ownerId: string, backupPath: string): void {
  if (!ownerId || !path.isAbsolute(backupPath)) throw new Error('invalid database slimming backup index input')
  const file = slimmingBackupIndexPath(userDataDir)
  const owners = new Map(Object.entries(readOwners(file)))
  const known = owners.get(ownerId)
  const current = path.resolve(backupPath)
  const earlier = new Set(
    [...(known?.stalePaths ?? []), ...(known ? [known.currentPath] : [])].map((one) => path.resolve(one)),
  )
  // A new backup at the same path as the last must not be deleted as an earlier one.
  earlier.delete(current)
  const write = (stalePaths: readonly string[]) => {
    owners.set(ownerId, { currentPath: current, stalePaths: [...stalePaths] })
    atomicWriteFileSync(file, JSON.stringify({ owners: Object.fromEntries(owners) }))
  }
  // Written before deleting, so that an end in the middle leaves the paths on record for the next
  // call.
  write([...earlier])
  const left = [...earlier].filter((stale) => !removed(stale))
  // Nothing was deleted, so the index on disk is already right.
  if (left.length === earlier.size) return
  try {
    write(left)
  } catch {
    // They are looked for in vain the next time.
  }
}

function removed(backup: string): boolean {
  try {
    removeDatabaseFiles(backup)
    return true
  } catch {
    return false
  }
}

function readOwners(file: string): z.infer<typeof backupIndex>['owners'] {
  try {
    // An absent, unreadable or differently shaped index counts as empty.
    return backupIndex.safeParse(parseJson(readFileSync(file, 'utf8'))).data?.owners ?? {}
  } catch {
    return {}
  }
}
