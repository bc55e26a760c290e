import type { PaymentAction, PaymentOrder } from '@marnu/maker-shared/channels'
import { useEffect, useState } from 'react'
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

const LOOK_AGAIN_MS = 3000

interface PaymentDialogProps {
  readonly order: PaymentOrder
  /** An order for credit can be cancelled and paid in another try; one for a plan simply ends unpaid. */
  readonly isTopup: boolean
  readonly onClosed: (order: PaymentOrder) => void
}

type Stage = 'paying' | 'arriving' | 'done' | 'over'

function stageOf({ status, fulfillmentStatus }: PaymentOrder): Stage {
  if (status === 'PENDING') return 'paying'
  if (status !== 'PAID') return 'over'
  return fulfillmentStatus === 'PENDING' ? 'arriving' : 'done'
}

/** Shows how an order is paid, and waits until that has happened. */
export function PaymentDialog({ order: first, isTopup, onClosed }: PaymentDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const [order, setOrder] = useState(first)
  const { orderId, paymentAction } = order
  const stage = stageOf(order)
  useOrder(order, setOrder)

  const step = (act: 'cancelTopup' | 'retryTopup') =>
    tellFailure(async () => {
      const next = await hostBridge.billing[act]({ orderId })
      setOrder(next)
      if (act === 'retryTopup' && next.paymentAction) await openPaymentPage(t, next.paymentAction)
    })
  const close = () => exit.close(() => onClosed(order))
  return (
    <Dialog
      exit={exit}
      title={t('billing.payment.title')}
      onDismissed={() => onClosed(order)}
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
      {stage === 'paying' && paymentAction?.type === 'QR_CODE' && (
        <div className={styles.code}>
          <QrCode value={paymentAction.value} label={t('billing.payment.code')} />
          <p>{t('billing.payment.scan')}</p>
        </div>
      )}
      <p role="status" className={styles.progress}>
        {(stage === 'paying' || stage === 'arriving') && <Spinner size={14} />}
        {stage === 'over' ? t(`billing.orders.status.${order.status}`) : t(`billing.payment.${stage}`)}
      </p>
    </Dialog>
  )
}

/** In the user's browser. Where there is none, the address can be copied. */
export async function openPaymentPage(t: Translate, action: PaymentAction): Promise<void> {
  if (action.type !== 'REDIRECT') return
  try {
    await hostBridge.billing.openPaymentRedirect({ url: action.url })
  } catch {
    notices.error(t('billing.payment.notOpened'))
  }
}

/** Reads the order anew until nothing more comes of it. */
function useOrder(order: PaymentOrder, onRead: (order: PaymentOrder) => void): void {
  const { orderId } = order
  const isWaiting = ['paying', 'arriving'].includes(stageOf(order))
  useEffect(() => {
    if (!isWaiting) return
    let isGone = false
    let timer: ReturnType<typeof setTimeout>
    const look = async () => {
      try {
        const next = await hostBridge.billing.getOrder({ orderId })
        if (!isGone) onRead(next)
      } catch (error) {
        createPageLogger('renderer/billing').info('an order could not be read', { error })
      }
      if (!isGone) timer = setTimeout(look, LOOK_AGAIN_MS)
    }
    timer = setTimeout(look, LOOK_AGAIN_MS)
    return () => {
      isGone = true
      clearTimeout(timer)
    }
  }, [orderId, isWaiting, onRead])
}
