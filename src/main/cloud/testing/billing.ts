/*
 * Answers the billing requests from purses held in memory, one for each owner. `withPurse` finds
 * out who asks and hands the owner's purse to the handler; `withOrder`, `withPlan` and
 * `withChange` build on it and look up one record by the id in the path. A purchase is first kept
 * as pending, with a payment action that leads to `/pay/:id`; only `/pay/:id/done` takes the money
 * and runs the closure stored in the order. A plan change is quoted, then confirmed, and then
 * applied, scheduled or left waiting for the same pay page. Records are changed in place, so later
 * requests see what earlier ones did.
 */
import { randomUUID } from 'node:crypto'
import type { Answer, AskedRequest, CloudState, Routes } from './state'
import { refuse } from './state'

/**
 * Credits go out as strings with nine decimals, in step with `scale: 9` in the balance: 5 becomes
 * "5.000000000".
 */
const scale = (amount: number) => amount.toFixed(9)
const MONTH_MS = 30 * 24 * 60 * 60_000

/**
 * Goes from PENDING to PAID or CANCELLED, and a retry makes a cancelled one PENDING again.
 * `paymentAction` is null once there is nothing to pay.
 */
interface Order {
  readonly orderId: string
  readonly productCode: string
  readonly offerCode: string
  readonly amount: string
  readonly currency: string
  status: string
  paymentAction: unknown
  fulfillmentStatus: string
  readonly createdAt: string
  updatedAt: string
  /** What happens once it is paid. */
  readonly fulfil: () => void
}

/**
 * Starts as QUOTED. Confirming makes a downgrade SCHEDULED, and an upgrade either APPLIED at once
 * or PENDING_PAYMENT until its page is visited.
 */
interface Change {
  readonly planChangeId: string
  readonly changeType: string
  status: string
  readonly offerCode: string
  readonly effectiveAt: string
  readonly quotedAmountMinor: number | null
  paymentAction?: unknown
}

/** One person's money. */
interface Purse {
  /**
   * Kept as plain numbers and turned into strings only in the answers.
   */
  readonly credits: { plan: number; purchased: number; promotional: number }
  /**
   * Newest first, because `buy` puts each order at the front.
   */
  readonly orders: Order[]
  /**
   * Orders and plan changes share this map, and whoever reads it casts to the kind its own route
   * makes. One key must therefore not serve for both kinds.
   */
  readonly byKey: Map<string, Order | Change>
  /**
   * Null until an order for a subscription is paid. An upgrade swaps `offerCode` in place and
   * keeps the id and the end.
   */
  plan: { readonly subscriptionId: string; offerCode: string; status: string; readonly end: string } | null
  /**
   * Only the latest change can be reached: a new quote replaces it, and the id of the older one
   * then gets 404.
   */
  change: Change | null
}

const option = (id: string, capability: string, paymentAction = 'REDIRECT', provider = 'STRIPE') => ({
  ...{ id, provider, capability, paymentAction },
})
/**
 * Makes a monthly and a yearly offer, the year at ten months' price. Plus at 20 gives `plus-month`
 * for "20.00" and `plus-year` for "200.00", both with a `creditAmount` of "20".
 */
const plan = (code: string, name: string, level: number, month: number, credit: number) => ({
  ...{ code, name, kind: 'SUBSCRIPTION', level, sortOrder: level },
  offers: [
    ['month', 'MONTH', month],
    ['year', 'YEAR', month * 10],
  ].map(([suffix, interval, amount]) => ({
    ...{ code: `${code}-${suffix}`, interval, currency: 'USD', amount: `${amount}.00`, creditAmount: String(credit) },
    purchaseOptions: [option(`${code}-${suffix}-card`, 'SUBSCRIPTION')],
  })),
})

export type BillingState = ReturnType<typeof createBillingState>

/**
 * Each call builds new objects, so two clouds share no purses or products. The routes read the
 * fields at each request, so a test may change them between requests.
 */
