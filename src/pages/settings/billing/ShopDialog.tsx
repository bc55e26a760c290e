/*
 * Lists the plans or credit offers of one kind and sends the user's choice on its way. Products
 * are flattened into rows of product and offer, narrowed to `choices` for display and then to
 * `buyable` for selection, and the chosen row and payment option are worked out again at each
 * render from stored ids. Submitting the form runs `buy`, which either hands the row to
 * `onChangePlan` when a plan is already held, or creates an order through the host and passes it
 * to `onBought`. Both ways out go through the dialog's exit.
 */
import type { BillingProduct, CurrentSubscription, PaymentOrder, PlanInterval } from '@marnu/maker-shared/channels'
import { useId, useState } from 'react'
import { formatCredit, formatPrice } from '../../common/billing/amounts'
import { blocksPurchase, type OfferRow, offersByProduct } from '../../common/billing/rules'
import { hostBridge } from '../../host'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { Dialog } from '../../ui/Dialog'
import { Field, TextField } from '../../ui/Field'
import { SegmentedControl } from '../../ui/SegmentedControl'
import { Select } from '../../ui/Select'
import unseen from '../../ui/unseen.module.css'
import { useDialogExit } from '../../ui/useDialogExit'
import styles from './billing.module.css'
import { showBillingFailure } from './showBillingFailure'

interface ShopDialogProps {
  readonly kind: BillingProduct['kind']
  readonly products: readonly BillingProduct[]
  readonly subscription: CurrentSubscription | null
  /**
   * Receives the order exactly as the host returned it, by way of the dialog's exit.
   */
  readonly onBought: (order: PaymentOrder) => void
  /** The user has a plan and wants this one in its place. */
  readonly onChangePlan: (row: OfferRow) => void
  readonly onClosed: () => void
}

/**
 * The literal types matter: the control's value and the label keys are built from them, and a
 * plain string array would not fit `PlanInterval`.
 */
const INTERVALS = ['MONTH', 'YEAR'] as const

