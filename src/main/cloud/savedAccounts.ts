import type { SavedAccount } from '@marnu/maker-shared/channels'
import { AuthApiError } from '../accounts'
import { errorText } from '../foundation/errorCode'
import { timeLimit } from '../foundation/timeLimit'
import type { Logger } from '../foundation/types'
import { untilAborted } from '../foundation/untilAborted'
import type { ResourcePair } from './accountService/answers'
import type { AccountSession, SignedInAccount } from './signIn/accountSession'
import type { ClientFor, Passports } from './signIn/passports'
import { isFinalRefusal } from './signIn/refreshFailure'
import type { AccountMetadata, AccountVault, PassportSession } from './vault/records'
import {
  makeActive,
  removeLoggedOutVaultAccount,
  savedAccountSummaries,
  writeResourceSessionToVault,
} from './vault/vaultChanges'
import type { VaultFiles } from './vault/vaultFiles'

/** So long a switch waits to hear whether the sign-in still holds. */
const LONGEST_CHECK_MS = 5000

export interface SavedAccounts {
  list(): readonly SavedAccount[]
  /** Throws ACCOUNT_NOT_FOUND where there is none. */
  find(accountKey: string): SavedAccount
  /** Asks the cloud which memberships there are, then answers the list. */
  syncSavedAccounts(): Promise<readonly SavedAccount[]>
  /**
   * Finds the sign-in of a saved account, and fails where it has ended. One that was used here before needs no network.
   */
  prepareSwitch(accountKey: string): Promise<PreparedSwitch>
  /** Takes the account out of the files and answers what is to be ended at the service. */
  forget(account: SavedAccount, change?: (vault: AccountVault) => void): Promise<PassportSession | null>
  revokeLoggedOutAccountBestEffort(
    account: SavedAccount,
    accessToken: string | null,
    passport: PassportSession | null,
  ): void
}

export interface PreparedSwitch {
  readonly account: SignedInAccount
  /** Makes it the active account; the answer is what the session begins with. */
  commit(): Promise<{ readonly refreshToken: string; readonly pair: ResourcePair | undefined }>
}

export function createSavedAccounts(options: {
  readonly files: VaultFiles
  readonly passports: Passports
  readonly clientFor: ClientFor
  readonly renewKept: AccountSession['renewKept']
  /** Whose data is open. */
  readonly currentKey: () => string | null
  /** Ends the session behind an access token. */
  readonly logOutAtService: (realm: SavedAccount['realm'], accessToken: string) => Promise<unknown>
  readonly passive: boolean
  readonly now: () => number
  readonly log: Logger
}): SavedAccounts {
  const { files, passports, clientFor, currentKey, passive, now, log } = options

  function list(): readonly SavedAccount[] {
    const vault = files.readVault()
    return vault ? savedAccountSummaries(vault, currentKey()) : []
  }

  function find(accountKey: string): SavedAccount {
    const account = list().find((one) => one.accountKey === accountKey)
    if (!account) throw new AuthApiError('ACCOUNT_NOT_FOUND', 404, 'There is no such saved account')
    return account
  }

  /** Only a refusal keeps a switch from happening. Whatever else the service does, the data lies on this computer. */
  async function checkKept(account: SignedInAccount, refreshToken: string): Promise<ResourcePair | undefined> {
    // Its token would be used up, and the next one not kept.
    if (passive) return undefined
    try {
      return await untilAborted(options.renewKept(account, refreshToken), timeLimit(LONGEST_CHECK_MS))
    } catch (error) {
      if (isFinalRefusal(error)) sayWhoHasToSignIn(error)
      log.info('a switch goes ahead unchecked', { error: errorText(error) })
      return undefined
    }
  }

  async function revokePassport({ realm, accountRefreshToken }: PassportSession): Promise<void> {
    const client = await clientFor(realm)
    const { accountToken } = await client.refreshAccount(accountRefreshToken)
    await client.logoutAccount(accountToken)
  }

  return {
    list,
    find,
    async syncSavedAccounts() {
      if (passive) return list()
      for (const { realm, passportId } of Object.values(files.readVault()?.passports ?? {})) {
        try {
          await passports.syncMemberships(realm, passportId)
        } catch (error) {
          if (isFinalRefusal(error)) continue
          log.warn('saved account membership sync failed transiently', { error: errorText(error) })
        }
      }
      return list()
    },

    async prepareSwitch(accountKey) {
      const found = find(accountKey)
      const { realm } = found
      const metadata = profileOf(found)
      const account = { accountKey, realm, metadata }
      const stored = files.readVault()?.resources[accountKey]
      const pair = stored
        ? await checkKept(account, stored.refreshToken)
        : await passports.openSession(realm, metadata).catch(sayWhoHasToSignIn)
      return {
        account,
        commit: () =>
          files.mutateVault((vault) => {
            if (vault.loggedOutAccountKeys.includes(accountKey)) {
              throw new AuthApiError('ACCOUNT_NOT_FOUND', 404, 'The account was logged out meanwhile')
            }
            if (pair && !stored) writeResourceSessionToVault(vault, pair, realm, metadata.passportId, { now: now() })
            const kept = vault.resources[accountKey]
            if (!kept) throw new AuthApiError('ACCOUNT_REAUTH_REQUIRED', 401, 'This account has to sign in again')
            vault.resources[accountKey] = { ...kept, lastUsedAt: now() }
            makeActive(vault, accountKey)
            return { refreshToken: kept.refreshToken, pair }
          }),
      }
    },

    async forget(account, change = () => {}) {
      try {
        return await files.mutateVault((vault) => {
          const passport = removeLoggedOutVaultAccount(vault, account)
          change(vault)
          return passport
        })
      } catch (error) {
        log.warn('a logged-out account stays in the vault, marked as such', { error: errorText(error) })
        await files.persistLogoutTombstoneOnly(account.accountKey)
        return null
      }
    },

    revokeLoggedOutAccountBestEffort({ realm }, accessToken, passport) {
      // The account is gone from this computer already; the service forgets it in time by itself.
      if (accessToken) options.logOutAtService(realm, accessToken).catch(() => undefined)
      if (passport) revokePassport(passport).catch(() => undefined)
    },
  }
}

/** What the vault keeps of a listed account. */
export function profileOf({ realm: _, isCurrent: __, accountKey: ___, ...metadata }: SavedAccount): AccountMetadata {
  return metadata
}

function sayWhoHasToSignIn(error: unknown): never {
  if (!isFinalRefusal(error)) throw error
  throw new AuthApiError('ACCOUNT_REAUTH_REQUIRED', 401, 'This account has to sign in again')
}
