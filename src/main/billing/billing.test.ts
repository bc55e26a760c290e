/*
 * Tests billing in two ways. The first two tests go through the channels of a running app, from an
 * order over its payment in a browser to the balance or plan that follows. The others hand raw
 * values straight to the functions that read answers of the service, requests of a page, addresses
 * and errors. `startShop` serves the first kind and can replace billing while accounts, network
 * and service live on.
 */
import { billingChannels } from '@marnu/maker-shared/channels'
import { expect, onTestFinished, test } from 'vitest'
import { ServerApiError } from '../cloud'
import { startAccountApp } from '../compose/accountApp.testing'
import { createBilling } from '.'
import { projectBillingCatalog } from './catalog'
import { projectCreditPool, projectModelAccessBalance, projectPromotionalGrant } from './credits'
import { throwBalanceFetchError, throwBillingFetchError } from './failures'
import { projectBillingOrderList } from './orders'
import { isAllowedBillingRedirectUrl } from './redirects'
import { parseCreateTopup } from './requests'
import { observedAt } from './values'

const { billing } = billingChannels
const KEY = 'purchase-0123456789'

async function startShop() {
  const app = await startAccountApp()
  const { router, accounts, cloud, network, opener } = app
  // Each shop gets the same parts, so a restart loses only what billing itself held in memory.
  const open = () => createBilling({ router, accounts, cloud, network, opener })
  let shop = open()
  // Reads `shop` when the test ends, and so disposes the one from the last restart and not the
  // first.
  onTestFinished(() => shop.dispose())
  return Object.assign(app, {
    restartShop() {
      // Both shops use the same router, so the old one goes before the new one is made.
      shop.dispose()
      shop = open()
    },
  })
}

test('credit is bought once however often the purchase is sent, and paid where the service says', async () => {
  const app = await startShop()
  await expect(app.ask(billing.getBalance)).rejects.toThrow('PERMISSION_DENIED')
  await app.signIn('ada@example.com')
  const request = { offerCode: 'credit-any', amount: '12.50', purchaseOptionId: 'credit-any-card' }
  // The service has made the order, and its answer is lost.
  app.service.fail('/api/billing/topups', { kind: 'cut', times: 1 })
  // To the page this looks like a failure, although the order exists. The steps below have to find
  // that order again.
  await expect(app.ask(billing.createTopup, { request, idempotencyKey: KEY })).rejects.toThrow('INTERNAL')
  // The app was killed meanwhile, and its pages know nothing of before.
  app.restartShop()
  // Each try has a new key, as from a page that has forgotten the first one. Only the equal
  // request can tell that the same purchase is meant.
  const again = () => app.ask(billing.createTopup, { request, idempotencyKey: crypto.randomUUID() })
  // Sent twice at the same time, so that neither can rely on the other being finished. The list
  // below must hold a single order, which rules out a second one from either call.
  const [order] = await Promise.all([again(), again()])
  expect((await app.ask(billing.listOrders)).orders).toEqual([order])

  const { paymentAction } = order
  // Fails the test with a clear message, and also tells TypeScript that there is a `url`.
  if (paymentAction?.type !== 'REDIRECT') throw new Error('nowhere to pay')
  await app.ask(billing.openPaymentRedirect, { url: paymentAction.url })
  expect(app.opened).toEqual([paymentAction.url])
  // Opening the redirect only noted the address; the payment happens on this visit.
  await app.service.browse(app.opened[0] ?? '')
  expect(await app.ask(billing.refreshTopup, { orderId: order.orderId })).toMatchObject({
    ...{ status: 'PAID', fulfillmentStatus: 'FULFILLED', paymentAction: null },
  })
  expect(await app.ask(billing.getBalance)).toMatchObject({ purchasedCredits: '17.500000000' })
  // The purchase has been sent three times by now, once with its answer lost and twice after the
  // restart.
  expect(app.service.billing.payments).toBe(1)
  // The user has seen that: the same wish is another purchase from now on.
  expect((await again()).orderId).not.toBe(order.orderId)
  // Being signed in is not enough: an address on a foreign host is refused.
  await expect(app.ask(billing.openPaymentRedirect, { url: 'https://pay.example.com/x' })).rejects.toThrow(
    'INVALID_PARAMS',
  )
})

