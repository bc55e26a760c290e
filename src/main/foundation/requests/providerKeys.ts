import { providerKeyChannels, type RemovedKey } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import type { Secrets } from '../../accounts/types'
import { errorCode, errorText } from '../errorCode'
import { createLogger } from '../logger'
import type { Router } from '../router'
import type { Logger } from '../types'

const MAX_VALUE_LENGTH = 64 * 1024

export interface ProviderKeyRequestOptions {
  readonly router: Pick<Router, 'serve'>
  readonly secrets: Pick<
    Secrets,
    | 'findProviderOfKey'
    | 'resolveOwnerScopedSecretStorageKey'
    | 'prepareSecretPath'
    | 'isCredentialEncryptionAvailable'
    | 'isAtomicPersistedSecretAbsent'
    | 'readAtomicSafe'
    | 'writeAtomicSafe'
    | 'readAtomicSafeCiphertext'
    | 'writeAtomicSafeCiphertext'
    | 'removeAtomicSafeOrThrow'
  >
  /** Nobody takes the provider's route while its key changes. Fails when those who use it can't follow. */
  readonly whileKeyChanges: (providerId: string, change: () => Promise<void>) => Promise<void>
  readonly log?: Pick<Logger, 'warn' | 'error'>
}

/** Pages store the keys of providers by name, and read no other secret. No name or value reaches a log. */
export function registerProviderKeyRequests(options: ProviderKeyRequestOptions): () => void {
  const { router, secrets, whileKeyChanges, log = createLogger('provider-keys') } = options

  /** Null for a key that can have no file: there is no owner, or its name is too long. */
  function fileKeyOf(key: string): string | null {
    const fileKey = secrets.resolveOwnerScopedSecretStorageKey(key)
    return fileKey !== null && secrets.prepareSecretPath(fileKey) !== null ? fileKey : null
  }

  /** What was there before comes back as it was when the change comes to nothing. */
  async function change(providerId: string, fileKey: string, write: () => void): Promise<void> {
    const before = secrets.readAtomicSafeCiphertext(fileKey)
    let hasWritten = false
    try {
      await whileKeyChanges(providerId, async () => {
        write()
        hasWritten = true
      })
    } catch (error) {
      if (hasWritten && before !== null) secrets.writeAtomicSafeCiphertext(fileKey, before)
      else if (hasWritten) secrets.removeAtomicSafeOrThrow(fileKey)
      throw error
    }
  }

  return router.serve(providerKeyChannels, {
    async safeStorageStore(_caller, key, value) {
      const provider = secrets.findProviderOfKey(key)
      const fileKey = provider && fileKeyOf(provider.key)
      const isText = typeof value === 'string' && value.length <= MAX_VALUE_LENGTH
      if (!fileKey || !isText || !secrets.isCredentialEncryptionAvailable()) return false
      try {
        await change(provider.providerId, fileKey, () => {
          if (!secrets.writeAtomicSafe(fileKey, value)) throw new Error('nothing was written')
        })
        return true
      } catch (error) {
        log.warn('[safe-storage-store]', { error: errorText(error) })
        return false
      }
    },

    safeStorageRead(_caller, key) {
      const provider = secrets.findProviderOfKey(key)
      const fileKey = provider && fileKeyOf(provider.key)
      // The gateway's key can be one that came with the account, which no page needs to know.
      if (!fileKey || provider.providerId === GATEWAY_PROVIDER_ID) return null
      const fail = (how: 'unavailable' | 'unreadable') =>
        provider.isCustom ? throwIpcError('INTERNAL', `custom provider credential is ${how}`) : null
      if (!secrets.isCredentialEncryptionAvailable()) return fail('unavailable')
      if (secrets.isAtomicPersistedSecretAbsent(fileKey)) return null
      const value = secrets.readAtomicSafe(fileKey)
      if (value !== null) return value
      log.error('read failed')
      return fail('unreadable')
    },

    async safeStorageRemove(_caller, key): Promise<RemovedKey> {
      const provider = secrets.findProviderOfKey(key)
      if (!provider) return { success: false, error: 'invalid key' }
      const fileKey = fileKeyOf(provider.key)
      if (!fileKey) return { success: true }
      try {
        await change(provider.providerId, fileKey, () => secrets.removeAtomicSafeOrThrow(fileKey))
        return { success: true }
      } catch (error) {
        log.warn('[safe-storage-remove]', { error: errorText(error) })
        const isStuck = errorCode(error) === 'CREDENTIAL_STORE_UNAVAILABLE'
        return { success: false, error: isStuck ? 'remove_failed' : 'codex_restart_failed' }
      }
    },
  })
}
