/*
 * Trades the stored refresh token of a person for a short-lived account token, and uses that to
 * open a session or to fetch memberships. Both ways go through refresh, which lets callers for the
 * same realm and passport share one running request. refreshNow reads the vault, asks the service
 * and writes the new refresh token back before anybody gets the result.
 */
import type { AccountRealm } from '@marnu/maker-shared/channels'
import { AuthApiError } from '../../accounts'
import type { Membership, ResourcePair } from '../accountService/answers'
import type { MarnuAuthClient } from '../accountService/client'
import { type AccountMetadata, passportKeyOf } from '../vault/records'
import { bindResourcePairToSavedAccount, replacePassportSessionIfCurrent } from '../vault/rotation'
import type { VaultFiles } from '../vault/vaultFiles'

export type ClientFor = (realm: AccountRealm) => Promise<MarnuAuthClient>

export interface Passports {
  /** Signs in anew as one membership of a person who is still known to the service. */
  openSession(realm: AccountRealm, saved: AccountMetadata): Promise<ResourcePair>
  /** Asks which memberships the person has, and keeps them. */
  syncMemberships(realm: AccountRealm, passportId: string): Promise<void>
}

interface FreshPassport {
  readonly accountToken: string
  readonly accountRefreshToken: string
}

/** The sign-ins of persons. Each refresh token is good for one use, so a passport is refreshed once at a time. */
export function createPassports(files: VaultFiles, clientFor: ClientFor): Passports {
  const refreshing = new Map<string, Promise<FreshPassport>>()

  async function refreshNow(realm: AccountRealm, passportId: string): Promise<FreshPassport> {
    const stored = files.readVault()?.passports[passportKeyOf(realm, passportId)]
    if (!stored) throw new AuthApiError('ACCOUNT_REAUTH_REQUIRED', 401, 'This account has to sign in again')
    const client = await clientFor(realm)
    const fresh = await client.refreshAccount(stored.accountRefreshToken)
    // The old token is spent by now, so a write that failed is an error even though the service
    // has answered. Other results still hand the fresh tokens on.
    const result = await keep(realm, passportId, stored.accountRefreshToken, fresh.accountRefreshToken)
    if (result === 'write-failed') {
      throw new AuthApiError('CREDENTIAL_STORE_UNAVAILABLE', 503, 'Could not persist the account')
    }
    return fresh
  }

  const keep = (
    realm: AccountRealm,
    passportId: string,
    expectedAccountRefreshToken: string,
    accountRefreshToken: string,
    memberships?: readonly Membership[],
  ) =>
    replacePassportSessionIfCurrent(files, {
      realm,
      passportId,
      expectedAccountRefreshToken,
      accountRefreshToken,
      ...(memberships && { memberships }),
    })

  function refresh(realm: AccountRealm, passportId: string): Promise<FreshPassport> {
    const key = passportKeyOf(realm, passportId)
    let running = refreshing.get(key)
    if (!running) {
      // Nothing is awaited between the look into the map and the set, so two callers can't both
      // start. The entry goes after a failure too, so the next call tries anew instead of getting
      // the old error.
      running = refreshNow(realm, passportId).finally(() => refreshing.delete(key))
      refreshing.set(key, running)
    }
    return running
  }

  return {
    async openSession(realm, saved) {
      const { accountToken } = await refresh(realm, saved.passportId)
      const client = await clientFor(realm)
      const pair = await client.openSession(accountToken, saved.membershipId)
      return bindResourcePairToSavedAccount(pair, realm, saved)
    },
    async syncMemberships(realm, passportId) {
      const { accountToken, accountRefreshToken } = await refresh(realm, passportId)
      const client = await clientFor(realm)
      const memberships = await client.getAccountMemberships(accountToken)
      // The same token is passed as the expected and the new one, because refresh has already
      // stored it: only the memberships change. Here nothing but "stored" will do, since keeping
      // the list is the whole purpose.
      const result = await keep(realm, passportId, accountRefreshToken, accountRefreshToken, memberships)
      if (result !== 'stored') throw new Error(`the memberships could not be kept: ${result}`)
    },
  }
}
