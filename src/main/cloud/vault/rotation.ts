import type { AccountRealm } from '@marnu/maker-shared/channels'
import { AuthApiError } from '../../accounts'
import type { Membership, ResourcePair } from '../accountService/answers'
import { type AccountMetadata, accountKeyOf, passportKeyOf } from './records'
import { writePassportSessionToVault, writeResourceSessionToVault } from './vaultChanges'
import type { VaultFiles } from './vaultFiles'

// A service takes each refresh token once and gives the next one. The next one is kept only while the token that it
// follows is still the stored one: no older token ever replaces a newer one.

interface ResourceRotation {
  readonly accountKey: string
  readonly expectedRefreshToken: string
  readonly pair: ResourcePair
  readonly realm: AccountRealm
  readonly passportId: string
}

export function replaceResourceSessionIfCurrent(
  files: VaultFiles,
  { accountKey, expectedRefreshToken, pair, realm, passportId }: ResourceRotation,
): Promise<'stored' | 'stale' | 'missing'> {
  return files.mutateVault(
    (vault) => {
      const stored = vault.resources[accountKey]
      if (!stored) return 'missing'
      if (stored.refreshToken !== expectedRefreshToken) return 'stale'
      writeResourceSessionToVault(vault, pair, realm, passportId, { now: stored.lastUsedAt, markActive: false })
      return 'stored'
    },
    { waitWhileBusyAfterRotation: true },
  )
}

interface PassportRotation {
  readonly realm: AccountRealm
  readonly passportId: string
  readonly expectedAccountRefreshToken: string
  readonly accountRefreshToken: string
  readonly memberships?: readonly Membership[]
}

export async function replacePassportSessionIfCurrent(
  files: VaultFiles,
  { expectedAccountRefreshToken, ...passport }: PassportRotation,
): Promise<'stored' | 'stale' | 'write-failed'> {
  try {
    return await files.mutateVault(
      (vault) => {
        const stored = vault.passports[passportKeyOf(passport.realm, passport.passportId)]
        if (stored?.accountRefreshToken !== expectedAccountRefreshToken) return 'stale'
        writePassportSessionToVault(vault, passport)
        return 'stored'
      },
      { waitWhileBusyAfterRotation: true },
    )
  } catch (error) {
    if (error instanceof AuthApiError && error.code === 'CREDENTIAL_STORE_UNAVAILABLE') return 'write-failed'
    throw error
  }
}

/** Only what is still the refused token goes: another instance may have stored a good one meanwhile. */
export function removeRejectedResourceSession(
  files: VaultFiles,
  accountKey: string,
  rejectedRefreshTokens: readonly string[],
): Promise<'removed' | 'stale' | 'missing'> {
  return files.mutateVault((vault) => {
    const stored = vault.resources[accountKey]
    if (!stored) return 'missing'
    if (!rejectedRefreshTokens.includes(stored.refreshToken)) return 'stale'
    delete vault.resources[accountKey]
    if (vault.activeAccountKey === accountKey) vault.activeAccountKey = null
    return 'removed'
  })
}

/** What the service answers has to be the account that was asked for. */
export function bindResourcePairToSavedAccount(
  pair: ResourcePair,
  realm: AccountRealm,
  saved: Pick<AccountMetadata, 'membershipId' | 'passportId'>,
): ResourcePair {
  const { membership } = pair
  const isSame =
    accountKeyOf(realm, membership.id) === accountKeyOf(realm, saved.membershipId) &&
    (membership.passportId === null || membership.passportId === saved.passportId)
  if (!isSame) {
    const text = 'Refreshed resource session does not match the selected saved account'
    throw new AuthApiError('INVALID_RESPONSE', 502, text)
  }
  return { ...pair, membership: { ...membership, passportId: saved.passportId } }
}
