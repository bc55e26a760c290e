import { createHash } from 'node:crypto'
import path from 'node:path'
import { LOCAL_DATA_OWNER_ID, type OwnerFolders } from './types'

export function createOwnerFolders(userDataDir: string, activeOwnerId: () => string | null): OwnerFolders {
  const ownerDir = (ownerId: string) => path.join(userDataDir, 'owners', dataOwnerStorageKey(ownerId))
  return {
    dataOwnerStorageKey,
    ownerDir,
    ownerScopedUserDataPath(...segments) {
      const ownerId = activeOwnerId()
      if (ownerId === null) throw new Error('no data owner is active')
      return path.join(ownerDir(ownerId), ...segments)
    },
    ownSettingsDir() {
      const ownerId = activeOwnerId()
      return ownerId === null ? userDataDir : ownerDir(ownerId)
    },
  }
}

/** Ids of cloud owners are outside data and may differ in letter case only, so their files carry a hash. */
export function dataOwnerStorageKey(ownerId: string): string {
  if (ownerId === LOCAL_DATA_OWNER_ID) return LOCAL_DATA_OWNER_ID
  return createHash('sha256').update(ownerId).digest('hex').slice(0, 32)
}
