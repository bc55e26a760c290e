import { useCallback } from 'react'
import { useNavigate } from 'react-router'
import { hostBridge } from '../../host'
import { extractIpcError } from '../../ipcError'
import { account } from '../../stores/account'
import { translate } from '../../texts'
import { notices } from '../../ui/notices'
import { SIGN_IN_PATH } from '../places'
import { showFailure } from '../tellFailure'
import { confirmAccountSwitchWhenRunning } from './confirmations'

/** Null stands for what was made without an account. */
export type SwitchTarget = { readonly accountKey: string; readonly displayName: string } | null

/** Asks first while something runs. True when the user has to sign in to that account again. */
export async function switchAccount(target: SwitchTarget): Promise<boolean> {
  if (!(await confirmAccountSwitchWhenRunning())) return false
  try {
    const { switchTo, workLocally } = hostBridge.account
    await account.change(() => (target ? switchTo(target.accountKey) : workLocally()))
  } catch (failure) {
    const code = extractIpcError(failure)?.code
    // The user has gone back when asked what the account is to begin with.
    if (code === 'AUTH_FLOW_SUPERSEDED') return false
    if (target && code === 'ACCOUNT_REAUTH_REQUIRED') {
      notices.info(translate('account.signInAgainTo', { name: target.displayName }))
      return true
    }
    showFailure(failure)
  }
  return false
}

/** The same for views within the app, where the sign-in page has an address. */
export function useAccountSwitch(): (target: SwitchTarget) => Promise<void> {
  const navigate = useNavigate()
  return useCallback(
    async (target) => {
      if (await switchAccount(target)) void navigate(SIGN_IN_PATH)
    },
    [navigate],
  )
}
