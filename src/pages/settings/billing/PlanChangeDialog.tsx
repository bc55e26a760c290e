/*
 * Shows a quoted plan change, asks for a confirmation, and stays open as a payment step while the
 * change waits to be paid. Each answer from the host, whether it comes from confirming or from
 * `read`, goes through `take`, which stores it and either leaves the dialog open or closes it with
 * a notice. What is on screen follows from the stored change and its status, so no separate step
 * variable has to be kept in line with it.
 */
import type { PlanChange } from '@marnu/maker-shared/channels'
import { useCallback, useState } from 'react'
import { formatDay, formatMinor } from '../../common/billing/amounts'
import { hostBridge } from '../../host'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { copyText } from '../../ui/copyText'
import { Dialog } from '../../ui/Dialog'
import { notices } from '../../ui/notices'
import { Spinner } from '../../ui/Spinner'
import { useDialogExit } from '../../ui/useDialogExit'
import styles from './billing.module.css'
import { openPaymentPage, PaymentCode, useLookAgain } from './PaymentDialog'
import { showBillingFailure } from './showBillingFailure'

interface PlanChangeDialogProps {
  readonly change: PlanChange
  readonly name: string
  readonly onClosed: () => void
}

/** What another plan costs and when it begins, before anything is changed; then how it is paid. */
export function PlanChangeDialog({ change, name, onClosed }: PlanChangeDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const [isBusy, setBusy] = useState(false)
  // The prop is just the starting value: later answers replace it here, and a new `change` passed
  // to a mounted dialog is not picked up.
  const [current, setCurrent] = useState(change)
  const { planChangeId, quotedAmountMinor, quotedCurrency, changeType, effectiveAt, status, paymentAction } = current
  const isLater = changeType === 'DOWNGRADE'
  const isPaying = status === 'PENDING_PAYMENT'
  const take = useCallback(
    (next: PlanChange) => {
      setCurrent(next)
      // Waiting for payment is the one status that keeps the dialog open. CANCELLED and FAILED
      // close it with an error, and whatever else arrives closes it as a success.
      if (next.status === 'PENDING_PAYMENT') return
      if (next.status === 'CANCELLED' || next.status === 'FAILED') notices.error(t('billing.planChange.failed'))
      else notices.success(t(isLater ? 'billing.planChange.planned' : 'billing.planChange.done', { name }))
      exit.close(onClosed)
    },
    [t, exit, isLater, name, onClosed],
  )
  // Bound to the id alone, so storing a newer answer for the same change leaves this function
  // identical between renders.
  const read = useCallback(() => hostBridge.billing.refreshPlanChange({ planChangeId }), [planChangeId])
  useLookAgain(isPaying, read, take)

  const confirm = async () => {
    setBusy(true)
    try {
      const next = await hostBridge.billing.confirmPlanChange({ planChangeId })
      take(next)
      // `take` comes first, so the payment step is already in place when the page opens. The
      // action is read from `next` because `paymentAction` in this closure still belongs to the
      // change as it was before confirming.
      if (next.status === 'PENDING_PAYMENT' && next.paymentAction) await openPaymentPage(t, next.paymentAction)
    } catch (failure) {
      showBillingFailure(t, failure)
    }
    // Reached after a failure too, since the catch ends it there; the confirm button can then be
    // pressed again.
    setBusy(false)
  }
  return (
    <Dialog
      exit={exit}
      title={isPaying ? t('billing.payment.title') : t('billing.planChange.title', { name })}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>
            {t(isPaying ? 'billing.payment.close' : 'billing.shop.cancel')}
          </Button>
          {!isPaying && (
            <Button variant="primary" busy={isBusy} onClick={() => void confirm()}>
              {t('billing.planChange.confirm')}
            </Button>
          )}
          {isPaying && paymentAction?.type === 'REDIRECT' && (
            <>
              <Button onClick={() => void copyText(paymentAction.url)}>{t('billing.payment.copy')}</Button>
              <Button variant="primary" onClick={() => void openPaymentPage(t, paymentAction)}>
                {t('billing.payment.open')}
              </Button>
            </>
          )}
        </>
      }
    >
      {isPaying && <PaymentCode action={paymentAction} />}
      {quotedAmountMinor !== null && quotedCurrency !== null && (
        <p>{t('billing.planChange.cost', { amount: formatMinor(quotedAmountMinor, quotedCurrency) })}</p>
      )}
      {isPaying ? (
        <p role="status" className={styles.progress}>
          <Spinner size={14} />
          {t('billing.payment.paying')}
        </p>
      ) : (
        <p>{isLater ? t('billing.planChange.later', { date: formatDay(effectiveAt) }) : t('billing.planChange.now')}</p>
      )}
    </Dialog>
  )
}
