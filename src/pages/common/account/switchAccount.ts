import { useCallback } from 'react'
import { useNavigate } from 'react-router'
import { hostBridge } from '../../host'
import { extractIpcError } from '../../ipcError'
import { account } from '../../stores/account'
import { appSession } from '../../stores/appSession'
import { sessionActivity } from '../../stores/sessions/sessionActivity'
import { translate } from '../../texts'
import { notices } from '../../ui/notices'
import { SIGN_IN_PATH } from '../places'
import { showFailure } from '../tellFailure'
import { confirmAccountSwitchWhenRunning } from './confirmations'

/** Null stands for what was made without an account. */
export type SwitchTarget = {
  readonly accountKey: string
  readonly displayName: string
  readonly email: string | null
} | null

/** Most switches begin at once, and need no word. */
const PATIENCE_MS = 400

/** Asks first while something runs. True when the user has to sign in to that account again. */
export async function switchAccount(target: SwitchTarget): Promise<boolean> {
  if (!(await confirmAccountSwitchWhenRunning())) return false
  const endOffer = target ? offerToCancel(target.displayName) : () => {}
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
  } finally {
    endOffer()
  }
  return false
}

/** While the cloud is asked, the user goes on working or thinks better of it. That ends as the owner changes. */
function offerToCancel(name: string): () => void {
  let notice: ReturnType<typeof notices.loading> | undefined
  const timer = setTimeout(() => {
    const onSelect = () => void hostBridge.account.cancelSwitch()
    notice = notices.loading(translate('account.switching', { name }), { label: translate('ui.cancel'), onSelect })
  }, PATIENCE_MS)
  // What begins meanwhile nobody has agreed to stop.
  const wasWorking = sessionActivity.hasAgentsAtWork()
  const stopWatching = sessionActivity.subscribe(() => {
    if (!wasWorking && sessionActivity.hasAgentsAtWork()) void hostBridge.account.cancelSwitch()
  })
  const end = () => {
    stopWatching()
    clearTimeout(timer)
    notice?.dismiss()
    stop()
  }
  const stop = appSession.subscribe(() => appSession.getSnapshot().isChangingOwner && end())
  return end
}

/** The same for views within the app, where the sign-in page has an address. */
export function useAccountSwitch(): (target: SwitchTarget) => Promise<void> {
  const navigate = useNavigate()
  return useCallback(
    async (target) => {
      if (await switchAccount(target)) void navigate(SIGN_IN_PATH, { state: { email: target?.email } })
    },
    [navigate],
  )
}
