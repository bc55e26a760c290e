/*
 * Stores and removes the api keys of built-in providers. The id is first matched against the
 * active catalog, then the secret is written or removed inside mutations.run under that id. The
 * callback onKeyChanged comes last, so it is not called when the change has failed.
 */
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Secrets } from '../accounts/types'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { ModelCatalogStore } from './catalog/types'
import { BUILTIN_API_KEY_MAX_LENGTH } from './limits'
import { requireEncryption } from './providerCredentials'
import type { RouteMutations } from './routeMutations'

export interface BuiltinApiKeysOptions {
  readonly secrets: Pick<Secrets, 'providerKeys' | 'isCredentialEncryptionAvailable'>
  readonly catalog: Pick<ModelCatalogStore, 'getActiveCatalog'>
  readonly mutations: RouteMutations
  readonly onKeyChanged: (providerId: string) => void
  readonly log: Logger
}

export interface BuiltinApiKeys {
  store(providerId: unknown, key: unknown): Promise<void>
  remove(providerId: unknown): Promise<void>
}

/** The keys of the providers that ship with the app. */
export function createBuiltinApiKeys(options: BuiltinApiKeysOptions): BuiltinApiKeys {
  const { secrets, catalog, mutations, onKeyChanged, log } = options

  function requireBuiltinApiKeyProviderId(value: unknown): string {
    // The comparison is strict, so an id that is no string matches nothing and ends in the error
    // below. The id returned is the catalog's own.
    const provider = catalog.getActiveCatalog().providers.find(({ id }) => id === value)
    if (provider?.source === 'builtin' && provider.auth.method === 'apiKey') return provider.id
    return throwIpcError('INVALID_PARAMS', 'no built-in provider with an api key has this id')
  }

  return {
    async store(id, key) {
      const providerId = requireBuiltinApiKeyProviderId(id)
      // The length is checked before trimming, so blanks around the key count towards the limit.
      if (typeof key !== 'string' || key.length > BUILTIN_API_KEY_MAX_LENGTH) {
        return throwIpcError('INVALID_PARAMS', 'api key must be a string within the length limit')
      }
      const trimmed = key.trim()
      if (!trimmed) throwIpcError('INVALID_PARAMS', 'api key must not be empty')
      requireEncryption(secrets)
      await mutations.run(providerId, async () => {
        // A false from set means failure and is turned into an error here; otherwise the callback
        // below would announce a key that was not stored.
        if (!secrets.providerKeys.set(providerId, trimmed)) throwIpcError('INTERNAL', 'failed to store the api key')
      })
      onKeyChanged(providerId)
    },
    async remove(id) {
      const providerId = requireBuiltinApiKeyProviderId(id)
      await mutations.run(providerId, async () => {
        try {
          secrets.providerKeys.remove(providerId)
        } catch (error) {
          // The cause goes to the log with the provider's id, while the caller gets just a general
          // message.
          log.warn('an api key cannot be removed', { providerId, error: errorText(error) })
          throwIpcError('INTERNAL', 'failed to remove the api key')
        }
      })
      onKeyChanged(providerId)
    },
  }
}
