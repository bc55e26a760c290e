import type { AccountRealm } from '@marnu/maker-shared/channels'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { AuthApiError } from '../accounts'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import { untilAborted } from '../foundation/untilAborted'
import type { ResourcePair } from './accountService/answers'
import { mapAccountToAuthUser } from './authState'
import type { SavedAccounts } from './savedAccounts'
import type { AccountSession, Refusal, SignedInAccount } from './signIn/accountSession'
import type { SignInOutcome } from './signIn/loginFlow'
import type { ChangeOwner, NextOwner, OwnerChangeRequest } from './signIn/ownerChange'
import type { PersistedSession } from './vault/persistedSession'
import { accountKeyOf, metadataOf } from './vault/records'
import { removeRejectedResourceSession } from './vault/rotation'
import { writePassportSessionToVault, writeResourceSessionToVault } from './vault/vaultChanges'
import type { VaultFiles } from './vault/vaultFiles'

export interface AccountChangeOptions {
  readonly files: VaultFiles
  readonly persisted: PersistedSession
  readonly saved: SavedAccounts
  readonly session: AccountSession
  readonly changeOwner: ChangeOwner
  readonly passive: boolean
  /** As an attempt begins, and after it, also when it has failed. */
  readonly onChanged: () => void
  /** Signing in has kept an account that was about to be deleted. */
  readonly onDeletionRestored: (accountKey: string) => void
  /** Right before a sign-in ends for good: what is kept only with it goes. */
  readonly onSignOut: (accountKey: string) => Promise<void>
  /** Whose services are asked from now on; null for nobody's. */
  readonly setRealm: (realm: AccountRealm | null) => void
  readonly log: Logger
}

export interface AccountChanges {
  /** Keeps a fresh sign-in. `assertCurrent` throws once the user has done something else. */
  signIn(outcome: SignInOutcome, assertCurrent: () => void): Promise<void>
  /** Opens the data of whoever was signed in when the app ended. Needs no network, and never fails. */
  restore(): Promise<void>
  switchTo(accountKey: string): Promise<void>
  /** A switch that still waits for the service fails with AUTH_FLOW_SUPERSEDED. */
  cancelSwitch(): void
  logOut(accountKey: string): Promise<void>
  /** Opens the data that belongs to no account. */
  workLocally(): Promise<void>
  expireRuntimeAuth(refusal: Refusal): Promise<void>
  /** The data of one owner makes way for that of the next. */
  isOpening(): boolean
  /** Nobody is signed in, because the service has refused whoever was. */
  hasSignInEnded(): boolean
  /** Until no change is under way. One that waits for the end of turns doesn't count. */
  whenSettled(): Promise<void>
  /** The account was about to be deleted, and signing in has kept it. */
  hasRestoredDeletion(accountKey: string): boolean
}

/**
 * Every change of who is signed in. Each lasts from one write of the vault, which happens while nobody's data is open;
 * whatever moment the app dies at, the next start finds the state before it or the one after it.
 */