export function createBillingState() {
  return {
    purses: new Map<string, Purse>(),
    /** What can be bought; tests put in whatever they like. */
    products: [
      plan('plus', 'Plus', 1, 20, 20),
      plan('pro', 'Pro', 2, 100, 120),
      {
        ...{ code: 'credit', name: 'Credit', kind: 'CREDIT_TOPUP', level: null, sortOrder: 9 },
        offers: [
          {
            ...{ code: 'credit-10', interval: null, currency: 'USD', amount: '10.00', creditAmount: '10' },
            purchaseOptions: [
              option('credit-10-card', 'ONE_TIME_PAYMENT'),
              option('credit-10-code', 'ONE_TIME_PAYMENT', 'QR_CODE', 'WECHAT_PAY'),
            ],
          },
          {
            ...{ code: 'credit-any', interval: null, currency: 'USD', amount: null, creditAmount: null },
            purchaseOptions: [option('credit-any-card', 'ONE_TIME_PAYMENT')],
          },
        ],
      },
    ] as Record<string, unknown>[],
    /** Takes the place of the balance, for answers that can't be so. */
    balance: null as unknown,
    /** How a larger plan is paid; null: with what the service knows already. */
    upgradesBy: null as 'REDIRECT' | 'QR_CODE' | null,
    /** How often money was taken. */
    payments: 0,
  }
}

/**
 * Products are loose records, so this types just the fields that the routes rely on. An `amount`
 * of null means that the buyer names the sum.
 */
type Offer = { readonly code: string; readonly amount: string | null; readonly currency: string } & Record<
  string,
  unknown
>

