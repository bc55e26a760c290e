import {
  AUTH_ACCOUNT_LOGOUT_TOMBSTONES_KEY,
  AUTH_ACCOUNT_VAULT_KEY,
  AuthApiError,
  type SecretFiles,
} from '../../accounts'
import type { LockHandle } from '../../foundation/locks'
import { withCrossProcessLock } from '../../foundation/locks'
import type { Logger } from '../../foundation/types'
import {
  type AccountVault,
  AUTH_ACCOUNT_LOGOUT_TOMBSTONES_VERSION,
  emptyVault,
  parseTombstones,
  parseVault,
} from './records'

const LOCK_WAIT_MS = 5000
/** For a token that exists nowhere else any more. */
const WAIT_AFTER_ROTATION_MS = 60_000
const TOMBSTONES = AUTH_ACCOUNT_LOGOUT_TOMBSTONES_KEY
const VAULT = AUTH_ACCOUNT_VAULT_KEY

export interface VaultFilesOptions {
  readonly secrets: SecretFiles
  readonly lockPath: string
  /** A second instance on the same user data, which changes nothing. */
  readonly passive: boolean
  readonly log: Logger
  readonly now: () => number
}

export interface MutationOptions {
  readonly waitWhileBusyAfterRotation?: boolean
  /** A fresh sign-in begins anew where the old files can't be deciphered; copies of them stay. */
  readonly replaceUnreadable?: boolean
}

export interface VaultFiles {
  /** Null when there is none, or when it can't be read. */
  readVault(): AccountVault | null
  /** Changes the vault under the lock of all instances. What throws in the change leaves everything as it was. */
  mutateVault<T>(change: (vault: AccountVault) => T, options?: MutationOptions): Promise<T>
  /** Signs everybody out. `after` runs while the lock is held. */
  clearAuthAccountVault(change: (vault: AccountVault) => void, after: () => void): Promise<void>
  /** Keeps a logout also where the vault can't be written. */
  persistLogoutTombstoneOnly(accountKey: string): Promise<void>
  withVaultLock<T>(label: string, task: () => T, waitMs?: number): Promise<T>
}

type Tombstones =
  | { readonly kind: 'absent' }
  | { readonly kind: 'read'; readonly keys: readonly string[]; readonly ciphertext: string | null }
  | { readonly kind: 'unreadable'; readonly ciphertext: string | null }

/**
 * The accounts of this computer, in two files. The logged-out ones stand in a file of their own too, so that no failed
 * write of the vault brings one of them back. A reader takes both together: whatever moment the app dies at, an account
 * is either signed in or logged out.
 */
