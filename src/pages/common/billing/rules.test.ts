/*
 * Checks the billing rules on small made-up plans, offers and credit pools. The builders at the
 * top give defaults that satisfy the rules, and a row changes just what it is about, so a failure
 * points at one condition. Amounts are texts with nine decimal places where credit is counted,
 * since the sums have to be exact.
 */
import type {
  BillingCatalog,
  BillingOffer,
  CurrentSubscription,
  KeyQuota,
  PlanInterval,
} from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { balanceBadgeState, creditTotals, offersByProduct, primaryBillingActionOf } from './rules'

const offer = (code: string, interval: PlanInterval, change: Partial<BillingOffer> = {}): BillingOffer => ({
  ...{ code, interval, currency: 'USD', amount: '20', creditAmount: null, purchasable: true },
  purchaseOptions: [{ id: 'o', provider: 'STRIPE', capability: 'SUBSCRIPTION', paymentAction: 'REDIRECT' }],
  ...change,
})
const plan = (code: string, level: number, ...offers: BillingOffer[]) => ({
  ...({ code, name: code, kind: 'SUBSCRIPTION', level, sortOrder: level } as const),
  offers,
})
/**
 * The plan "plus" at level 1 is there each time; the offers handed in belong to "pro" at level 2.
 * Without any, "pro" has nothing to sell.
 */
const shop = (...higher: BillingOffer[]): BillingCatalog => ({
  products: [plan('plus', 1, offer('plus-month', 'MONTH')), plan('pro', 2, ...higher)],
})
/**
 * On its own this subscription allows an upgrade: active, with a provider and no change pending.
 * What stops it in a row is the changed status or the shop.
 */
const subscription = {
  ...{ subscriptionId: 's', status: 'ACTIVE', provider: 'STRIPE', currentPeriodEnd: null, hasPortal: true },
  effectivePlan: { product: { code: 'plus', level: 1 }, offer: { code: 'plus-month', interval: 'MONTH' } },
  pendingChange: null,
} as unknown as CurrentSubscription
/**
 * Differs from the option in `offer` by its provider alone, so that row can fail on nothing else.
 */
const elsewhere = { id: 'o', provider: 'ALIPAY', capability: 'SUBSCRIPTION', paymentAction: 'REDIRECT' } as const

// The two rows with a closed shop differ because the status is looked at before the catalog. An
// active plan gets "unknown", which counts as yes; a cancelled one gets a plain no.
test.each<[string, CurrentSubscription | null, BillingCatalog | null, string]>([
  ['nobody has a plan', null, shop(), 'subscribe'],
  ['the plan is over', { ...subscription, status: 'EXPIRED' }, shop(offer('pro', 'MONTH')), 'subscribe'],
  ['there is a higher plan', subscription, shop(offer('pro', 'MONTH')), 'upgrade'],
  ['the higher plan is sold by the year only', subscription, shop(offer('pro', 'YEAR')), 'add-credit'],
  [
    'the higher plan is sold by somebody else',
    subscription,
    shop(offer('pro', 'MONTH', { purchaseOptions: [elsewhere] })),
    'add-credit',
  ],
  ['the shop is closed', subscription, null, 'upgrade'],
  ['the shop is closed, and the plan ends', { ...subscription, status: 'CANCELLED' }, null, 'add-credit'],
])('what comes first when %s', (_, current, catalog, action) => {
  expect(primaryBillingActionOf(current, catalog)).toBe(action)
})

test('a product shows its cheapest offer in the money and for the time that it names first', () => {
  // Of the eligible rows "b" comes first and sets USD and MONTH. "c" has other money and "e"
  // another interval, so their lower amounts don't count, and "d" wins with 9 against 20.
  const rows = [
    offer('a', 'MONTH', { purchasable: false, amount: '1' }),
    offer('b', 'MONTH', { amount: '20' }),
    offer('c', 'MONTH', { amount: '9', currency: 'CNY' }),
    offer('d', 'MONTH', { amount: '9' }),
    offer('e', 'YEAR', { amount: '2' }),
  ].map((one) => ({ product: plan('plus', 1), offer: one }))
  const [found] = offersByProduct(rows, (row) => row.offer.purchasable)
  expect(found?.defaultOffer.offer.code).toBe('d')
  // With nothing eligible the first row stands in, even one that can't be bought.
  expect(offersByProduct(rows, () => false)[0]?.defaultOffer.offer.code).toBe('a')
})

const facts = {
  ...({ billingAccessible: true, quotaAccessible: false, syncState: 'ok', available: '1.000000000' } as const),
  ...{ quota: null, loading: false },
}
const quota = { providerId: 'pelim' } as KeyQuota

// The rows with a quota leave `billingAccessible` true and the balance in place, which shows that
// the quota is decided first and never falls back to the balance.
test.each([
  [{}, { kind: 'balance', available: '1.000000000' }],
  [{ syncState: 'disabled' as const }, { kind: 'hidden' }],
  [{ syncState: 'failed' as const }, { kind: 'fault' }],
  [
    { available: null, loading: true },
    { kind: 'loading', scope: 'balance' },
  ],
  [{ quotaAccessible: true }, { kind: 'unavailable', scope: 'quota' }],
  [
    { quotaAccessible: true, quota },
    { kind: 'quota', quota },
  ],
  [{ billingAccessible: false }, { kind: 'hidden' }],
])('the badge with %j', (change, state) => {
  expect(balanceBadgeState({ ...facts, ...change })).toEqual(state)
})

const pool = (used: string | null, remaining: string, total: string | null) => ({ used, remaining, total })
const [unknown, left] = [pool(null, '5.000000000', null), pool('0.000000001', '0.000000002', '0.000000003')]
/**
 * Far more digits than a floating-point number can keep, so a sum by way of `Number` would lose
 * the last ones.
 */
const much = pool('12345678901234567890.000000001', '0.000000001', '12345678901234567890.000000002')

test.each([
  [
    'counts to the last digit',
    much,
    left,
    { used: '12345678901234567890.000000002', total: '12345678901234567890.000000005' },
  ],
  ['counts what is left where no more is known', left, unknown, { used: '0.000000001', total: '5.000000003' }],
  ['is not known', unknown, unknown, undefined],
  ['is not known of an overdrawn account', left, pool(null, '-1.000000000', null), undefined],
])('how much credit is used %s', (_, plan, purchased, totals) => {
  const nothing = pool('0.000000000', '0.000000000', '0.000000000')
  // An unknown plan needs an unknown promotional pool as well: a used amount of zero counts as
  // known, and the result would be 0 used of 10 instead of undefined.
  const promotional = { ...(plan === unknown ? unknown : nothing), grants: [] }
  expect(creditTotals({ plan, purchased, promotional })).toEqual(totals)
})
