import { useNavigate } from 'react-router'
import { badgeOf, badgeText, isSpent } from '../../common/billing/BalanceBadge'
import { settingsPath } from '../../common/settingsPath'
import { useAccountCredit } from '../../stores/accountCredit'
import { useText } from '../../texts'
import styles from './SubscriptionNote.module.css'

/** What the account can still spend on the chosen model, and the way to more. */
export function CreditNote() {
  const t = useText()
  const navigate = useNavigate()
  const badge = badgeOf(useAccountCredit())
  const text = badgeText(t, badge)
  if (!text) return null
  return (
    <button
      type="button"
      className={styles.note}
      data-used-up={isSpent(badge) || undefined}
      onClick={() => void navigate(settingsPath('account'))}
    >
      {text}
    </button>
  )
}