export function createVaultFiles({ secrets, lockPath, passive, log, now }: VaultFilesOptions): VaultFiles {
  async function withVaultLock<T>(label: string, task: () => T, waitMs = LOCK_WAIT_MS): Promise<T> {
    if (passive) {
      throw new AuthApiError('PASSIVE_AUTH_MUTATION_BLOCKED', 0, 'This instance may not change saved accounts')
    }
    return withCrossProcessLock(lockPath, { label, waitMs }, (lock: LockHandle) => {
      if (!lock.held) throw unavailable(`The saved accounts are locked (${lock.reason})`)
      return task()
    })
  }

  function readTombstones(): Tombstones {
    if (secrets.isAtomicPersistedSecretAbsent(TOMBSTONES)) return { kind: 'absent' }
    const text = secrets.readAtomicSafe(TOMBSTONES)
    const keys = text === null ? null : parseTombstones(text)
    const ciphertext = secrets.readAtomicSafeCiphertext(TOMBSTONES)
    return keys ? { kind: 'read', keys, ciphertext } : { kind: 'unreadable', ciphertext }
  }

  function writeAuthAccountLogoutTombstones(vault: Pick<AccountVault, 'loggedOutAccountKeys'>): boolean {
    const accountKeys = [...new Set(vault.loggedOutAccountKeys)]
    if (!accountKeys.length) return attempt(() => secrets.removeAtomicSafeOrThrow(TOMBSTONES))
    const record = { version: AUTH_ACCOUNT_LOGOUT_TOMBSTONES_VERSION, accountKeys }
    return secrets.writeAtomicSafe(TOMBSTONES, JSON.stringify(record))
  }

  function restoreTombstones(before: Tombstones): void {
    const what = before.kind === 'unreadable' ? 'unreadable auth logout tombstones' : 'auth logout tombstones'
    const done =
      before.kind === 'absent'
        ? attempt(() => secrets.removeAtomicSafeOrThrow(TOMBSTONES))
        : before.ciphertext !== null && secrets.writeAtomicSafeCiphertext(TOMBSTONES, before.ciphertext)
    if (!done) log.warn(`failed to restore ${what} after vault write failure`)
  }

  function writeAuthAccountVault(vault: AccountVault, replaceUnreadableLogoutTombstones = false): boolean {
    const before = readTombstones()
    if (before.kind === 'unreadable' && (!replaceUnreadableLogoutTombstones || before.ciphertext === null)) return false
    if (!writeAuthAccountLogoutTombstones(vault)) return false
    if (secrets.writeAtomicSafe(VAULT, JSON.stringify({ ...vault, version: 1 }))) return true
    restoreTombstones(before)
    return false
  }

  function readVault(): AccountVault | null {
    const text = secrets.readAtomicSafe(VAULT)
    const vault = text === null ? null : parseVault(text)
    if (!vault) return null
    const tombstones = readTombstones()
    if (tombstones.kind === 'read') {
      vault.loggedOutAccountKeys = [...new Set([...vault.loggedOutAccountKeys, ...tombstones.keys])]
    }
    for (const key of vault.loggedOutAccountKeys) {
      delete vault.resources[key]
      if (vault.activeAccountKey === key) vault.activeAccountKey = null
    }
    return vault
  }

  /** Keeps a copy of what nobody can read now, before it is written anew: the computer's key may come back. */
  function copyAside(key: string): void {
    const ciphertext = secrets.isCredentialEncryptionAvailable() ? secrets.readAtomicSafeCiphertext(key) : null
    if (ciphertext === null || !secrets.writeAtomicSafeCiphertext(`${key}_unreadable`, ciphertext)) {
      throw unavailable('The saved accounts cannot be read')
    }
  }

  return {
    readVault,
    withVaultLock,
    mutateVault: (change, { waitWhileBusyAfterRotation, replaceUnreadable = false } = {}) =>
      withVaultLock(
        'auth-account-vault',
        () => {
          const found = readVault()
          if (!found && !secrets.isAtomicPersistedSecretAbsent(VAULT)) {
            if (!replaceUnreadable) throw unavailable('The saved accounts cannot be read')
            copyAside(VAULT)
          }
          if (replaceUnreadable && readTombstones().kind === 'unreadable') copyAside(TOMBSTONES)
          const vault = found ?? emptyVault()
          const result = change(vault)
          if (!writeAuthAccountVault(vault, replaceUnreadable)) throw unavailable('Could not persist saved accounts')
          return result
        },
        waitWhileBusyAfterRotation ? WAIT_AFTER_ROTATION_MS : LOCK_WAIT_MS,
      ),

    clearAuthAccountVault: (change, after) =>
      withVaultLock('auth-account-vault-clear', () => {
        const vault: AccountVault = { ...emptyVault(), signedOutAt: now() }
        change(vault)
        if (!writeAuthAccountVault(vault, true)) throw unavailable('Could not clear saved accounts')
        after()
      }),

    persistLogoutTombstoneOnly: (accountKey) =>
      withVaultLock('auth-account-logout-tombstone', () => {
        const before = readTombstones()
        const keys = before.kind === 'read' ? before.keys : (readVault()?.loggedOutAccountKeys ?? [])
        // Who was logged out before must not come back because the list can't be read at this moment.
        if (before.kind === 'unreadable') copyAside(TOMBSTONES)
        if (!writeAuthAccountLogoutTombstones({ loggedOutAccountKeys: [...keys, accountKey] })) {
          throw unavailable('Could not persist saved account logout state')
        }
      }),
  }
}

export const unavailable = (text: string): AuthApiError => new AuthApiError('CREDENTIAL_STORE_UNAVAILABLE', 503, text)

function attempt(task: () => void): boolean {
  try {
    task()
    return true
  } catch {
    return false // The store has logged why.
  }
}