test('a plan is bought, changed for a smaller one, and kept after all', async () => {
  const app = await startShop()
  await app.signIn('ada@example.com')
  const request = { offerCode: 'pro-month', purchaseOptionId: 'pro-month-card' }
  const order = await app.ask(billing.createSubscription, { request, idempotencyKey: KEY })
  // Paying is enough: the subscription is active in the next answer without a refresh like that of
  // a top-up.
  await app.service.browse(order.paymentAction?.type === 'REDIRECT' ? order.paymentAction.url : '')
  const { subscription } = await app.ask(billing.getCurrentSubscription)
  expect(subscription).toMatchObject({ status: 'ACTIVE', effectivePlan: { product: { code: 'pro' } } })

  // A change takes two steps. The quote gives an id, and this id first confirms the change and
  // later cancels it.
  const wish = { request: { offerCode: 'plus-month' }, idempotencyKey: 'change-0123456789' }
  const { planChangeId } = await app.ask(billing.quotePlanChange, wish)
  await app.ask(billing.confirmPlanChange, { planChangeId })
  // The smaller plan is only scheduled, so it shows up as a pending change of the subscription,
  // and cancelling it leaves null there.
  expect((await app.ask(billing.getCurrentSubscription)).subscription?.pendingChange).toMatchObject({
    ...{ changeType: 'DOWNGRADE', status: 'SCHEDULED', targetPlan: { product: { code: 'plus' } } },
  })
  await app.ask(billing.cancelPlanChange, { planChangeId })
  expect((await app.ask(billing.getCurrentSubscription)).subscription?.pendingChange).toBeNull()
  const of = { subscriptionId: subscription?.subscriptionId ?? '' }
  // The subscription was never cancelled, so there is nothing to resume, and the page gets the
  // specific code for that.
  await expect(app.ask(billing.resumeCurrentSubscription, of)).rejects.toThrow('RESUME_NOT_AVAILABLE')
  // In a URL path two dots mean the parent folder, so they must not pass as an id.
  await expect(app.ask(billing.cancelCurrentSubscription, { subscriptionId: '..' })).rejects.toThrow('INVALID_PARAMS')
})

/**
 * The parts add up: 1 - 0.5 + 0 = 0.5. The cases below change one field at a time, so a refusal
 * has a single reason.
 */
const balance = {
  ...{ planCredits: '1.000000000', purchasedCredits: '-0.500000000', promotionalCredits: '0.000000000' },
  ...{ available: '0.500000000', scale: 9, observedAt: '2027-01-01T00:00:00Z' },
}
/**
 * 5 given less 2 used would leave 3, yet 0 remain. That is sound only because the grant is voided,
 * and the last case below makes it active to show this.
 */
const grant = {
  ...{ grantId: 'g', displayName: null, originalAmount: '5.000000000', usedAmount: '2.000000000' },
  ...{ remainingAmount: '0.000000000', expiresAt: '2027-01-01T00:00:00Z', state: 'voided' },
}
const pool = { remaining: '1.000000000', used: null, total: null }

// The last column says whether the value is accepted. The readers are wrapped in functions so that
// they throw inside the expectation and not while this table is built.
test.each<[string, () => unknown, boolean]>([
  ['a balance with an overdrawn part', () => projectModelAccessBalance(balance), true],
  ['one that is a billionth off', () => projectModelAccessBalance({ ...balance, available: '0.500000001' }), false],
  ['one of another scale', () => projectModelAccessBalance({ ...balance, scale: 6 }), false],
  ['a pool that only says what is used', () => projectCreditPool({ ...pool, used: '1.000000000' }), false],
  ['an overdrawn pool', () => projectCreditPool({ ...pool, remaining: '-1.000000000' }), false],
  ['an overdrawn pool that may be so', () => projectCreditPool({ ...pool, remaining: '-1.000000000' }, true), true],
  ['a voided grant', () => projectPromotionalGrant(grant), true],
  ['an active grant with nothing left', () => projectPromotionalGrant({ ...grant, state: 'active' }), false],
])('%s', (_, read, isValid) => {
  if (isValid) expect(read()).toBeTruthy()
  else expect(read).toThrow('invalid response')
})

test('times have to exist', () => {
  const onLeapDay = (year: number) => observedAt(`${year}-02-29T23:59:59.5Z`)
  // 1900 is divisible by 100 but not by 400 and so has no leap day, whereas 2000 has one. The half
  // second shows that fractions are accepted.
  expect([1900, 2000, 2023, 2024].map((year) => onLeapDay(year) !== null)).toEqual([false, true, false, true])
  // JavaScript's own dates take hour 24 as the midnight that ends the day; here it is refused.
  expect(observedAt('2024-01-01T24:00:00Z')).toBeNull()
})

