/*
 * Builds the account part of a menu from the signed-in user and the saved accounts. It is a plain
 * function without state: the caller passes in snapshots and has to build the entries anew when
 * they change. Selecting an entry navigates, switches or signs out through what was passed in or
 * imported.
 */
import type { SavedAccount } from '@marnu/maker-shared/channels'
import type { NavigateFunction } from 'react-router'
import { AccountAvatar } from '../../common/account/AccountAvatar'
import { confirmAndLogout } from '../../common/account/confirmations'
import { profileOf } from '../../common/account/profileOf'
import type { SwitchTarget } from '../../common/account/switchAccount'
import { SIGN_IN_PATH } from '../../common/places'
import type { AccountView } from '../../stores/account'
import type { SavedAccounts } from '../../stores/savedAccounts'
import type { Translate } from '../../texts'
import type { MenuEntry } from '../../ui/Menu'

interface AccountEntriesOptions {
  readonly t: Translate
  readonly account: AccountView
  readonly saved: SavedAccounts
  readonly navigate: NavigateFunction
  readonly switchTo: (target: SwitchTarget) => Promise<void>
}

/** Accounts in the menu: to switch, to add one, to sign out. Nothing where the app knows no cloud. */
export function accountEntries({ t, account, saved, navigate, switchTo }: AccountEntriesOptions): readonly MenuEntry[] {
  if (!account.isOffered) return []
  const user = account.state?.user
  const signIn = () => void navigate(SIGN_IN_PATH)
  // With nobody signed in, signing in is the only entry, and saved accounts aren't listed.
  if (!user) return [{ label: t('account.signInMenu'), onSelect: signIn }, { kind: 'separator' }]
  // Built from the live user in the shape of a saved account, so that one mapping serves both.
  const current: Pick<SavedAccount, 'accountKey' | 'displayName' | 'isCurrent'> & ReturnType<typeof profileOf> = {
    ...profileOf(user),
    accountKey: user.accountKey,
    displayName: user.name,
    isCurrent: true,
  }
  // The current account may be saved too and would otherwise appear twice.
  const others = saved.accounts.filter(({ accountKey }) => accountKey !== user.accountKey)
  return [
    ...(account.state?.mustSignInAgain ? [{ label: t('account.signInAgain'), onSelect: signIn }] : []),
    ...[current, ...others].map((one) => ({
      label: one.displayName,
      hint: one.orgName ?? one.email ?? '',
      icon: <AccountAvatar account={one} />,
      checked: one.isCurrent,
      disabled: !one.isCurrent && !saved.mutationAllowed,
      // Choosing the current account does nothing. It is never disabled, unlike the others while
      // the saved accounts may not be changed.
      onSelect: () => void (one.isCurrent || switchTo(one)),
    })),
    { label: t('account.without'), onSelect: () => void switchTo(null) },
    { label: t('account.add'), onSelect: signIn },
    { label: t('account.signOutMenu'), onSelect: () => void confirmAndLogout() },
    { kind: 'separator' },
  ]
}
