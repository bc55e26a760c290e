/*
 * Lists the orders of the account page by page and lets the user pay one that is still open. The
 * first page is read on mount and whenever `version` changes, and further pages are added on
 * request. Names come from the caller, since an order holds only the code of its product.
 */
import type { PaymentOrder } from '@marnu/maker-shared/channels'
import { useCallback, useEffect, useState } from 'react'
import { formatDay, formatPrice } from '../../common/billing/amounts'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { createPageLogger } from '../../log'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'

interface PaymentsProps {
  readonly nameOf: (productCode: string) => string | undefined
  /** Changes when there may be new ones. */
  readonly version: unknown
  readonly onPay: (order: PaymentOrder) => void
}

/** What was ordered, the latest first. One that waits for its payment can be paid here. */
export function Payments({ nameOf, version, onPay }: PaymentsProps) {
  const t = useText()
  const [orders, setOrders] = useState<readonly PaymentOrder[]>([])
  // Where the next page begins; null means that there is none, and the button for more goes away.
  const [next, setNext] = useState<string | null>(null)
  const read = useCallback(async (cursor?: string) => {
    const page = await hostBridge.billing.listOrders(cursor === undefined ? undefined : { cursor })
    // Without a cursor the answer replaces the list, with one it is added at the end. After two
    // pages of 20 there are 40 orders, and a new version goes back to the first 20.
    setOrders((before) => (cursor === undefined ? page.orders : [...before, ...page.orders]))
    setNext(page.nextCursor)
  }, [])
  // biome-ignore lint/correctness/useExhaustiveDependencies: another version asks anew
  useEffect(() => {
    // Nobody asked for this read, so a failure is only logged and the orders shown before stay.
    // The button for more tells its failures.
    read().catch((error) => createPageLogger('renderer/billing').info('the orders are not known', { error }))
  }, [read, version])
  if (!orders.length) return null
  return (
    <SettingGroup
      title={t('billing.orders.title')}
      action={
        next !== null && <Button onClick={() => void tellFailure(() => read(next))}>{t('billing.orders.more')}</Button>
      }
    >
      {orders.map((order) => {
        // The button to pay needs both the pending status and a payment action, as there would be
        // nothing to open or scan without one.
        const { orderId, productCode, amount, currency, createdAt, status, paymentAction } = order
        return (
          <SettingRow
            key={orderId}
            label={nameOf(productCode) ?? productCode}
            hint={`${formatDay(createdAt)} · ${t(`billing.orders.status.${status}`)}`}
          >
            {() => (
              <>
                {formatPrice(amount, currency)}
                {status === 'PENDING' && paymentAction && (
                  <Button size="small" onClick={() => onPay(order)}>
                    {t('billing.orders.pay')}
                  </Button>
                )}
              </>
            )}
          </SettingRow>
        )
      })}
    </SettingGroup>
  )
}
