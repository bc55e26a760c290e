/*
 * Shows the signed-in user's profile, saved accounts, billing and the row for deleting the
 * account, or an invitation to sign in when there is no user. All of it hangs on the `account`
 * store, and every way to sign in shares one function that navigates to the sign-in page.
 */
import { useNavigate } from 'react-router'
import { SIGN_IN_PATH } from '../../common/places'
import { account } from '../../stores/account'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { EmptyState } from '../../ui/EmptyState'
import { SettingGroup } from '../../ui/SettingRow'
import { useStore } from '../../ui/useStore'
import { BillingSection } from '../billing'
import { BillingMailRow } from './BillingMailRow'
import { DeletionRow } from './DeletionRow'
import { Profile } from './Profile'
import { SavedAccountList } from './SavedAccountList'

/** Who is signed in, the other accounts of this computer, and what is paid with them. */
export function AccountSettings() {
  const t = useText()
  const navigate = useNavigate()
  const state = useStore(account, (known) => known.state)
  const signIn = () => void navigate(SIGN_IN_PATH)
  // Holds both before the store has a state and when the state has no user. A user who must sign
  // in again still counts as present, so the full page stays and `Profile` gets the flag.
  if (!state?.user) {
    return (
      <EmptyState
        title={t('account.none.title')}
        text={t('account.none.text')}
        actions={
          <Button variant="primary" onClick={signIn}>
            {t('account.signIn')}
          </Button>
        }
      />
    )
  }
  return (
    <>
      <Profile user={state.user} mustSignInAgain={state.mustSignInAgain} signIn={signIn} />
      <SavedAccountList signIn={signIn} />
      <BillingSection />
      <SettingGroup>
        <BillingMailRow />
        <DeletionRow isAskedFor={state.hasAccountDeletionReceipt} />
      </SettingGroup>
    </>
  )
}
