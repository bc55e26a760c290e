/*
 * Places each owner's data in a folder under owners, named by the storage key of his id, and asks
 * for the active owner anew on each call.
 */
import path from 'node:path'
import { dataOwnerStorageKey } from '../foundation/ownerStorageKey'
import type { OwnerFolders } from './types'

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
    // Without an owner this falls back to the user-data folder itself, where
    // ownerScopedUserDataPath throws.
    ownSettingsDir() {
      const ownerId = activeOwnerId()
      return ownerId === null ? userDataDir : ownerDir(ownerId)
    },
  }
}
