/*
 * Shows the credit of a cloud account and, for a personal one, also its plan, its orders and the
 * dialogs for buying. `OwnBilling` reads the facts once through `useBilling` and hands them to its
 * parts. One state, `shown`, decides which dialog is open, and buying leads from the shop to a
 * payment or to a quoted plan change. Closing either of these reads the facts anew, as they may
 * have changed meanwhile.
 */
import type { CreditUsage, PaymentOrder, PlanChange } from '@marnu/maker-shared/channels'
import { useState } from 'react'
import { formatCredit } from '../../common/billing/amounts'
import { BalanceBadge, badgeOf } from '../../common/billing/BalanceBadge'
import { creditTotals, type OfferRow, primaryBillingActionOf } from '../../common/billing/rules'
import { tellFailure } from '../../common/tellFailure'
import { hostBridge } from '../../host'
import { accountCredit, isOfCloud, isPersonal, useAccountCredit } from '../../stores/accountCredit'
import { useText } from '../../texts'
import { Button } from '../../ui/Button'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import { openPaymentPage, PaymentDialog } from './PaymentDialog'
import { Payments } from './Payments'
import { PlanCard } from './PlanCard'
import { PlanChangeDialog } from './PlanChangeDialog'
import { ShopDialog } from './ShopDialog'
import { useBilling } from './useBilling'

/** Credit and plan of the account. Without either, nothing of it shows. */
export function BillingSection() {
  const { account } = useAccountCredit()
  if (!isOfCloud(account)) return null
  // The key changes with the owner or its generation, so everything is mounted anew and no open
  // dialog or order of the former account stays.
  return isPersonal(account) ? <OwnBilling key={`${account.dataOwnerId} ${account.ownerGeneration}`} /> : <Credit />
}

/**
 * One value for all dialogs, so no two can be open at once, and each kind carries just what its
 * dialog needs.
 */
type Shown =
  | { readonly kind: 'plans' | 'credit' }
  | { readonly kind: 'payment'; readonly order: PaymentOrder }
  | { readonly kind: 'change'; readonly change: PlanChange; readonly name: string }

function OwnBilling() {
  const t = useText()
  const { facts, isUnknown, read } = useBilling()
  const [shown, setShown] = useState<Shown>()
  const products = facts?.catalog?.products ?? []
  // While the facts are missing or marked unknown there is no action, which hides the plan card
  // and keeps the button for credit from being the primary one.
  const action = facts && !isUnknown ? primaryBillingActionOf(facts.subscription, facts.catalog) : undefined
  const nameOf = (code: string) => products.find((product) => product.code === code)?.name
  const closeAndRead = () => {
    setShown(undefined)
    void read()
  }
  // The dialog is there before the page is opened, so the user can still open the page or copy its
  // address if that fails. A code to scan opens no page; the dialog shows it.
  const pay = async (order: PaymentOrder) => {
    setShown({ kind: 'payment', order })
    if (order.paymentAction) await openPaymentPage(t, order.paymentAction)
  }
  // The shop closes before the quote is asked for. If that fails, no dialog follows, and the user
  // is back on the page.
  const changePlan = async ({ product, offer }: OfferRow) => {
    const request = { offerCode: offer.code }
    setShown(undefined)
    await tellFailure(async () => {
      // A new key for each choice, so choosing the same offer a second time counts as a request of
      // its own.
      const change = await hostBridge.billing.quotePlanChange({ request, idempotencyKey: crypto.randomUUID() })
      setShown({ kind: 'change', change, name: product.name })
    })
  }
  // An order whose product is not in the catalog counts as no credit, so its dialog offers neither
  // cancelling nor another try.
  const isTopup = ({ productCode }: PaymentOrder) =>
    products.find(({ code }) => code === productCode)?.kind === 'CREDIT_TOPUP'
  return (
    <>
      <Credit
        isPrimary={action === 'add-credit'}
        usage={facts?.usage}
        onAdd={products.some(({ kind }) => kind === 'CREDIT_TOPUP') ? () => setShown({ kind: 'credit' }) : undefined}
      />
      {isUnknown && (
        <p role="alert">
          {t('billing.unknown')} <Button onClick={() => void read()}>{t('billing.credit.retry')}</Button>
        </p>
      )}
      {facts && action && (
        <PlanCard
          subscription={facts.subscription}
          products={products}
          action={action}
          onChoose={() => setShown({ kind: 'plans' })}
          onPay={(change) =>
            setShown({ kind: 'change', change, name: nameOf(change.targetPlan?.product.code ?? '') ?? '' })
          }
          onChanged={read}
        />
      )}
      <Payments nameOf={nameOf} version={facts} onPay={(order) => void pay(order)} />
      {(shown?.kind === 'plans' || shown?.kind === 'credit') && (
        <ShopDialog
          kind={shown.kind === 'plans' ? 'SUBSCRIPTION' : 'CREDIT_TOPUP'}
          products={products}
          subscription={shown.kind === 'plans' ? (facts?.subscription ?? null) : null}
          onBought={(order) => void pay(order)}
          onChangePlan={(row) => void changePlan(row)}
          onClosed={() => setShown(undefined)}
        />
      )}
      {shown?.kind === 'payment' && (
        <PaymentDialog order={shown.order} isTopup={isTopup(shown.order)} onClosed={closeAndRead} />
      )}
      {shown?.kind === 'change' && <PlanChangeDialog change={shown.change} name={shown.name} onClosed={closeAndRead} />}
    </>
  )
}

interface CreditProps {
  /** More credit is what the account can have next. */
  readonly isPrimary?: boolean
  /**
   * Without it there is no button for more credit, as for accounts that are not personal or a
   * catalog that has no credit to sell.
   */
  readonly onAdd?: (() => void) | undefined
  readonly usage?: CreditUsage | null | undefined
}

function Credit({ isPrimary = false, onAdd, usage }: CreditProps) {
  const t = useText()
  const credit = useAccountCredit()
  const { balance } = credit
  const badge = badgeOf(credit)
  if (badge.kind === 'hidden') return null
  // Without a balance this stays empty, and the hint leaves the parts out.
  const parts = balance && {
    plan: formatCredit(balance.planCredits),
    purchased: formatCredit(balance.purchasedCredits),
    promotional: formatCredit(balance.promotionalCredits),
  }
  const totals = usage && creditTotals(usage)
  const used = totals && { used: formatCredit(totals.used), total: formatCredit(totals.total) }
  // Usage comes first, then the parts of the balance; whichever is missing is filtered out below,
  // so no lone dot remains.
  const hints = [used && t('billing.credit.used', used), parts && t('billing.credit.parts', parts)]
  const hasFailed = badge.kind === 'fault' || badge.kind === 'unavailable'
  const retry = async () => {
    // With a fault, model access is refreshed first and the credit after it. If the first step
    // fails, the second is not tried.
    if (badge.kind === 'fault') await hostBridge.modelAccess.refresh()
    await accountCredit.refresh()
  }
  return (
    <SettingGroup title={t('billing.credit.title')}>
      <SettingRow label={<BalanceBadge badge={badge} />} hint={hints.filter(Boolean).join(' · ')}>
        {() => (
          <>
            {hasFailed && <Button onClick={() => void tellFailure(retry)}>{t('billing.credit.retry')}</Button>}
            {onAdd && (
              <Button variant={isPrimary ? 'primary' : 'secondary'} onClick={onAdd}>
                {t('billing.credit.add')}
              </Button>
            )}
          </>
        )}
      </SettingRow>
    </SettingGroup>
  )
}
