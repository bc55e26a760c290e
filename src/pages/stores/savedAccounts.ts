import type { SavedAccount, SavedAccountList } from '@marnu/maker-shared/channels'
import { hostBridge } from '../host'
import { createPageLogger } from '../log'
import { translate } from '../texts'
import { notices } from '../ui/notices'
import { Store } from '../ui/Store'

export interface SavedAccounts {
  readonly accounts: readonly SavedAccount[]
  /** Whether the user may change the list. */
  readonly mutationAllowed: boolean
  readonly isLoading: boolean
  /** The list is that of the accounts as they are now. */
  readonly isCurrent: boolean
}

type Requests = Pick<(typeof hostBridge)['account'], 'listSaved' | 'syncSaved'>

const NOTHING: SavedAccounts = { accounts: [], mutationAllowed: false, isLoading: false, isCurrent: false }
const log = createPageLogger('renderer/accounts')

/** The accounts between which one can switch on this computer. */
export class SavedAccountStore extends Store<SavedAccounts> {
  readonly #host: () => Requests
  #request = 0

  constructor(host: () => Requests) {
    super(NOTHING)
    this.#host = host
  }

  /** Shows what this computer keeps, then what the cloud says. Never rejects. */
  readonly refreshAccountList = async (): Promise<void> => {
    const request = ++this.#request
    const show = ({ accounts, mutationAllowed }: SavedAccountList) => {
      if (request === this.#request) this.replace({ accounts, mutationAllowed, isLoading: true, isCurrent: true })
    }
    this.replace({ ...NOTHING, isLoading: true })
    try {
      show(await this.#host().listSaved())
      show(await this.#host().syncSaved())
    } catch (error) {
      log.warn('the saved accounts are not up to date', error)
      if (request === this.#request) notices.error(translate('sidebar.accountSwitcher.syncFailed'))
    }
    if (request === this.#request) this.replace({ ...this.getSnapshot(), isLoading: false })
  }
}

export const savedAccounts = new SavedAccountStore(() => hostBridge.account)
