/*
 * Narrows the shared secret store to the owner who is active at the moment of each call. A logical
 * key gets that owner's prefix on its way in, and `list` cuts it off again on the way out. No
 * owner is remembered here, so a switch takes effect with the next call.
 */
import { dataOwnerStorageKey } from '../../foundation/ownerStorageKey'
import type { SecretIo } from '../types'
import type { SecretStorage } from './secretFiles'

export const ownerSecretPrefix = (ownerId: string) => `owner_${dataOwnerStorageKey(ownerId)}_`

export interface OwnerSecrets {
  readonly io: SecretIo
  resolveStorageKey(key: string): string | null
}

/** The same store, seen by one owner: every key stands in the active owner's namespace. */
export function createOwnerSecrets(storage: SecretStorage, activeOwnerId: () => string | null): OwnerSecrets {
  const resolveStorageKey = (key: string) => {
    const ownerId = activeOwnerId()
    return ownerId === null ? null : ownerSecretPrefix(ownerId) + key
  }
  return {
    resolveStorageKey,
    io: {
      read(key) {
        const storageKey = resolveStorageKey(key)
        return storageKey === null ? null : storage.readSafe(storageKey)
      },
      write(key, text) {
        const storageKey = resolveStorageKey(key)
        return storageKey !== null && storage.writeSafe(storageKey, text)
      },
      remove(key) {
        const storageKey = resolveStorageKey(key)
        if (storageKey !== null) storage.removeFile(storageKey)
      },
      list() {
        const prefix = resolveStorageKey('')
        if (prefix === null) return []
        // Other owners' keys and keys without an owner drop out; the rest lose the prefix, so that
        // a caller can hand them straight back to `read`.
        return storage.keys().flatMap((key) => (key.startsWith(prefix) ? [key.slice(prefix.length)] : []))
      },
    },
  }
}
