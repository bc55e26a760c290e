import fs from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import type { ImChannel } from '@marnu/maker-shared/im'
import type { Secrets } from '../accounts'
import type { ImHost, ImSecrets } from './types'

/** The secrets of one connector, enciphered in the owner's store. */
export function createImSecrets(
  secrets: Pick<
    Secrets,
    'read' | 'write' | 'remove' | 'resolveOwnerScopedSecretStorageKey' | 'isPersistedSecretAbsent'
  >,
  channel: ImChannel,
): ImSecrets {
  const keyOf = (key: string) => `im_${channel}_${key}`
  const isAbsent = (key: string) => {
    const stored = secrets.resolveOwnerScopedSecretStorageKey(keyOf(key))
    return stored !== null && secrets.isPersistedSecretAbsent(stored)
  }
  return {
    read(key) {
      const value = secrets.read(keyOf(key))
      if (value !== null) return { kind: 'value', value }
      // The store answers the same for a secret that is missing and for one that can't be read.
      return { kind: isAbsent(key) ? 'missing' : 'error' }
    },
    write: (key, value) => secrets.write(keyOf(key), value),
    remove(key) {
      try {
        secrets.remove(keyOf(key))
      } catch {
        return false
      }
      return isAbsent(key)
    },
  }
}

/** One small file in the owner's folder. What was written before a crash is there after it. */
export function createNotes(folder: string, channel: ImChannel): ImHost['notes'] {
  const file = path.join(folder, `im-${channel}.txt`)
  return {
    read() {
      try {
        return fs.readFileSync(file, 'utf8')
      } catch {
        return null // there is none yet
      }
    },
    write(text) {
      fs.mkdirSync(folder, { recursive: true })
      atomicWriteFileSync(file, text)
    },
  }
}