test('of a catalog and of a list of orders only the sound entries count, each once', () => {
  const option = { id: 'o', provider: 'STRIPE', capability: 'ONE_TIME_PAYMENT', paymentAction: 'REDIRECT' }
  const offer = (code: string) => ({ code, currency: 'USD', amount: '1', interval: null, purchaseOptions: [option] })
  const product = (code: string, ...offers: string[]) => ({
    ...{ code, name: code, kind: 'CREDIT_TOPUP', level: null, sortOrder: 1, offers: offers.map(offer) },
  })
  // The first `a` keeps one `x`, and the second `a` falls because its code is taken. The first `b`
  // has only `x`, which belongs to `a`, so it is dropped without using up its code, and the second
  // `b` gets in with `z`. `c` has no offers at all.
  const { products } = projectBillingCatalog({
    products: [product('a', 'x', 'x'), product('a', 'y'), product('b', 'x'), product('b', 'x', 'z'), { code: 'c' }],
  })
  expect(products.map(({ code, offers }) => [code, offers.map((one) => one.code)])).toEqual([
    ['a', ['x']],
    ['b', ['z']],
  ])

  const time = '2027-01-01T00:00:00Z'
  const order = (orderId: string, status = 'PAID') => ({
    ...{ orderId, productCode: 'a', offerCode: 'x', amount: '1', currency: 'USD', status, createdAt: time },
    updatedAt: time,
  })
  const read = (orders: readonly unknown[]) => projectBillingOrderList({ orders, nextCursor: null }, () => false)
  // An unknown status costs only the order that has it.
  expect(read([order('1'), order('2', 'LOST'), order('3')]).orders.map(({ orderId }) => orderId)).toEqual(['1', '3'])
  // Too many orders, by contrast, make the whole answer invalid; the list is not cut short.
  expect(() => read(Array.from({ length: 101 }, (_, index) => order(String(index))))).toThrow('invalid response')
})

// The second argument below is an address with port 9. Plain HTTP passes for that port and not for
// port 99, while the payment host needs HTTPS. The rest covers a host that merely begins with a
// known name, a script address, and a user name before the host.
test.each([
  ['http://127.0.0.1:9/pay/1', true],
  ['http://127.0.0.1:99/pay/1', false],
  ['https://checkout.stripe.com/c/pay', true],
  ['https://stripe.com.example.com/', false],
  ['http://checkout.stripe.com/', false],
  ['javascript:alert(1)', false],
  ['https://me@checkout.stripe.com/', false],
])('the browser may be led to %s: %s', (address, isAllowed) => {
  expect(isAllowedBillingRedirectUrl(address, 'http://127.0.0.1:9')).toBe(isAllowed)
})

test('what a page sends beside a purchase ends it', () => {
  const request = { offerCode: 'x', purchaseOptionId: 'o' }
  expect(parseCreateTopup({ request, idempotencyKey: KEY })).toEqual({ request, idempotencyKey: KEY })
  // Each change is tried alone on a request that was just accepted. `price` is a field that
  // requests don't have, and it is refused instead of being dropped in silence. The two amounts
  // are not above zero.
  for (const change of [{ price: '0' }, { amount: '-1' }, { amount: '0.00' }]) {
    expect(() => parseCreateTopup({ request: { ...request, ...change }, idempotencyKey: KEY })).toThrow(
      'INVALID_PARAMS',
    )
  }
})

// A known code decides before the status does, as in the first row. `toString` is a name that
// every object inherits, so it must not count as a known code, and 412 decides. For the balance
// the same resume code means nothing, and 501 decides. None of the expected texts contains the
// words of the service.
test.each([
  [throwBillingFetchError, 'RESUME_NOT_AVAILABLE', 409, '[RESUME_NOT_AVAILABLE] subscription is not resumable'],
  [throwBillingFetchError, 'toString', 412, '[PRECONDITION_FAILED] billing request conflicts with the current state'],
  [throwBillingFetchError, '', 500, '[INTERNAL] billing service request failed'],
  [throwBalanceFetchError, 'RESUME_NOT_AVAILABLE', 501, '[UNSUPPORTED_CAPABILITY] balance is not supported'],
  [throwBalanceFetchError, '', 0, '[MODEL_ACCESS_FAILED] balance service request failed'],
])('%O of %s with %i', (fail, code, status, message) => {
  expect(() => fail(new ServerApiError(code, status, 'their own words'))).toThrow(message)
})
