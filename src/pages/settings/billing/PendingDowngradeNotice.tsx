/*
 * Tells the name and first day of a smaller plan that is already scheduled, and hands the wish to
 * undo it to the caller, which also decides when the button is disabled.
 */
import { formatDay } from '../../common/billing/amounts'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import styles from './billing.module.css'

interface PendingDowngradeNoticeProps {
  /**
   * Asks for the day alone, so a whole plan change fits.
   */
  readonly pending: { readonly effectiveAt: string }
  readonly targetName: string | undefined
  readonly disabled: boolean
  readonly onUndo: () => void
}

/** A smaller plan begins later, and can still be taken back. */
export function PendingDowngradeNotice({ pending, targetName, disabled, onUndo }: PendingDowngradeNoticeProps) {
  const t = useText()
  // An empty name gets the general wording as well, not only a missing one.
  const name = targetName || t('billing.settings.subscriptionCard.unnamedPlan')
  return (
    <div className={styles.notice}>
      <p>{t('billing.planChange.pendingDowngrade', { name, date: formatDay(pending.effectiveAt) })}</p>
      <Button disabled={disabled} onClick={onUndo}>
        {t('billing.planChange.undo')}
      </Button>
    </div>
  )
}
