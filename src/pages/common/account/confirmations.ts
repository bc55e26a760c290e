import { hostBridge } from '../../host'
import { account } from '../../stores/account'
import { sessionActivity } from '../../stores/sessions/sessionActivity'
import { translate } from '../../texts'
import { confirm } from '../../ui/confirm'
import { tellFailure } from '../tellFailure'

/** Whatever runs ends with a switch. Resolves whether it may go ahead. */
export async function confirmAccountSwitchWhenRunning(): Promise<boolean> {
  if (!sessionActivity.hasAgentsAtWork()) return true
  return confirm({
    title: translate('sidebar.accountSwitcher.runningTaskTitle'),
    description: translate('sidebar.accountSwitcher.runningTaskDescription'),
    confirmText: translate('sidebar.accountSwitcher.runningTaskConfirm'),
    destructive: true,
  })
}

/** Asks, then signs out of this account, or of the one in use. */
export async function confirmAndLogout(accountKey = account.getSnapshot().state?.user?.accountKey): Promise<void> {
  if (!accountKey) return
  const isConfirmed = await confirm({
    title: translate('logic.confirm.logoutTitle'),
    description: translate('logic.confirm.logoutDescription'),
    confirmText: translate('logic.confirm.logoutConfirm'),
    destructive: true,
  })
  if (isConfirmed) await tellFailure(() => account.change(() => hostBridge.account.logOut(accountKey)))
}
