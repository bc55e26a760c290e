/*
 * Lists the saved accounts except the current one, each with a way to switch to it or sign it out.
 * Below them stand two fixed rows, for going on without an account and for signing in with
 * another. The list comes from the shared store, which is refreshed on mount and after a sign-out.
 */
import { useEffect } from 'react'
import { confirmAndLogout } from '../../common/account/confirmations'
import { useAccountSwitch } from '../../common/account/switchAccount'
import { savedAccounts } from '../../stores/savedAccounts'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { useStore } from '../../ui/useStore'
import { Who } from './Profile'

/** Whom one can go on as, besides whoever is signed in. */
export function SavedAccountList({ signIn }: { readonly signIn: () => void }) {
  const t = useText()
  const { accounts, mutationAllowed } = useStore(savedAccounts)
  const switchTo = useAccountSwitch()
  // `void` makes the effect return nothing; React would otherwise get a promise where it expects a
  // cleanup.
  useEffect(() => void savedAccounts.refreshAccountList(), [])
  const logOut = async (accountKey: string) => {
    // The key names the saved account that is meant. The list is read again however the question
    // was answered, and only after it was.
    await confirmAndLogout(accountKey)
    await savedAccounts.refreshAccountList()
  }
  return (
    <SettingGroup title={t('account.saved')} hint={t('account.savedHint')}>
      {accounts
        .filter(({ isCurrent }) => !isCurrent)
        .map((saved) => (
          <SettingRow key={saved.accountKey} label={<Who account={saved} />}>
            {() =>
              mutationAllowed && (
                <>
                  <Button onClick={() => void switchTo(saved)}>{t('account.switch')}</Button>
                  <Button onClick={() => void logOut(saved.accountKey)}>{t('account.signOut')}</Button>
                </>
              )
            }
          </SettingRow>
        ))}
      <SettingRow label={t('account.without')} hint={t('account.withoutHint')}>
        {() => <Button onClick={() => void switchTo(null)}>{t('account.switch')}</Button>}
      </SettingRow>
      <SettingRow label={t('account.another')}>
        {() => <Button onClick={signIn}>{t('account.signIn')}</Button>}
      </SettingRow>
    </SettingGroup>
  )
}
