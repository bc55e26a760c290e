/*
 * Shows the signed-in user with the ways to change the picture and to sign out, and a row for
 * signing in again when that is needed. A chosen picture is kept as a data URL, which opens the
 * dialog for cutting it; closing the dialog drops it. `Who` is shared with the list of saved
 * accounts.
 */
import type { AuthState, AuthUser, SavedAccount } from '@marnu/maker-shared/channels'
import { useState } from 'react'
import { AccountAvatar } from '../../common/account/AccountAvatar'
import { confirmAndLogout } from '../../common/account/confirmations'
import { profileOf } from '../../common/account/profileOf'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { savedAccounts } from '../../stores/savedAccounts'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { notices } from '../../ui/notices'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import styles from './AccountSettings.module.css'
import { AvatarDialog } from './AvatarDialog'

interface ProfileProps extends Pick<AuthState, 'mustSignInAgain'> {
  readonly user: AuthUser
  readonly signIn: () => void
}

/** Whoever is signed in. */
export function Profile({ user, mustSignInAgain, signIn }: ProfileProps) {
  const t = useText()
  // Also tells whether the dialog is open: it is there as long as a picture is set.
  const [image, setImage] = useState<string>()
  const choose = () =>
    tellFailure(async () => {
      const choice = await hostBridge.account.chooseAvatar()
      // A cancelled choice changes nothing, so no dialog opens.
      if (!choice.canceled) setImage(choice.previewDataUrl)
    })
  return (
    <SettingGroup>
      <SettingRow label={<Who account={{ ...profileOf(user), displayName: user.name }} size={40} />}>
        {() => (
          <>
            <Button onClick={() => void choose()}>{t('account.picture.change')}</Button>
            <Button onClick={() => void confirmAndLogout()}>{t('account.signOut')}</Button>
          </>
        )}
      </SettingRow>
      {mustSignInAgain && (
        <SettingRow label={t('account.refused')} hint={t('account.refusedHint')}>
          {() => (
            <Button variant="primary" onClick={signIn}>
              {t('account.signInAgain')}
            </Button>
          )}
        </SettingRow>
      )}
      {image && (
        <AvatarDialog
          image={image}
          onClosed={() => setImage(undefined)}
          onChanged={() => {
            // Called before the dialog begins to close. The refresh is not awaited, so it does not
            // hold the closing up.
            notices.success(t('account.picture.changed'))
            // The service tells where the new one lies, with all else that it knows of the account.
            void savedAccounts.refreshAccountList()
          }}
        />
      )}
    </SettingGroup>
  )
}

/**
 * Only the fields that are shown, so that a saved account fits as it is and the signed-in user can
 * be put into the same form.
 */
type Shown = Pick<SavedAccount, 'kind' | 'avatarUrl' | 'orgLogoUrl' | 'displayName' | 'email' | 'orgName'>

/** A picture with a name. */
export function Who({ account: shown, size }: { readonly account: Shown; readonly size?: number }) {
  // A missing organisation or address is left out together with its dot: both give "organisation ·
  // address", one alone stands without a separator.
  return (
    <span className={styles.who}>
      <AccountAvatar account={shown} {...(size && { size })} />
      <span>
        {shown.displayName}
        <small>{[shown.orgName, shown.email].filter(Boolean).join(' · ')}</small>
      </span>
    </span>
  )
}
