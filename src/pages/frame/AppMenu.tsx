/*
 * Draws the button for the app menu and builds its entries from the account stores, the update
 * state and a few host actions. The current account decides the button's picture and label, and
 * whether opening the menu refreshes the saved accounts. Failures to open the logs end in a
 * notice.
 */
import { Menu as MenuIcon } from 'lucide-react'
import { useNavigate } from 'react-router'
import { AccountAvatar } from '../common/account/AccountAvatar'
import { profileOf } from '../common/account/profileOf'
import { useAccountSwitch } from '../common/account/switchAccount'
import { helpPanel } from '../common/helpPanel'
import { settingsPath } from '../common/settingsPath'
import { hostBridge } from '../host'
import { openUsageWindow } from '../panels/sidebar'
import { account } from '../stores/account'
import { savedAccounts } from '../stores/savedAccounts'
import { translate, useText } from '../texts'
import { IconButton } from '../ui/IconButton'
import { Menu } from '../ui/Menu'
import { notices } from '../ui/notices'
import { useStore } from '../ui/useStore'
import styles from './AppMenu.module.css'
import { accountEntries } from './account/accountEntries'
import { isMainWindow } from './boot/isMainWindow'
import { updateEntries } from './updates/updateEntries'

/** What has no place of its own in the window, and whoever uses it. */
export function AppMenu() {
  const t = useText()
  const navigate = useNavigate()
  const known = useStore(account)
  const saved = useStore(savedAccounts)
  const switchTo = useAccountSwitch()
  // Until the account state is known there is no user and no call to sign in, so the button shows
  // the plain menu icon.
  const { user, mustSignInAgain = false } = known.state ?? {}
  // The same person can have an account of their own and one in each organisation.
  const who = [user?.name, user?.orgName]
  // Dropping empty parts keeps stray dashes out of the label: a user without an organisation gives
  // "menu – name", and nobody signed in gives the menu's name alone.
  const label = [t('appMenu.label'), ...who, mustSignInAgain && t('account.signInAgain')].filter(Boolean)
  // Account and usage entries exist in the main window only; help, about and quit stand wherever
  // this menu is drawn.
  return (
    <Menu
      side="top"
      align="end"
      onOpenChange={(isOpen) => isOpen && user && void savedAccounts.refreshAccountList()}
      entries={[
        ...(isMainWindow ? accountEntries({ t, account: known, saved, navigate, switchTo }) : []),
        ...(isMainWindow ? [{ label: t('rightSidebar.resourceUsage.title'), onSelect: openUsageWindow }] : []),
        {
          kind: 'submenu',
          label: t('appMenu.help'),
          entries: [
            { label: t('appMenu.ask'), onSelect: helpPanel.open },
            ...updateEntries(t),
            { label: t('appMenu.openLogs'), onSelect: () => void openLogs() },
          ],
        },
        { label: t('appMenu.about'), onSelect: () => void navigate(settingsPath('about')) },
        { kind: 'separator' },
        { label: t('settings.windowBehavior.closeBehavior.quit'), onSelect: () => hostBridge.appMenu.quit() },
      ]}
    >
      <IconButton
        label={label.join(' – ')}
        className={styles.button}
        data-wants-user={mustSignInAgain || undefined}
        icon={user ? <AccountAvatar account={profileOf(user)} size={22} /> : <MenuIcon size={16} />}
      />
    </Menu>
  )
}

async function openLogs(): Promise<void> {
  // A rejected call becomes the same result as a refused one, so both lead to the notice below and
  // the caller can ignore the promise.
  const { success } = await hostBridge.openLogsDirectory().catch(() => ({ success: false }))
  if (!success) notices.error(translate('settings.about.openLogsDirError'))
}