/** Credit, plans and orders, with a page on which an order is paid. */
export function billingRoutes(
  state: CloudState,
  billing: BillingState,
  baseUrlOf: (request: AskedRequest) => string,
): Routes {
  const now = () => new Date(state.now()).toISOString()
  // Searches the products anew each time, so what a test has put in or taken out counts from the
  // next request on.
  const findOffer = (code: unknown) => {
    for (const product of billing.products) {
      const offer = (product.offers as readonly Offer[]).find((one) => one.code === code)
      if (offer) return { product, offer }
    }
    return undefined
  }
  // An unknown offer and one without a level both count as 0, as `credit-10` does, whose product
  // has a null level.
  const levelOf = (code: string) => Number(findOffer(code)?.product.level ?? 0)

  // Turns a handler that wants a purse into a route. Whoever isn't known gets 401 before a purse
  // is made.
  const withPurse = (answer: (purse: Purse, request: AskedRequest, id: string) => Answer) => {
    return (request: AskedRequest, id = '') => {
      const asking = state.whoAsks(request)
      if (!asking) return refuse(401, 'UNAUTHORIZED')
      // A membership goes before the person, so somebody with a membership has another purse there
      // than under their own passport.
      const owner = asking.membershipId ?? asking.person.passportId
      // Used only if the owner has no purse yet. The first balance is thus 0 + 5 + 1, shown as
      // "6.000000000".
      const credits = { plan: 0, purchased: 5, promotional: 1 }
      const purse = billing.purses.get(owner) ?? { credits, orders: [], byKey: new Map(), plan: null, change: null }
      // Needed for a new purse, or what the handler changes would be lost with the request. For a
      // known one it stores the same object again.
      billing.purses.set(owner, purse)
      return answer(purse, request, id)
    }
  }

  // The closure stays out of the answer, which is a copy of the order as it is at this moment.
  const shown = ({ fulfil: _, ...order }: Order): Answer => ({ body: order })
  // Looks only among the asker's own orders, so somebody else's id gets 404. The order is shown
  // after `act`, so the answer has the new state.
  const withOrder = (act: (order: Order, request: AskedRequest) => void) =>
    withPurse((purse, request, id) => {
      const order = purse.orders.find(({ orderId }) => orderId === id)
      if (!order) return refuse(404, 'ORDER_NOT_FOUND')
      act(order, request)
      return shown(order)
    })

  // Says that payment is open for 900,000 ms, which is 15 minutes. Both kinds lead to the same
  // page, but a QR code carries it in `value` and a redirect in `url`. `orderId` may also be the
  // id of a plan change.
  function payAction(request: AskedRequest, orderId: string, kind: unknown) {
    const expiresAt = new Date(state.now() + 900_000).toISOString()
    const url = `${baseUrlOf(request)}/pay/${orderId}`
    return kind === 'QR_CODE' ? { type: 'QR_CODE', value: url, expiresAt } : { type: 'REDIRECT', url, expiresAt }
  }

  /** The same key gives the same order, whatever became of the first answer. */
  function buy(purse: Purse, request: AskedRequest, fulfil: (offer: Offer, amount: number) => void): Answer {
    // Without the header a random key is made, so each such request is a new order.
    const key = String(request.headers['idempotency-key'] ?? randomUUID())
    const before = purse.byKey.get(key)
    // Comes before the body is looked at: a repeated key gives the first order in its present
    // state, even if the new body asks for something else.
    if (before) return shown(before as Order)
    const { offerCode, amount: wanted, purchaseOptionId } = request.body
    const found = findOffer(offerCode)
    if (!found) return refuse(404, 'OFFER_NOT_FOUND')
    const { offer, product } = found
    const options = offer.purchaseOptions as readonly Record<string, unknown>[]
    const way = options.find(({ id }) => id === purchaseOptionId)
    // The price of the offer wins over the one asked for: `credit-10` costs "10.00" whatever the
    // body says, while `credit-any` takes the sum from the body.
    const amount = offer.amount ?? wanted
    // The sum has to be a string: "25.00" goes through, the number 25 is refused. The purchase
    // option must belong to this very offer.
    if (!way || typeof amount !== 'string') return refuse(400, 'INVALID_PURCHASE')
    const orderId = randomUUID()
    const order: Order = {
      ...{ orderId, productCode: String(product.code), offerCode: offer.code, amount, currency: offer.currency },
      ...{ status: 'PENDING', fulfillmentStatus: 'PENDING', createdAt: now(), updatedAt: now() },
      paymentAction: payAction(request, orderId, way.paymentAction),
      // Runs on payment, not now, so an unpaid order changes neither credit nor plan.
      fulfil: () => fulfil(offer, Number(amount)),
    }
    purse.orders.unshift(order)
    // The map and the list hold the same object, so a repeated key also sees a later payment or
    // cancellation.
    purse.byKey.set(key, order)
    return shown(order)
  }

  function pay(order: Order): void {
    // Visiting the page twice takes money once, and a cancelled order can't be paid before it is
    // retried.
    if (order.status !== 'PENDING') return
    billing.payments++
    Object.assign(order, { status: 'PAID', fulfillmentStatus: 'FULFILLED', paymentAction: null, updatedAt: now() })
    order.fulfil()
  }

  const changeOf = (change: Change) => {
    const { offerCode, ...said } = change
    const { offer, product } = findOffer(offerCode) ?? {}
    const { code, interval, amount, currency, creditAmount }: Partial<Offer> = offer ?? {}
    // The null comes before the spread, so a payment action that the change has replaces it.
    return {
      ...{ paymentAction: null, ...said, quotedCurrency: 'USD', quoteExpiresAt: null },
      targetPlan: {
        product: { code: product?.code, level: product?.level },
        offer: { code, interval },
        terms: { amount, currency, creditAmount },
      },
    }
  }

  // Looks up the current offer at each call. A change is reported as pending only when SCHEDULED
  // or PENDING_PAYMENT; one that is merely quoted, applied or cancelled gives null.
  const subscriptionOf = ({ plan: current, change }: Purse): Answer => {
    if (!current) return { body: { subscription: null } }
    const { offer, product } = findOffer(current.offerCode) ?? {}
    const { code, interval, amount, currency, creditAmount }: Partial<Offer> = offer ?? {}
    return {
      body: {
        subscription: {
          ...{ subscriptionId: current.subscriptionId, status: current.status, provider: 'STRIPE', hasPortal: true },
          currentPeriodEnd: current.end,
          effectivePlan: {
            version: 1,
            product: { code: product?.code, kind: 'SUBSCRIPTION', level: product?.level },
            offer: { code, interval },
            terms: { amount, currency, creditAmount, rolloverCap: '0' },
            capturedAt: now(),
          },
          pendingChange: change && /^(SCHEDULED|PENDING_PAYMENT)$/.test(change.status) ? changeOf(change) : null,
        },
      },
    }
  }
  // When `act` returns nothing, the answer is the subscription as `act` left it; what it does
  // return, such as a refusal, is sent instead.
  const withPlan = (act: (plan: NonNullable<Purse['plan']>, purse: Purse) => Answer | undefined) =>
    withPurse((purse, _, id) =>
      purse.plan?.subscriptionId === id
        ? (act(purse.plan, purse) ?? subscriptionOf(purse))
        : refuse(404, 'SUBSCRIPTION_NOT_FOUND'),
    )
  // Works like `withPlan`, but for the purse's latest change, and falls back to showing that
  // change.
  const withChange = (act: (change: Change, purse: Purse, request: AskedRequest) => Answer | undefined) =>
    withPurse((purse, request, id) => {
      const { change } = purse
      if (change?.planChangeId !== id) return refuse(404, 'PLAN_CHANGE_NOT_FOUND')
      return act(change, purse, request) ?? { body: changeOf(change) }
    })

  // Moves the plan to the new offer. The end of the period and the credits stay as they were.
  function upgrade(change: Change, purse: Purse): void {
    Object.assign(change, { status: 'APPLIED', paymentAction: null })
    billing.payments++
    if (purse.plan) purse.plan.offerCode = change.offerCode
  }

  return {
    'GET /api/billing/balance': withPurse(({ credits: { plan: ofPlan, purchased, promotional } }) => ({
      body: billing.balance ?? {
        planCredits: scale(ofPlan),
        purchasedCredits: scale(purchased),
        promotionalCredits: scale(promotional),
        available: scale(ofPlan + purchased + promotional),
        scale: 9,
        observedAt: now(),
      },
    })),
    'GET /api/billing/credit-usage': withPurse(({ credits }) => {
      // No spending is tracked, so `used` is zero and the total equals what remains.
      const pool = (remaining: number) => ({ remaining: scale(remaining), used: scale(0), total: scale(remaining) })
      const { plan: ofPlan, purchased, promotional } = credits
      return { body: { plan: pool(ofPlan), purchased: pool(purchased), promotional: pool(promotional), grants: [] } }
    }),
    'GET /api/billing/catalog': withPurse(() => ({ body: { products: billing.products } })),
    'GET /api/billing/orders': withPurse(({ orders }) => ({
      body: { orders: orders.map((order) => shown(order).body), nextCursor: null },
    })),
    'GET /api/billing/orders/:id': withOrder(() => {}),
    'POST /api/billing/topups': withPurse((purse, request) =>
      buy(purse, request, (_, amount) => {
        // The amount comes from the order: after `credit-10` is paid, 5 purchased credits become
        // 15.
        purse.credits.purchased += amount
      }),
    ),
    'POST /api/billing/topups/:id/cancel': withOrder((order) => {
      // An order that is paid or already cancelled stays as it is and is shown without an error.
      if (order.status === 'PENDING') Object.assign(order, { status: 'CANCELLED', paymentAction: null })
    }),
    'POST /api/billing/topups/:id/retry': withOrder((order, request) => {
      if (order.status === 'PAID') return
      // Gives a new expiry, and a redirect even if the order was first to be paid by QR code.
      Object.assign(order, { status: 'PENDING', paymentAction: payAction(request, order.orderId, 'REDIRECT') })
    }),
    'GET /api/billing/subscription': withPurse(subscriptionOf),
    'POST /api/billing/subscription': withPurse((purse, request) =>
      buy(purse, request, (offer) => {
        // Adds to the plan credits that are left rather than replacing them.
        purse.credits.plan += Number(offer.creditAmount)
        const end = new Date(state.now() + MONTH_MS).toISOString()
        purse.plan = { subscriptionId: randomUUID(), offerCode: offer.code, status: 'ACTIVE', end }
      }),
    ),
    'POST /api/billing/subscription/:id/cancel': withPlan((current) => {
      current.status = 'CANCELLED'
      return undefined
    }),
    'POST /api/billing/subscription/:id/resume': withPlan((current) => {
      if (current.status !== 'CANCELLED') return refuse(409, 'RESUME_NOT_AVAILABLE')
      current.status = 'ACTIVE'
      return undefined
    }),
    'POST /api/billing/subscription/:id/portal': (request) => ({ body: { url: `${baseUrlOf(request)}/portal` } }),
    'POST /api/billing/plan-changes': withPurse((purse, { body, headers }) => {
      const before = purse.byKey.get(String(headers['idempotency-key']))
      if (before) return { body: changeOf(before as Change) }
      const offerCode = String(body.offerCode)
      if (!purse.plan || !findOffer(offerCode)) return refuse(409, 'PLAN_CHANGE_NOT_AVAILABLE')
      // Only a strictly higher level is an upgrade: from Plus (1) to Pro (2) is one, Pro to Plus
      // is not. An upgrade takes effect now, anything else at the end of the period with a quote
      // of 0.
      const isUpgrade = levelOf(offerCode) > levelOf(purse.plan.offerCode)
      const change: Change = {
        ...{ planChangeId: randomUUID(), changeType: isUpgrade ? 'UPGRADE' : 'DOWNGRADE', status: 'QUOTED', offerCode },
        effectiveAt: isUpgrade ? now() : purse.plan.end,
        quotedAmountMinor: isUpgrade ? 8000 : 0,
      }
      purse.byKey.set(String(headers['idempotency-key']), change)
      purse.change = change
      return { body: changeOf(change) }
    }),
    'GET /api/billing/plan-changes/:id': withChange(() => undefined),
    'POST /api/billing/plan-changes/:id/confirm': withChange((change, purse, request) => {
      const { upgradesBy } = billing
      // Confirming again changes nothing and shows the present state, so a repeated request takes
      // no second payment.
      if (change.status !== 'QUOTED') return undefined
      if (change.changeType === 'DOWNGRADE') change.status = 'SCHEDULED'
      else if (!upgradesBy) upgrade(change, purse)
      else {
        // The id of the change stands where an order's would, and `/pay/:id/done` looks for both.
        const paymentAction = payAction(request, change.planChangeId, upgradesBy)
        Object.assign(change, { status: 'PENDING_PAYMENT', paymentAction })
      }
      return undefined
    }),
    'POST /api/billing/plan-changes/:id/cancel': withChange((change) => {
      if (change.status === 'APPLIED') return refuse(409, 'PLAN_CHANGE_NOT_AVAILABLE')
      // A later visit to the pay page then does nothing, since it upgrades only from
      // PENDING_PAYMENT.
      change.status = 'CANCELLED'
      return undefined
    }),
    'GET /pay/:id': (_, id) => ({
      html: `<!doctype html><title>Pay</title><a id="allow" href="/pay/${id}/done">Pay</a>`,
    }),
    'GET /pay/:id/done': (_, id) => {
      // The page is opened without finding out who asks, so all purses are searched for the id.
      for (const purse of billing.purses.values()) {
        const { orders, change } = purse
        const order = orders.find(({ orderId }) => orderId === id)
        if (order) pay(order)
        if (change?.planChangeId === id && change.status === 'PENDING_PAYMENT') upgrade(change, purse)
      }
      return { html: '<!doctype html><title>Paid</title>Go back to the app.' }
    },
    'GET /portal': () => ({ html: '<!doctype html><title>Portal</title>' }),
  }
}
