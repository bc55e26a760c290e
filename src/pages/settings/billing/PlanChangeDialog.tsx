import type { PlanChange } from '@marnu/maker-shared/channels'
import { useState } from 'react'
import { formatDay, formatMinor } from '../../common/billing/amounts'
import { showFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { notices } from '../../ui/notices'
import { useDialogExit } from '../../ui/useDialogExit'
import { openPaymentPage } from './PaymentDialog'

interface PlanChangeDialogProps {
  readonly change: PlanChange
  readonly name: string
  readonly onClosed: () => void
}

/** What another plan costs and when it begins, before anything is changed. */
export function PlanChangeDialog({ change, name, onClosed }: PlanChangeDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const [isBusy, setBusy] = useState(false)
  const { planChangeId, quotedAmountMinor, quotedCurrency, changeType, effectiveAt } = change
  const isLater = changeType === 'DOWNGRADE'
  const confirm = async () => {
    setBusy(true)
    try {
      const { paymentAction } = await hostBridge.billing.confirmPlanChange({ planChangeId })
      if (paymentAction) await openPaymentPage(t, paymentAction)
      else notices.success(t(isLater ? 'billing.planChange.planned' : 'billing.planChange.done', { name }))
      exit.close(onClosed)
    } catch (failure) {
      showFailure(failure)
      setBusy(false)
    }
  }
  return (
    <Dialog
      exit={exit}
      title={t('billing.planChange.title', { name })}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>{t('billing.shop.cancel')}</Button>
          <Button variant="primary" busy={isBusy} onClick={() => void confirm()}>
            {t('billing.planChange.confirm')}
          </Button>
        </>
      }
    >
      {quotedAmountMinor !== null && quotedCurrency !== null && (
        <p>{t('billing.planChange.cost', { amount: formatMinor(quotedAmountMinor, quotedCurrency) })}</p>
      )}
      <p>{isLater ? t('billing.planChange.later', { date: formatDay(effectiveAt) }) : t('billing.planChange.now')}</p>
    </Dialog>
  )
}
