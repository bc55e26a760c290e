/*
 * Assembles the secret store from its parts and returns their members as one flat object. One
 * storage and one owner resolver serve the provider, ghost and companion secrets, and the resolver
 * asks the session for the owner when it needs him, so the store needn't be rebuilt when he
 * changes.
 */
import { createHook } from '@marnu/maker-shared/hook'
import type { AppSessions, Secrets } from '../types'
import { createCompanionSecrets } from './companionSecrets'
import { createGhostSecrets } from './ghostSecrets'
import { migrateLegacySecrets } from './legacySecretMigration'
import { createOwnerSecrets } from './ownerSecrets'
import { createProviderSecrets } from './providerSecrets'
import { createSecretFiles, type SecretFilesOptions } from './secretFiles'

export interface SecretsOptions extends SecretFilesOptions {
  readonly session: Pick<AppSessions, 'getActiveAppSession' | 'isAppSessionBoundaryPending'>
}

export function createSecrets({ session, ...options }: SecretsOptions): Secrets {
  const { log } = options
  const storage = createSecretFiles(options)
  const owner = createOwnerSecrets(storage, () => session.getActiveAppSession().dataOwnerId)
  const hasLegacyOwnerNamespaceClaim = createHook<(ownerId: string) => boolean>(() => false)
  // Where two parts share a member name, the later spread wins, so the order matters.
  return {
    ...storage,
    ...owner.io,
    ...createProviderSecrets(owner, storage, log),
    ...createGhostSecrets(owner, storage, log),
    ...createCompanionSecrets(owner, storage, session),
    resolveOwnerScopedSecretStorageKey: owner.resolveStorageKey,
    hasLegacyOwnerNamespaceClaim,
    // Takes the owner from the caller, not from the session, and is given the plain storage
    // instead of the owner-bound io.
    migrateLegacySecretsForCloudOwner: (ownerId) =>
      migrateLegacySecrets(ownerId, { storage, hasLegacyClaim: hasLegacyOwnerNamespaceClaim.call, log }),
  }
}
