/*
 * Shows the current plan with its price and next date, or an invitation to subscribe where nothing
 * blocks a purchase. Resuming, cancelling, undoing a change and opening the portal all run through
 * `act`, which marks the card busy, has the caller read the facts anew and shows failures.
 * Choosing and paying for a plan are left to the caller. A waiting change gets a notice of its own
 * below the plan.
 */
import type { BillingProduct, CurrentSubscription, PlanChange } from '@marnu/maker-shared/channels'
import { useState } from 'react'
import { formatDay, formatPrice } from '../../common/billing/amounts'
import { blocksPurchase, type PrimaryAction } from '../../common/billing/rules'
import { hostBridge } from '../../host'
import { type Translate, useText } from '../../texts'
import { Button } from '../../ui/Button'
import { confirm } from '../../ui/confirm'
import { SettingGroup, SettingRow } from '../../ui/SettingRow'
import styles from './billing.module.css'
import { PendingDowngradeNotice } from './PendingDowngradeNotice'
import { showBillingFailure } from './showBillingFailure'

interface PlanCardProps {
  readonly subscription: CurrentSubscription | null
  readonly products: readonly BillingProduct[]
  readonly action: PrimaryAction
  readonly onChoose: () => void
  /** A larger plan begins once it is paid. */
  readonly onPay: (change: PlanChange) => void
  readonly onChanged: () => Promise<void>
}

/** The plan of the account, what will become of it, and what the user can do about that. */
export function PlanCard({ subscription, products, action, onChoose, onPay, onChanged }: PlanCardProps) {
  const t = useText()
  const [isBusy, setBusy] = useState(false)
  // Undefined for a missing code as well as for a product that is no longer in the catalog; each
  // place that shows a name has its own fallback.
  const nameOf = (code: string | undefined) => products.find((product) => product.code === code)?.name
  const act = async (work: () => Promise<unknown>) => {
    setBusy(true)
    try {
      await work()
      // The card stays busy until the new facts are there, so the buttons do not come back with
      // the old state. A failure of this read is shown like one of the work itself.
      await onChanged()
    } catch (failure) {
      showBillingFailure(t, failure)
    } finally {
      setBusy(false)
    }
  }
  const card = 'billing.settings.subscriptionCard' as const
  // Past this point the subscription is not null, which the lines below rely on.
  if (!blocksPurchase(subscription)) {
    return (
      <SettingGroup title={t(`${card}.title`)}>
        <SettingRow label={t(`${card}.none`)} hint={t(`${card}.noneHint`)}>
          {() => (
            <Button variant="primary" onClick={onChoose}>
              {t(`${card}.subscribe`)}
            </Button>
          )}
        </SettingRow>
      </SettingGroup>
    )
  }
  const { subscriptionId, status, effectivePlan, pendingChange, hasPortal } = subscription
  // A cancelled plan can be resumed but neither changed nor cancelled again, so the buttons below
  // are chosen by this.
  const isEnding = status === 'CANCELLED'
  // Only a scheduled downgrade gets this notice; a change that waits for payment has the other
  // one. Any pending change, whatever its kind, hides the button for choosing a plan.
  const isDowngrade = pendingChange?.changeType === 'DOWNGRADE' && pendingChange.status === 'SCHEDULED'
  // Serves both notices: an unpaid change and a scheduled downgrade are taken back by the same
  // call.
  const undo = ({ planChangeId }: PlanChange) => void act(() => hostBridge.billing.cancelPlanChange({ planChangeId }))
  const end = async () => {
    const confirmed = await confirm({
      title: t(`${card}.cancelQuestion`),
      description: t(`${card}.cancelText`),
      confirmText: t(`${card}.cancel`),
      destructive: true,
    })
    // The question is asked outside `act`, so the card is not busy while it is open, and a refusal
    // causes no read.
    if (confirmed) await act(() => hostBridge.billing.cancelCurrentSubscription({ subscriptionId }))
  }
  return (
    <SettingGroup title={t(`${card}.title`)}>
      <SettingRow
        label={nameOf(effectivePlan?.product.code) ?? t(`${card}.unnamedPlan`)}
        hint={about(t, subscription)}
        error={status === 'PAST_DUE' ? t(`${card}.pastDue`) : undefined}
      >
        {() => (
          <>
            {hasPortal && (
              <Button onClick={() => void act(() => hostBridge.billing.openSubscriptionPortal({ subscriptionId }))}>
                {t(`${card}.portal`)}
              </Button>
            )}
            {!isEnding && !pendingChange && (
              <Button variant={action === 'upgrade' ? 'primary' : 'secondary'} onClick={onChoose}>
                {t(action === 'upgrade' ? `${card}.upgrade` : `${card}.change`)}
              </Button>
            )}
            {isEnding ? (
              <Button
                variant="primary"
                busy={isBusy}
                onClick={() => void act(() => hostBridge.billing.resumeCurrentSubscription({ subscriptionId }))}
              >
                {t(`${card}.resume`)}
              </Button>
            ) : (
              <Button variant="quiet" busy={isBusy} onClick={() => void end()}>
                {t(`${card}.cancel`)}
              </Button>
            )}
          </>
        )}
      </SettingRow>
      {pendingChange?.status === 'PENDING_PAYMENT' && (
        <div className={styles.notice}>
          <p>{t('billing.planChange.unpaid', { name: nameOf(pendingChange.targetPlan?.product.code) ?? '' })}</p>
          <span className={styles.choice}>
            <Button disabled={isBusy} onClick={() => undo(pendingChange)}>
              {t('billing.planChange.undo')}
            </Button>
            <Button variant="primary" onClick={() => onPay(pendingChange)}>
              {t('billing.orders.pay')}
            </Button>
          </span>
        </div>
      )}
      {isDowngrade && (
        <PendingDowngradeNotice
          pending={pendingChange}
          targetName={nameOf(pendingChange.targetPlan?.product.code)}
          disabled={isBusy}
          onUndo={() => undo(pendingChange)}
        />
      )}
    </SettingGroup>
  )
}

/**
 * The hint below the plan's name: its price for each interval and the day on which the period
 * ends.
 */
function about(t: Translate, { effectivePlan, currentPeriodEnd, status }: CurrentSubscription): string {
  const card = 'billing.settings.subscriptionCard' as const
  // Without an effective plan both are undefined, and the price is left out.
  const { offer, terms } = effectivePlan ?? {}
  // The interval of the offer picks the wording, while amount and currency come from the terms.
  const price =
    offer && terms && t(`${card}.prices.${offer.interval}`, { amount: formatPrice(terms.amount, terms.currency) })
  // The same day means two things: a cancelled plan ends on it, any other is said to renew.
  const end =
    currentPeriodEnd &&
    t(status === 'CANCELLED' ? `${card}.ends` : `${card}.renews`, { date: formatDay(currentPeriodEnd) })
  // With both parts a dot stands between them, with one it stands alone, and with none the hint is
  // empty.
  return [price, end].filter(Boolean).join(' · ')
}
