/*
 * Holds what the signed-in account can spend, for the views that show it. The first view to mount
 * starts the listeners on the account, the model access status and the spending; a later one only
 * asks again when the last read is over a minute old. Every path ends in refresh, which asks
 * nothing without a settled cloud account, and otherwise reads a balance for a personal account or
 * a quota for other kinds and merges it into the snapshot.
 */
import type { AuthState, KeyQuota, ModelAccessBalance, ModelAccessStatus } from '@marnu/maker-shared/channels'
import { GATEWAY_PROVIDER_ID } from '@marnu/maker-shared/modelCatalog'
import { useEffect } from 'react'
import { hostBridge } from '../host'
import { createPageLogger } from '../log'
import { Store } from '../ui/Store'
import { useStore } from '../ui/useStore'
import { account } from './account'

const FRESH_MS = 60_000
/** The service needs a moment until a turn stands on the bill. */
const AFTER_TURN_MS = 5000

export interface AccountCredit {
  /** Null without an account. */
  readonly account: AuthState | null
  readonly status: ModelAccessStatus['state']
  readonly balance: ModelAccessBalance | null
  /** What an organisation lets its member spend. */
  readonly quota: KeyQuota | null
  readonly isLoading: boolean
}

const log = createPageLogger('renderer/account-credit')
const NOTHING: AccountCredit = { account: null, status: 'idle', balance: null, quota: null, isLoading: false }

export const isOfCloud = (account: AuthState | null): account is AuthState =>
  account?.mode === 'cloud' && account.dataOwnerId !== null && !account.ownerBoundaryPending
export const isPersonal = ({ user }: AuthState) => user?.membershipKind === 'personal'

/** What the account can spend, read when somebody looks and after work that cost something. */
class AccountCreditStore extends Store<AccountCredit> {
  #isFollowing = false
  #readAt = 0
  /**
   * The number of the newest read. An answer with a lower one is dropped, so a slow early read
   * can't overwrite a later one.
   */
  #latest = 0
  #afterTurn: ReturnType<typeof setTimeout> | undefined

  constructor() {
    super(NOTHING)
  }

  readonly follow = (): void => {
    if (!this.#isFollowing) {
      this.#isFollowing = true
      account.subscribe(this.#take)
      hostBridge.modelAccess.onStatusChanged(({ state }) => {
        this.replace({ ...this.getSnapshot(), status: state })
        void this.refresh()
      })
      hostBridge.spending.onChanged(() => {
        if (!isOfCloud(this.getSnapshot().account)) return
        // Each report starts the wait anew: reports at 0 and 3 seconds lead to one read at 8.
        clearTimeout(this.#afterTurn)
        this.#afterTurn = setTimeout(() => void this.refresh(), AFTER_TURN_MS)
      })
      void this.#begin()
    } else if (Date.now() - this.#readAt > FRESH_MS) void this.refresh()
  }

  async #begin(): Promise<void> {
    try {
      const { state } = await hostBridge.modelAccess.readStatus()
      this.replace({ ...this.getSnapshot(), status: state })
    } catch (error) {
      log.warn('whether the account has models is not known', { error })
    }
    // Runs after a failed status read too, and takes in an account that was known before this
    // store began to listen.
    this.#take()
  }

  readonly #take = (): void => {
    const before = this.getSnapshot()
    const { state = null } = account.getSnapshot()
    this.replace({ ...before, account: state })
    // Comes after the replace, because refresh reads the account from the snapshot. The first
    // state counts as a change as well, since undefined differs from both true and false.
    if (state?.isAuthenticated !== before.account?.isAuthenticated) void this.refresh()
  }

  readonly refresh = async (): Promise<void> => {
    const { account } = this.getSnapshot()
    if (!isOfCloud(account)) return
    const mine = ++this.#latest
    // Set before the answer is there, so a failed read also holds off the next view for a minute.
    this.#readAt = Date.now()
    this.replace({ ...this.getSnapshot(), isLoading: true })
    try {
      const read = isPersonal(account)
        ? { balance: await hostBridge.billing.getBalance() }
        : { quota: await readQuota() }
      // The snapshot is read again after the wait: a status that arrived meanwhile would be lost
      // with an older copy.
      if (mine === this.#latest) this.replace({ ...this.getSnapshot(), ...read, isLoading: false })
    } catch (error) {
      log.info('what the account can spend is not known', { error })
      if (mine === this.#latest) this.replace({ ...this.getSnapshot(), isLoading: false })
    }
  }
}

async function readQuota(): Promise<KeyQuota | null> {
  const quotas = await hostBridge.accountUsage.readKeyQuotas()
  return quotas.find(({ providerId }) => providerId === GATEWAY_PROVIDER_ID) ?? null
}

export const accountCredit = new AccountCreditStore()

export function useAccountCredit(): AccountCredit {
  useEffect(accountCredit.follow, [])
  return useStore(accountCredit)
}
