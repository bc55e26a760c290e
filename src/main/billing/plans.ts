/*
 * Reads subscriptions, plans and plan changes, with two degrees of strictness. The effective plan
 * throws on any field that doesn't fit, since it says what the user has now. A plan change gives
 * null instead, and its target plan can be null on its own, so the caller decides: a subscription
 * is still shown without its pending change, while a direct request for a change fails.
 */
import {
  type CurrentSubscription,
  type EffectivePlan,
  PAYMENT_PROVIDERS,
  PLAN_CHANGE_STATUSES,
  type PlanChange,
  SUBSCRIPTION_STATUSES,
} from '@marnu/maker-shared/channels/billing'
import { isRecord, recordOf } from '@marnu/maker-shared/records'
import { type IsAllowedRedirect, projectPaymentAction } from './orders'
import {
  boundedString,
  code,
  currency,
  decimal,
  invalidResponse,
  isoTime,
  MAX_QUOTED_AMOUNT_MINOR,
  oneOf,
  required,
  requireRecord,
  wholeNumber,
} from './values'

const interval = oneOf(['MONTH', 'YEAR'])
/**
 * Zero is a valid level, so results have to be compared with null and not tested for truth.
 */
const level = (value: unknown) => wholeNumber(value, { min: 0 })

export function projectEffectivePlan(body: unknown): EffectivePlan {
  const plan = requireRecord(body)
  // Each part has to be a record, or requireRecord throws here, before any field is read.
  const [product, offer, terms] = [plan.product, plan.offer, plan.terms].map(requireRecord)
  if (plan.version !== 1 || product?.kind !== 'SUBSCRIPTION') throw invalidResponse()
  return {
    version: 1,
    product: { code: required(code(product.code)), kind: 'SUBSCRIPTION', level: required(level(product.level)) },
    offer: { code: required(code(offer?.code)), interval: required(interval(offer?.interval)) },
    terms: {
      amount: required(decimal(terms?.amount)),
      currency: required(currency(terms?.currency)),
      creditAmount: required(decimal(terms?.creditAmount)),
      rolloverCap: required(decimal(terms?.rolloverCap)),
    },
    capturedAt: required(isoTime(plan.capturedAt)),
  }
}

type PlanChangeBase = Omit<PlanChange, 'targetPlan'>

/**
 * Keeps three cases apart: null when nothing was said, undefined when what was said doesn't fit,
 * and else the value. For a currency, null stays null, "usd" gives undefined and "USD" is kept.
 */
const unlessSaid = <T>(value: unknown, read: (value: unknown) => T | null): T | null | undefined => {
  if (value === null || value === undefined) return null
  return read(value) ?? undefined
}

export function planChangeBase(body: unknown, isAllowed: IsAllowedRedirect): PlanChangeBase | null {
  if (!isRecord(body)) return null
  const planChangeId = boundedString(body.planChangeId)
  const changeType = oneOf(['UPGRADE', 'DOWNGRADE'])(body.changeType)
  const status = oneOf(PLAN_CHANGE_STATUSES)(body.status)
  const quotedAmountMinor = unlessSaid(body.quotedAmountMinor, (amount) =>
    wholeNumber(amount, { min: 0, max: MAX_QUOTED_AMOUNT_MINOR }),
  )
  const quotedCurrency = unlessSaid(body.quotedCurrency, currency)
  const quoteExpiresAt = unlessSaid(body.quoteExpiresAt, isoTime)
  const effectiveAt = isoTime(body.effectiveAt)
  if (!planChangeId || !changeType || !status || !effectiveAt) return null
  // Compared with undefined because a quoted amount of 0 and an unsaid null are both fine; only a
  // malformed quote spoils the change.
  if (quotedAmountMinor === undefined || quotedCurrency === undefined || quoteExpiresAt === undefined) return null
  // A payment action that can't be used becomes null and leaves the change standing.
  const paymentAction = projectPaymentAction(body.paymentAction, isAllowed)
  const quote = { quotedAmountMinor, quotedCurrency, quoteExpiresAt }
  return { planChangeId, changeType, status, ...quote, effectiveAt, paymentAction }
}

export function projectPlanChangeTargetPlan(body: unknown): PlanChange['targetPlan'] {
  const { product, offer, terms } = recordOf(body)
  const [ofProduct, ofOffer, ofTerms] = [recordOf(product), recordOf(offer), recordOf(terms)]
  const [productCode, productLevel] = [code(ofProduct.code), level(ofProduct.level)]
  const [offerCode, offerInterval] = [code(ofOffer.code), interval(ofOffer.interval)]
  const [amount, money] = [decimal(ofTerms.amount), currency(ofTerms.currency)]
  const creditAmount = decimal(ofTerms.creditAmount)
  // All or nothing: a single unreadable part makes the whole target plan null.
  if (!productCode || productLevel === null || !offerCode || !offerInterval) return null
  // These are texts, so an amount of "0" counts as present.
  if (!amount || !money || !creditAmount) return null
  return {
    product: { code: productCode, level: productLevel },
    offer: { code: offerCode, interval: offerInterval },
    terms: { amount, currency: money, creditAmount },
  }
}

export function projectPlanChange(body: unknown, isAllowed: IsAllowedRedirect): PlanChange | null {
  const base = planChangeBase(body, isAllowed)
  // A null base is passed on as it is. A target plan that can't be read only sets its own field to
  // null.
  return base && { ...base, targetPlan: projectPlanChangeTargetPlan(recordOf(body).targetPlan) }
}

export function projectSubscription(
  body: unknown,
  isAllowed: IsAllowedRedirect,
): { readonly subscription: CurrentSubscription | null } {
  const { subscription } = requireRecord(body)
  // Only an explicit null means no subscription. A missing field goes on to requireRecord and
  // throws.
  if (subscription === null) return { subscription: null }
  const current = requireRecord(subscription)
  // The id, the status and a given effective plan have to fit. Provider, period end and pending
  // change fall back to null, and hasPortal is true only for a literal true.
  return {
    subscription: {
      subscriptionId: required(boundedString(current.subscriptionId)),
      status: required(oneOf(SUBSCRIPTION_STATUSES)(current.status)),
      provider: oneOf(PAYMENT_PROVIDERS)(current.provider),
      effectivePlan: current.effectivePlan ? projectEffectivePlan(current.effectivePlan) : null,
      currentPeriodEnd: isoTime(current.currentPeriodEnd),
      hasPortal: current.hasPortal === true,
      pendingChange: projectPlanChange(current.pendingChange, isAllowed),
    },
  }
}