/** Plans, or credit, to choose from. */
export function ShopDialog({ kind, products, subscription, onBought, onChangePlan, onClosed }: ShopDialogProps) {
  const t = useText()
  const exit = useDialogExit()
  const form = useId()
  const isPlan = kind === 'SUBSCRIPTION'
  // Decides between two modes. With a plan that blocks a purchase, `current` is set: the main
  // button offers a change, the payment choice is hidden and no order is made here. Otherwise it
  // is null and the dialog sells.
  const current = blocksPurchase(subscription) ? subscription.effectivePlan : null
  // Opens on the interval of the plan already held, so that a yearly subscriber starts among
  // yearly offers. Without one it starts at MONTH.
  const [interval, setInterval] = useState<PlanInterval>(current?.offer.interval ?? 'MONTH')
  // `toSorted` copies, which leaves the caller's array in its order. Sorting comes before
  // flattening, so the offers of one product stay together: products with sortOrder 2 and 1 give
  // all rows of the second, then all rows of the first. The interval filter applies to plans
  // alone.
  const rows = products
    .filter((product) => product.kind === kind)
    .toSorted((a, b) => a.sortOrder - b.sortOrder)
    .flatMap((product) => product.offers.map((offer): OfferRow => ({ product, offer })))
    .filter(({ offer }) => !isPlan || offer.interval === interval)
  // Without a current plan the right side is undefined, so no offer with a code counts as current.
  const isCurrent = ({ offer }: OfferRow) => offer.code === current?.offer.code
  // A plan has one price for a time. Of credit every amount is an offer of its own.
  const choices = isPlan
    ? offersByProduct(rows, ({ offer }) => offer.purchasable).map(({ defaultOffer }) => defaultOffer)
    : rows
  // The current plan and offers that cannot be purchased remain visible in `choices` but cannot be
  // picked.
  const buyable = choices.filter((row) => row.offer.purchasable && !isCurrent(row))
  const [chosenCode, setChosenCode] = useState<string>()
  // Only the code is stored, never the row, so a choice that is no longer on the list cannot be
  // bought. After picking a yearly offer and switching to MONTH, the first buyable monthly row
  // takes over; switching back finds the yearly code again. With nothing buyable this is undefined
  // and the submit button is disabled.
  const chosen = buyable.find(({ offer }) => offer.code === chosenCode) ?? buyable[0]
  const [optionId, setOptionId] = useState<string>()
  const options = chosen?.offer.purchaseOptions ?? []
  // The same fallback as for the offer: an id that the newly chosen offer does not have gives way
  // to its first option.
  const option = options.find(({ id }) => id === optionId) ?? options[0]
  const [amount, setAmount] = useState('')
  const [isWrong, setWrong] = useState(false)
  const [isBusy, setBusy] = useState(false)

  const buy = async () => {
    if (!chosen || !option) return
    // Must come before the amount check and the order calls: someone who holds a plan leaves here
    // with the row, and the caller carries the change further.
    if (current) return exit.close(() => onChangePlan(chosen))
    const { code: offerCode, amount: fixed } = chosen.offer
    // Accepts a decimal comma: " 12,5 " becomes "12.5". Just the first comma is replaced, so
    // "1,234.50" turns into "1.234.50" and fails the check below.
    const own = amount.trim().replace(',', '.')
    // Applies when the offer has no fixed amount. One to nine digits with at most two decimals
    // pass, while an empty field, a sign or an exponent does not. "0.00" matches the pattern,
    // which is why the value must also be above zero.
    if (fixed === null && !(/^\d{1,9}(\.\d{1,2})?$/.test(own) && Number(own) > 0)) return setWrong(true)
    const request = { offerCode, purchaseOptionId: option.id }
    // Going through Number gives equal amounts one spelling: "007.50" is sent as "7.5". An offer
    // with a fixed amount is sent without one.
    const wish = fixed === null ? { ...request, amount: String(Number(own)) } : request
    setBusy(true)
    try {
      const purchase = { request: wish, idempotencyKey: crypto.randomUUID() }
      // For a plan the `request` written after the spread replaces the wish, so an amount never
      // travels with a subscription.
      const order = await (isPlan
        ? hostBridge.billing.createSubscription({ ...purchase, request })
        : hostBridge.billing.createTopup(purchase))
      exit.close(() => onBought(order))
    } catch (failure) {
      showBillingFailure(t, failure)
      // Cleared on failure alone. After a success the button stays busy while the dialog leaves.
      setBusy(false)
    }
  }
  return (
    <Dialog
      exit={exit}
      title={t(isPlan ? 'billing.shop.plans' : 'billing.shop.credit')}
      onDismissed={onClosed}
      actions={
        <>
          <Button onClick={() => exit.close(onClosed)}>{t('billing.shop.cancel')}</Button>
          <Button variant="primary" type="submit" form={form} busy={isBusy} disabled={!chosen}>
            {t(current ? 'billing.shop.change' : 'billing.shop.buy')}
          </Button>
        </>
      }
    >
      <form
        id={form}
        className={styles.shop}
        onSubmit={(event) => {
          // Keeps the browser from submitting the form itself, which would load a page. The button
          // sits outside the form and is tied to it by id, so pressing it and pressing Enter in
          // the amount field both end up here.
          event.preventDefault()
          void buy()
        }}
      >
        {isPlan && (
          <SegmentedControl
            aria-label={t('billing.shop.interval')}
            value={interval}
            options={INTERVALS.map((value) => ({ value, label: t(`billing.shop.intervals.${value}`) }))}
            onValueChange={setInterval}
          />
        )}
        {!choices.length && <p>{t('billing.shop.nothing')}</p>}
        <fieldset className={styles.offers}>
          <legend className={unseen.unseen}>{t(isPlan ? 'billing.shop.plans' : 'billing.shop.credit')}</legend>
          {choices.map((row) => {
            // The radio below is enabled through `buyable.includes(row)`, a comparison by
            // reference. It works because `buyable` is filtered from these same row objects;
            // copying rows in between would disable every offer.
            const { product, offer } = row
            return (
              <label key={offer.code} className={styles.offer} data-current={isCurrent(row) || undefined}>
                <input
                  type="radio"
                  name={`${form}-offer`}
                  value={offer.code}
                  checked={offer.code === chosen?.offer.code}
                  disabled={!buyable.includes(row)}
                  onChange={() => setChosenCode(offer.code)}
                />
                <span className={styles.words}>
                  <span>{isPlan ? product.name : creditName(t, row)}</span>
                  <span className={styles.note}>
                    {isCurrent(row) ? t('billing.shop.current') : isPlan && creditOf(t, row)}
                  </span>
                </span>
                <span>{offer.amount !== null && formatPrice(offer.amount, offer.currency)}</span>
              </label>
            )
          })}
        </fieldset>
        {chosen && chosen.offer.amount === null && (
          <TextField
            label={t('billing.shop.amount', { currency: chosen.offer.currency })}
            error={isWrong ? t('billing.shop.wrongAmount') : undefined}
            inputMode="decimal"
            value={amount}
            onValueChange={(text) => {
              // Typing takes the error away at once; the amount is checked again on the next
              // submit.
              setAmount(text)
              setWrong(false)
            }}
          />
        )}
        {!current && options.length > 1 && option && (
          <Field label={t('billing.shop.payWith')}>
            {(attributes) => (
              <Select
                {...attributes}
                value={option.id}
                options={options.map(({ id, provider }) => ({
                  value: id,
                  label: t(`billing.shop.providers.${provider}`),
                }))}
                onValueChange={setOptionId}
              />
            )}
          </Field>
        )}
      </form>
    </Dialog>
  )
}

/**
 * An offer without a credit amount yields the empty value itself, not a text, and the note stays
 * blank.
 */
const creditOf = (t: Translate, { offer: { creditAmount } }: OfferRow) =>
  creditAmount && t('billing.shop.monthly', { amount: formatCredit(creditAmount) })

/**
 * Credit offers are named by the credit they give; one that states none gets the general wording.
 */
const creditName = (t: Translate, { offer: { creditAmount } }: OfferRow) =>
  creditAmount ? t('billing.credit.badge', { amount: formatCredit(creditAmount) }) : t('billing.shop.other')
