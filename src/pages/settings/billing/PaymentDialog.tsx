/*
 * Shows one order until it is paid and delivered, or has ended otherwise. The stage is derived
 * from the order on each render and decides on buttons, code and text. While the stage is 'paying'
 * or 'arriving', `useLookAgain` reads the order every few seconds and puts the answer into the
 * state, which gives the next stage. `openPaymentPage` also serves the page that opens this
 * dialog.
 */
import type { PaymentAction, PaymentOrder } from '@marnu/maker-shared/channels'
import { useCallback, useEffect, useState } from 'react'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { copyText } from '../../ui/copyText'
import { Dialog } from '../../ui/Dialog'
import { notices } from '../../ui/notices'
import { Spinner } from '../../ui/Spinner'
import { useDialogExit } from '../../ui/useDialogExit'
import styles from './billing.module.css'
import { QrCode } from './QrCode'

/**
 * Pause between the end of one read and the start of the next.
 */
const LOOK_AGAIN_MS = 3000

interface PaymentDialogProps {
  readonly order: PaymentOrder
  /** An order for credit can be cancelled and paid in another try; one for a plan simply ends unpaid. */
  readonly isTopup: boolean
  readonly onClosed: () => void
}

type Stage = 'paying' | 'arriving' | 'done' | 'over'

/**
 * PENDING is 'paying', whatever the fulfilment says. PAID with a pending fulfilment is 'arriving',
 * PAID with another one is 'done', and any other status is 'over'.
 */
function stageOf({ status, fulfillmentStatus }: PaymentOrder): Stage {
  if (status === 'PENDING') return 'paying'
  if (status !== 'PAID') return 'over'
  return fulfillmentStatus === 'PENDING' ? 'arriving' : 'done'
}

/** Shows how an order is paid, and waits until that has happened. */
export function PaymentDialog({ order: first, isTopup, onClosed }: PaymentDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  // The given order is only the beginning. Later ones come from reading and from the buttons, so a
  // changed prop is not taken up.
  const [order, setOrder] = useState(first)
  const { orderId, paymentAction } = order
  const stage = stageOf(order)
  // Has to stay the same function between renders: the waiting depends on it, and a new one each
  // time would start the pause over.
  const read = useCallback(() => hostBridge.billing.getOrder({ orderId }), [orderId])
  useLookAgain(stage === 'paying' || stage === 'arriving', read, setOrder)

  const step = (act: 'cancelTopup' | 'retryTopup') =>
    tellFailure(async () => {
      const next = await hostBridge.billing[act]({ orderId })
      // If another try brings an order with a new id, `read` changes with it, and the waiting goes
      // on with that order.
      setOrder(next)
      if (act === 'retryTopup' && next.paymentAction) await openPaymentPage(t, next.paymentAction)
    })
  const close = () => exit.close(onClosed)
  return (
    <Dialog
      exit={exit}
      title={t('billing.payment.title')}
      onDismissed={onClosed}
      actions={
        <>
          {isTopup && stage === 'paying' && (
            <Button onClick={() => void step('cancelTopup')}>{t('billing.payment.cancel')}</Button>
          )}
          {isTopup && stage === 'over' && (
            <Button onClick={() => void step('retryTopup')}>{t('billing.payment.again')}</Button>
          )}
          {stage === 'paying' && paymentAction?.type === 'REDIRECT' && (
            <Button onClick={() => void copyText(paymentAction.url)}>{t('billing.payment.copy')}</Button>
          )}
          {stage === 'paying' && paymentAction?.type === 'REDIRECT' ? (
            <Button variant="primary" onClick={() => void openPaymentPage(t, paymentAction)}>
              {t('billing.payment.open')}
            </Button>
          ) : (
            <Button variant="primary" onClick={close}>
              {t('billing.payment.close')}
            </Button>
          )}
        </>
      }
    >
      {stage === 'paying' && <PaymentCode action={paymentAction} />}
      <p role="status" className={styles.progress}>
        {(stage === 'paying' || stage === 'arriving') && <Spinner size={14} />}
        {stage === 'over' ? t(`billing.orders.status.${order.status}`) : t(`billing.payment.${stage}`)}
      </p>
    </Dialog>
  )
}

/** In the user's browser. Where there is none, the address can be copied. */
export async function openPaymentPage(t: Translate, action: PaymentAction): Promise<void> {
  // Codes to scan have no page, so callers may hand over either kind.
  if (action.type !== 'REDIRECT') return
  try {
    await hostBridge.billing.openPaymentRedirect({ url: action.url })
  } catch {
    notices.error(t('billing.payment.notOpened'))
  }
}

/** Reads anew what waits, until nothing more comes of it. */
export function useLookAgain<T>(isWaiting: boolean, read: () => Promise<T>, onRead: (found: T) => void): void {
  useEffect(() => {
    if (!isWaiting) return
    // Clearing the timer does not stop a read that is already under way. This flag drops its late
    // answer and keeps it from setting another timer.
    let isGone = false
    let timer: ReturnType<typeof setTimeout>
    const look = async () => {
      try {
        const next = await read()
        if (!isGone) onRead(next)
      } catch (error) {
        // One failed read does not end the waiting; the next is set below all the same.
        createPageLogger('renderer/billing').info('a payment could not be read', { error })
      }
      // Set only after the answer, so reads never overlap: with an answer that takes 1 second,
      // they begin 4 seconds apart.
      if (!isGone) timer = setTimeout(look, LOOK_AGAIN_MS)
    }
    // The first read waits too, since the caller already has a fresh state to show.
    timer = setTimeout(look, LOOK_AGAIN_MS)
    return () => {
      isGone = true
      clearTimeout(timer)
    }
  }, [isWaiting, read, onRead])
}

/** The code with which people pay by their phone. */
export function PaymentCode({ action }: { readonly action: PaymentAction | null }) {
  const t = useText()
  if (action?.type !== 'QR_CODE') return null
  return (
    <div className={styles.code}>
      <QrCode value={action.value} label={t('billing.payment.code')} />
      <p>{t('billing.payment.scan')}</p>
    </div>
  )
}
