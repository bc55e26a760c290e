import type { AppOwner, AuthState } from '@marnu/maker-shared/channels'
import { hostBridge } from '../host'
import { createPageLogger } from '../log'
import { translate } from '../texts'
import { notices } from '../ui/notices'
import { Store } from '../ui/Store'
import { useStore } from '../ui/useStore'
import { appSession } from './appSession'
import { untilAtRest } from './sessions/untilAtRest'

export interface AccountView {
  /** The app knows a cloud where one can sign in. Without one nothing of accounts shows. */
  readonly isOffered: boolean
  /** Undefined until the host has told it. */
  readonly state?: AuthState
}

const log = createPageLogger('renderer/account')
const RETRY_MS = 2_000

const DELETION_KEPT_KEY = 'marnu.deletionKept'

/** Who is signed in. */
class AccountStore extends Store<AccountView> {
  #startAnew: (owner: AppOwner) => void = () => {}
  /** What this window has asked for and not heard of yet. */
  #changes = 0
  /** The page is about to be loaded for another owner. */
  #isLeaving = false

  constructor() {
    super({ isOffered: false })
  }

  /**
   * Begins with the owner that came with the page. Who that is in the cloud is asked once the first view stands. All that
   * the page knows belongs to this one owner: with another one it has to start anew.
   */
  readonly follow = (startAnew: (owner: AppOwner) => void): void => {
    const owner = hostBridge.account.readOwner()
    if (!owner) return
    this.#startAnew = startAnew
    this.replace({ isOffered: true })
    appSession.begin(owner, owner.dataOwnerId === null)
    hostBridge.account.onStateChanged(this.#take)
    void this.#ask()
  }

  /**
   * Covers the window once the host exchanges the owner's data; while the cloud is asked before that, the user can go on.
   * Rejects when everything stays as it was.
   */
  readonly change = async (work: () => Promise<AuthState>): Promise<void> => {
    this.#changes++
    try {
      this.#take(await work())
    } finally {
      this.#changes--
      if (!this.#isLeaving && !this.#changes) appSession.change({ isChangingOwner: false })
    }
  }

  readonly #take = (state: AuthState): void => {
    // It tells half of the one owner and half of the other.
    if (state.ownerBoundaryPending) {
      if (this.#changes) appSession.change({ isChangingOwner: true })
      return
    }
    if (this.#isShown(state)) {
      this.replace({ isOffered: true, state })
      if (state.accountDeletionRestored) tellOnce(state.user?.accountKey ?? '')
    } else this.#leave(state)
  }

  /** Once: whoever has asked for the change hears of it twice. */
  #leave(next: AppOwner): void {
    if (this.#isLeaving) return
    this.#isLeaving = true
    appSession.change({ isChangingOwner: true })
    this.#startAnew(next)
  }

  #isShown({ dataOwnerId, ownerGeneration }: AppOwner): boolean {
    const shown = appSession.getSnapshot()
    return (shown.dataOwnerId ?? null) === dataOwnerId && shown.dataOwnerRecoveryEpoch === ownerGeneration
  }

  async #ask(): Promise<void> {
    try {
      if (appSession.getSnapshot().isInitializing) {
        const owner = await hostBridge.account.whenOpened()
        // The drafts, say, were read as nobody's.
        if (owner.dataOwnerId !== null) return this.#leave(owner)
        appSession.begin(owner)
      } else await untilAtRest()
      const state = await hostBridge.account.initialize()
      if (state) this.#take(state)
    } catch (error) {
      log.warn('who is signed in is not known yet', error)
      setTimeout(() => void this.#ask(), RETRY_MS)
    }
  }
}

/** A page that is loaded anew hears of it again. */
function tellOnce(accountKey: string): void {
  if (sessionStorage.getItem(DELETION_KEPT_KEY) === accountKey) return
  sessionStorage.setItem(DELETION_KEPT_KEY, accountKey)
  notices.info(translate('account.deletion.restored'))
}

export const account = new AccountStore()

export const useIsSignedIn = (): boolean => useStore(account, ({ state }) => Boolean(state?.user))