export function createAccountChanges(options: AccountChangeOptions): AccountChanges {
  const { files, persisted, saved, session, passive, log } = options
  const inOrder = createWorkQueue()
  let deletionRestoredFor: string | null = null

  /** An expired sign-in waits for the end of running turns, and nobody has to wait for that with it. */
  let expiry = new AbortController()
  let refusal: Refusal | null = null
  const running = new Set<Promise<void>>()
  let isOpening = false
  let hasSignInEnded = false
  /** What asks the service before a switch begins. */
  let preparing = new AbortController()
  const noted = () => undefined

  const cancelSwitch = () =>
    preparing.abort(new AuthApiError('AUTH_FLOW_SUPERSEDED', 409, 'The user has done something else'))

  function change(wanted: Omit<OwnerChangeRequest, 'signal'>): Promise<void> {
    expiry.abort()
    const own = new AbortController()
    const isExpiry = wanted.reason === 'expired'
    if (isExpiry) expiry = own
    else cancelSwitch()
    const commit = async () => {
      isOpening = true
      const left = session.isRefused() ? refusal : null
      await wanted.commit()
      hasSignInEnded = isExpiry
      if (!left || isExpiry) return
      // The change has happened. A token that nobody takes does no harm where it stays.
      await forgetRefused(left).catch((error) => log.warn('a refused token is still kept', { error: errorText(error) }))
    }
    const request = { ...wanted, commit, signal: own.signal }
    const done = inOrder(async () => {
      try {
        own.signal.throwIfAborted()
        // Until the last turns have ended everything stays as it is.
        if (!isExpiry) {
          isOpening = true
          options.onChanged()
        }
        if ((await options.changeOwner(request)) === 'done') return
        throw new AuthApiError('ACCOUNTS_NOT_AVAILABLE', 0, 'The data of accounts cannot be opened yet')
      } finally {
        isOpening = false
        options.onChanged()
        // Who wanted to sign in again and didn't is still refused.
        if (!isExpiry && refusal && session.isRefused()) void expireRuntimeAuth(refusal)
      }
    })
    if (!isExpiry) {
      const ended = done.then(noted, noted).finally(() => running.delete(ended))
      running.add(ended)
    }
    return done
  }

  function begin(account: SignedInAccount, refreshToken: string, pair?: ResourcePair): void {
    options.setRealm(account.realm)
    session.begin(account, refreshToken, pair)
  }

  function end(): void {
    if (!passive) persisted.remove()
    session.end()
    options.setRealm(null)
  }

  async function forgetRefused({ account, rejectedRefreshTokens }: Refusal): Promise<void> {
    if (!passive) await removeRejectedResourceSession(files, account.accountKey, rejectedRefreshTokens)
  }

  /** The pages say already that the user has to sign in again; the data closes when running turns have ended. */
  async function expireRuntimeAuth(refused: Refusal): Promise<void> {
    refusal = refused
    const epoch = session.epoch()
    log.warn('the sign-in is over', { reason: refused.reason })
    try {
      await change({
        next: { kind: 'signed-out' },
        reason: 'expired',
        async commit() {
          if (session.epoch() !== epoch) {
            throw new AuthApiError('AUTH_FLOW_SUPERSEDED', 409, 'Somebody has signed in meanwhile')
          }
          await options.onSignOut(refused.account.accountKey)
          await forgetRefused(refused)
          end()
        },
      })
    } catch (error) {
      if (session.epoch() !== epoch) return
      log.error('runtime auth expiry owner transition failed', { error: errorText(error) })
    }
  }

  return {
    cancelSwitch,
    isOpening: () => isOpening,
    hasSignInEnded: () => hasSignInEnded,
    async whenSettled() {
      while (running.size) await Promise.all(running)
    },
    hasRestoredDeletion: (accountKey) => deletionRestoredFor === accountKey,

    async signIn({ realm, passport, pair }, assertCurrent) {
      const { passportId, accountRefreshToken, memberships, deletionRestored } = passport
      const accountKey = accountKeyOf(realm, pair.membership.id)
      const account = { accountKey, realm, metadata: metadataOf(pair.membership, passportId) }
      await change({
        next: ownerOf(account),
        reason: 'signed-in',
        async commit() {
          assertCurrent()
          await files.mutateVault(
            (vault) => {
              const fresh = { now: Date.now(), restoreLoggedOutAccount: true }
              writeResourceSessionToVault(vault, pair, realm, passportId, fresh)
              writePassportSessionToVault(vault, { realm, passportId, accountRefreshToken, memberships })
            },
            { replaceUnreadable: true },
          )
          deletionRestoredFor = deletionRestored ? accountKey : null
          if (deletionRestored) options.onDeletionRestored(accountKey)
          begin(account, pair.refreshToken, pair)
        },
      })
    },

    async restore() {
      try {
        const active = passive ? null : await persisted.reconcileDesktopActiveAuthSession()
        if (!active) return
        const { accountKey, realm, metadata, refreshToken } = active
        const account = { accountKey, realm, metadata }
        const commit = async () => begin(account, refreshToken)
        await change({ next: ownerOf(account), reason: 'restored', commit })
      } catch (error) {
        log.error('the stored sign-in could not be opened', { error: errorText(error) })
      }
    },

    async switchTo(accountKey) {
      cancelSwitch()
      if (saved.find(accountKey).isCurrent && !session.isRefused()) return
      preparing = new AbortController()
      const { account, commit } = await untilAborted(saved.prepareSwitch(accountKey), preparing.signal)
      await change({
        next: ownerOf(account),
        reason: 'switched',
        async commit() {
          const { refreshToken, pair } = await commit()
          begin(account, refreshToken, pair)
        },
      })
    },

    async logOut(accountKey) {
      const account = saved.find(accountKey)
      if (session.current()?.accountKey !== accountKey) {
        await options.onSignOut(accountKey)
        saved.revokeLoggedOutAccountBestEffort(account, null, await saved.forget(account))
        return
      }
      await change({
        next: { kind: 'signed-out' },
        reason: 'signed-out',
        async commit() {
          const token = session.tokens.current()?.value ?? null
          await options.onSignOut(accountKey)
          const passport = await saved.forget(account, (vault) => {
            vault.signedOutAt = Date.now()
          })
          end()
          saved.revokeLoggedOutAccountBestEffort(account, token, passport)
        },
      })
    },

    workLocally: () =>
      change({
        next: { kind: 'local' },
        reason: 'switched',
        async commit() {
          const rest = files.mutateVault((vault) => {
            vault.activeAccountKey = null
            delete vault.signedOutAt
          })
          // Who isn't signed in may work also where the files of accounts can't be read.
          await (session.current() ? rest : rest.catch((error) => log.warn('no account is left', errorText(error))))
          end()
        },
      }),

    expireRuntimeAuth,
  }
}

const ownerOf = (account: SignedInAccount): NextOwner => ({
  kind: 'account',
  ownerId: account.accountKey,
  realm: account.realm,
  user: mapAccountToAuthUser(account),
})
