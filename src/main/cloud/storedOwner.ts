import path from 'node:path'
import { AUTH_ACCOUNT_VAULT_KEY, type SecretFiles } from '../accounts'
import { createLogger } from '../foundation/logger'
import { activeResource } from './vault/persistedSession'
import { createVaultFiles } from './vault/vaultFiles'

export const vaultLockPath = (userDataDir: string): string => path.join(userDataDir, 'auth-account-vault.lock')

/**
 * Whose data a start opens, from the encrypted files alone: null where no account was in use. "signed-out" is what the
 * user has wanted; with "unreadable" files, behind a locked key store say, nobody can tell. `initialize` then goes on
 * with the same owner.
 */
export function readStoredOwner(
  userDataDir: string,
  secrets: SecretFiles,
): { readonly ownerId: string } | 'signed-out' | 'unreadable' | null {
  const lockPath = vaultLockPath(userDataDir)
  const files = createVaultFiles({ secrets, lockPath, passive: true, log: createLogger('cloud'), now: Date.now })
  const vault = files.readVault()
  if (!vault) return secrets.isAtomicPersistedSecretAbsent(AUTH_ACCOUNT_VAULT_KEY) ? null : 'unreadable'
  const active = activeResource(vault)
  if (active) return { ownerId: active.accountKey }
  return vault.signedOutAt === undefined ? null : 'signed-out'
}
