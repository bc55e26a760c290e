import { GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import { parseJsonRecord, recordOf, textOf } from '@marnu/maker-shared/records'
import type { Secrets } from '../accounts/types'

const STORE_KEY = 'model_access_credentials'

type SecretAccess = Pick<Secrets, 'read' | 'write' | 'remove' | 'providerKeys'>

export interface AccountKeys {
  readonly apiKey: string
  /** Keys of the organisation, by provider. */
  readonly ofOrganization: Readonly<Record<string, string>>
}

export interface StoredKeys {
  /** The key with which requests go to the gateway, whoever has put it there. */
  ofGateway(): string | null
  /** Null for a provider for which the organisation has none. */
  ofProvider(providerId: string): string | null
  /** The user has entered the gateway's key by hand: the account's doesn't replace it. */
  isManual(): boolean
  /** Throws when they can't be kept encrypted. */
  keep(keys: AccountKeys): void
  forget(): void
}

/** The keys that come with the active owner's account, among the other secrets. */
export function createStoredKeys({ read, write, remove, providerKeys }: SecretAccess): StoredKeys {
  const stored = () => parseJsonRecord(read(STORE_KEY)) ?? {}
  const ofGateway = () => providerKeys.get(GATEWAY_PROVIDER_ID)?.trim() || null

  function isManual(): boolean {
    const key = ofGateway()
    const { apiKey, before } = stored()
    return key !== null && key !== apiKey && key !== before
  }

  return {
    ofGateway,
    ofProvider: (providerId) => textOf(recordOf(stored().ofOrganization)[providerId]) ?? null,
    isManual,
    keep(keys) {
      const manual = isManual()
      // Whatever ends between the two writes, the key is known for the account's own.
      const before = manual ? null : ofGateway()
      if (!write(STORE_KEY, JSON.stringify({ ...keys, before }))) throw new Error('the keys cannot be kept encrypted')
      if (!manual && !providerKeys.set(GATEWAY_PROVIDER_ID, keys.apiKey)) {
        throw new Error('the gateway key cannot be kept encrypted')
      }
    },
    forget() {
      if (!isManual() && ofGateway() !== null) providerKeys.remove(GATEWAY_PROVIDER_ID)
      if (parseJsonRecord(read(STORE_KEY))) remove(STORE_KEY)
    },
  }
}
