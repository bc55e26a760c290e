/*
 * Keeps secrets by ghost and key, each with a short tail for display under a key of its own.
 * Storing writes the secret first and then its tail; reading a tail takes the stored one, or
 * derives it from the secret and saves it. The strict read throws when a secret exists but can't
 * be deciphered, whereas the other operations log a failure and return a fallback.
 */
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { GhostSecrets, SecretIo } from '../types'
import type { OwnerSecrets } from './ownerSecrets'
import { isMissing, type SecretStorage } from './secretFiles'

const GHOST_SECRET_PREFIX = 'ghost_secret_'
const GHOST_SECRET_HINT_PREFIX = 'ghost_hint_'
/** Written by earlier versions, never read. */
const LEGACY_LOCAL_HINT_PREFIX = 'ghost_hint__local__'
export const GHOST_PREFIXES = [GHOST_SECRET_PREFIX, GHOST_SECRET_HINT_PREFIX, LEGACY_LOCAL_HINT_PREFIX] as const

const TAIL_LENGTH = 4
const SHORTEST_WITH_TAIL = 12

const secretKey = (ghostId: string, key: string) => `${GHOST_SECRET_PREFIX}${ghostId}_${key}`
const hintKey = (ghostId: string, key: string) => `${GHOST_SECRET_HINT_PREFIX}${ghostId}_${key}`

/** What ghosts keep for themselves, with a few last characters beside each so that lists needn't decipher secrets. */
export function createGhostSecrets(owner: OwnerSecrets, storage: SecretStorage, log: Logger): GhostSecrets {
  const { io } = owner

  function attempt<T>(logAs: string, fields: object, fallback: T, operation: () => T): T {
    try {
      return operation()
    } catch (error) {
      log.warn(logAs, { ...fields, error: errorText(error) })
      return fallback
    }
  }

  return {
    // Null means that no storage key resolves or nothing is stored. Other failures are thrown, so
    // a caller doesn't mistake an unreadable secret for an absent one.
    readGhostSecretStrict(ghostId, key) {
      const storageKey = owner.resolveStorageKey(secretKey(ghostId, key))
      if (storageKey === null) return null
      let ciphertext: string
      try {
        ciphertext = storage.readCiphertext(storageKey)
      } catch (error) {
        if (isMissing(error)) return null
        throw error
      }
      if (!storage.isCredentialEncryptionAvailable()) throw new Error('the OS string encryption is unavailable')
      return storage.decipher(ciphertext)
    },

    storeGhostSecret(ghostId, key, value) {
      const fields = { ghostId, key }
      const stored = attempt('store ghost secret failed', fields, false, () => io.write(secretKey(ghostId, key), value))
      if (stored) {
        // A separate attempt, so that a failure with the tail doesn't turn the answer for a secret
        // already stored into false.
        attempt('store ghost secret tail failed', fields, undefined, () => {
          // A new secret too short for a tail removes the hint, or the list would go on showing
          // the end of the previous secret.
          const tail = displayTail(value)
          if (tail) io.write(hintKey(ghostId, key), tail)
          else io.remove(hintKey(ghostId, key))
        })
      }
      return stored
    },

    readGhostSecretTail: (ghostId, key) =>
      attempt('read ghost secret tail failed', { ghostId, key }, null, () =>
        readGhostSecretTailFromIo(io, ghostId, key),
      ),

    removeGhostSecret(ghostId, key) {
      attempt('remove ghost secret failed', { ghostId, key }, undefined, () => {
        for (const prefix of GHOST_PREFIXES) io.remove(`${prefix}${ghostId}_${key}`)
      })
    },
    removeGhostSecrets(ghostId) {
      // Goes by the stored names, since the keys that a ghost has used aren't known here.
      attempt('remove ghost secrets failed', { ghostId }, undefined, () => {
        const own = GHOST_PREFIXES.map((prefix) => `${prefix}${ghostId}_`)
        for (const key of io.list()) if (own.some((start) => key.startsWith(start))) io.remove(key)
      })
    },
  }
}

/**
 * Saving the derived tail spares later calls from deciphering the secret. A short secret has no
 * hint to save, so it is read again each time and answers null.
 */
function readGhostSecretTailFromIo(io: SecretIo, ghostId: string, key: string): string | null {
  const hint = io.read(hintKey(ghostId, key))
  if (hint !== null) return hint
  const secret = io.read(secretKey(ghostId, key))
  const tail = secret === null ? null : displayTail(secret)
  if (tail) io.write(hintKey(ghostId, key), tail)
  return tail
}

/** None for a short secret: its last characters would give too much of it away. */
function displayTail(secret: string): string | null {
  // A secret of 11 characters gives null; the 12 characters abcdefghijkl give ijkl.
  return secret.length < SHORTEST_WITH_TAIL ? null : secret.slice(-TAIL_LENGTH)
}
