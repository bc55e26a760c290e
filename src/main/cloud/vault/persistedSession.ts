/*
 * Keeps a small record of the active sign-in's realm and refresh token in step with the vault.
 * Reconciling reads the vault under its lock, then rewrites the record or removes it; mirroring
 * takes a token straight from the caller, with neither lock nor vault. In both the record is
 * written before anything relies on it, because the mirror to the older token file checks itself
 * against that record.
 */
import type { AccountRealm } from '@marnu/maker-shared/channels'
import { ACCOUNT_REALMS } from '@marnu/maker-shared/channels'
import { parseJson } from '@marnu/maker-shared/records'
import * as z from 'zod'
import {
  AUTH_ACCOUNT_VAULT_KEY,
  AUTH_SESSION_KEY,
  LEGACY_ACCOUNT_REFRESH_TOKEN_KEY,
  LEGACY_REFRESH_TOKEN_KEY,
  LEGACY_RESOURCE_REFRESH_TOKEN_KEY,
  type SecretFiles,
} from '../../accounts'
import type { Logger } from '../../foundation/types'
import type { AccountVault, ResourceSession } from './records'
import { unavailable, type VaultFiles } from './vaultFiles'

/**
 * A record with another version, an unknown realm or an empty token doesn't parse and counts as no
 * record.
 */
const recordSchema = z
  .object({ version: z.literal(1), realm: z.enum(ACCOUNT_REALMS), refreshToken: z.string().min(1) })
  .readonly()

const LEGACY_KEYS = [LEGACY_RESOURCE_REFRESH_TOKEN_KEY, LEGACY_ACCOUNT_REFRESH_TOKEN_KEY, LEGACY_REFRESH_TOKEN_KEY]

export interface ActiveResource extends ResourceSession {
  readonly accountKey: string
}

export interface PersistedSession {
  /**
   * Who is signed in according to the files, null for nobody. The vault decides, since it changes in one piece; the
   * record beside it, which older versions read, is made to agree.
   */
  reconcileDesktopActiveAuthSession(): Promise<ActiveResource | null>
  /** Follows each change of the active token. A failure costs nothing but the older versions' sign-in. */
  mirror(refreshToken: string, realm: AccountRealm): void
  remove(): void
}

export function createPersistedSession({
  secrets,
  files,
  buildRealm,
  log,
}: {
  readonly secrets: SecretFiles
  readonly files: Pick<VaultFiles, 'readVault' | 'withVaultLock'>
  readonly buildRealm: AccountRealm
  readonly log: Logger
}): PersistedSession {
  // The fixed order of the fields matters: `write` compares whole texts, so the same token and
  // realm must give the same string.
  const textOf = (realm: AccountRealm, refreshToken: string) => JSON.stringify({ version: 1, realm, refreshToken })

  function write(realm: AccountRealm, refreshToken: string): boolean {
    const text = textOf(realm, refreshToken)
    // True means that the record holds this token, whether it was written now or stood there
    // already.
    return secrets.readSafe(AUTH_SESSION_KEY) === text || secrets.writeSafe(AUTH_SESSION_KEY, text)
  }

  function remove(): void {
    for (const key of [AUTH_SESSION_KEY, ...LEGACY_KEYS]) secrets.removeSafe(key)
  }

  /** Only where an older version still keeps its file, which knows nothing of realms. */
  function mirrorLegacyResourceRefreshToken(refreshToken: string, realm: AccountRealm): void {
    const key = LEGACY_RESOURCE_REFRESH_TOKEN_KEY
    // The older file is never created here, and a token of another realm stays out because the
    // file couldn't say which realm it belongs to.
    if (realm !== buildRealm || secrets.isPersistedSecretAbsent(key) || secrets.readSafe(key) === refreshToken) return
    if (!secrets.writeSafe(key, refreshToken)) {
      log.warn(
        'failed to mirror the rotated refresh token into the legacy credential file; older shared-userData instances may not catch up until the next rotation',
      )
      return
    }
    // Read again because no lock is held: if the record says 'third' by now while 'second' was
    // just mirrored, 'second' is taken back.
    const stored = recordSchema.safeParse(parseJson(secrets.readSafe(AUTH_SESSION_KEY) ?? '')).data
    if (stored?.refreshToken === refreshToken && stored.realm === realm) return
    const cause = stored
      ? 'persisted auth session advanced past the mirrored token'
      : 'persisted auth session disappeared'
    const removal = secrets.removeSafeIfUnchanged(key, refreshToken)
    log.warn(`${cause} while mirroring the legacy refresh token — rolled back the mirror (${removal})`)
  }

  return {
    remove,
    mirror(refreshToken, realm) {
      if (write(realm, refreshToken)) mirrorLegacyResourceRefreshToken(refreshToken, realm)
      else log.warn('the persisted auth session could not follow the vault')
    },
    async reconcileDesktopActiveAuthSession() {
      // Without a vault there is nothing to agree with, so the record stays untouched and no lock
      // is needed.
      if (secrets.isAtomicPersistedSecretAbsent(AUTH_ACCOUNT_VAULT_KEY)) return null
      return files.withVaultLock('auth-account-vault-reconcile', () => {
        const vault = files.readVault()
        const active = vault && activeResource(vault)
        if (active) {
          if (!write(active.realm, active.refreshToken)) throw unavailable('Could not persist the active sign-in')
          return active
        }
        // A vault that can't be read also ends in null, but proves no sign-out, so the files stay.
        if (vault) remove()
        return null
      })
    },
  }
}

/**
 * An active key alone isn't enough: with 'global:a' active but no session under it, or with
 * `signedOutAt` set, nobody is signed in.
 */
export function activeResource(vault: AccountVault): ActiveResource | null {
  const accountKey = vault.activeAccountKey
  const resource = accountKey === null ? undefined : vault.resources[accountKey]
  return accountKey !== null && resource && vault.signedOutAt === undefined ? { ...resource, accountKey } : null
}
