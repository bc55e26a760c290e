import { useNavigate } from 'react-router'
import { SIGN_IN_PATH } from '../../common/places'
import { account } from '../../stores/account'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { useStore } from '../../ui/useStore'
import styles from './WaitingInputs.module.css'

/** The cloud has ended the sign-in. What runs may end, then everything closes until the user has signed in again. */
export function SignInAgainNotice() {
  const t = useText()
  const navigate = useNavigate()
  const isRefused = useStore(account, ({ state }) => state?.mustSignInAgain ?? false)
  if (!isRefused) return null
  return (
    <div className={styles.continuation}>
      <p role="status">{t('account.refusedHint')}</p>
      <Button size="small" onClick={() => void navigate(SIGN_IN_PATH)}>
        {t('account.signInAgain')}
      </Button>
    </div>
  )
}
