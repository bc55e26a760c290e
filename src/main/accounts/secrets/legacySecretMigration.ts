import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { LOCAL_DATA_OWNER_ID } from '../types'
import { GHOST_PREFIXES } from './ghostSecrets'
import { ownerSecretPrefix } from './ownerSecrets'
import type { SecretStorage } from './secretFiles'

/** Its value is the owner into whose namespace the secrets from before owners had one were moved. */
const OWNER_STORAGE_KEY = 'owner_storage_marker'

const MANAGED_KEY_PREFIXES = [
  'provider_key_',
  'provider_oauth_',
  'custom_provider_key_',
  'custom_provider_headers_',
  ...GHOST_PREFIXES,
]
const isManagedSecretKey = (key: string) =>
  key === 'api_key' || MANAGED_KEY_PREFIXES.some((prefix) => key.startsWith(prefix))

export interface LegacySecretMigrationOptions {
  readonly storage: SecretStorage
  readonly hasLegacyClaim: (ownerId: string) => boolean
  readonly log: Logger
}

/** Moves the secrets of the time before owner namespaces to the one owner who has claimed that time's files. */
export function migrateLegacySecrets(ownerId: string, { storage, hasLegacyClaim, log }: LegacySecretMigrationOptions) {
  if (ownerId === LOCAL_DATA_OWNER_ID || !hasLegacyClaim(ownerId)) return
  const takenBy = storage.readSafe(OWNER_STORAGE_KEY)
  if (takenBy !== null && takenBy !== ownerId) return
  try {
    const prefix = ownerSecretPrefix(ownerId)
    for (const key of storage.keys().filter(isManagedSecretKey)) {
      if (storage.isPersistedSecretAbsent(prefix + key)) storage.move(key, prefix + key)
      else storage.removeFile(key)
    }
    if (!storage.writeSafe(OWNER_STORAGE_KEY, ownerId)) throw new Error('the owner marker could not be written')
    log.info('legacy provider secrets migrated into owner namespace', { ownerId })
  } catch (error) {
    log.warn('legacy provider secret migration failed', { ownerId, error: errorText(error) })
  }
}
