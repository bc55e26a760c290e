/*
 * Serves the billing channels to pages. A payload is parsed first, then sent through ask, the one
 * way to the service here, and the answer is projected before a page sees it. Purchases take a
 * longer path: buy stores a key for the wish before sending, and the stored entry goes once an
 * order is seen that is no longer pending. Addresses to be opened all pass through open, which
 * checks them against the allowed places.
 */
import { billingChannels, type CreateTopup, type PaymentOrder, type PlanChange } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { recordOf } from '@marnu/maker-shared/records'
import type { Shell } from '../../shell/types'
import type { Accounts } from '../accounts/types'
import type { Cloud, ServerApiOptions } from '../cloud'
import { errorCode } from '../foundation/errorCode'
import type { Network } from '../foundation/network'
import type { Router } from '../foundation/router'
import { projectBillingCatalog } from './catalog'
import { projectCreditUsage, projectModelAccessBalance } from './credits'
import { BILLING_ERROR_CODES, throwBalanceFetchError, throwBillingFetchError } from './failures'
import { projectBillingOrderList, projectPaymentOrder } from './orders'
import { projectPlanChange, projectSubscription } from './plans'
import { createPurchases } from './purchases'
import { isAllowedBillingRedirectUrl } from './redirects'
import {
  parseCreateSubscription,
  parseCreateTopup,
  parseCursor,
  parseId,
  parseQuotePlanChange,
  parseRedirect,
} from './requests'
import { required } from './values'

export interface BillingOptions {
  readonly router: Pick<Router, 'serve'>
  readonly accounts: Pick<
    Accounts,
    | 'requireAppCapability'
    | 'captureDataOwnerBroadcastScope'
    | 'isDataOwnerBroadcastScopeCurrent'
    | 'ownerScopedUserDataPath'
  >
  readonly cloud: Pick<Cloud, 'serverApiFetch'>
  readonly network: Pick<Network, 'getClientEndpoint'>
  readonly opener: Pick<Shell['opener'], 'openExternal'>
}

/** What pages ask about credit and plans. Only checked requests leave, and only checked answers arrive. */
export function createBilling({ router, accounts, cloud, network, opener }: BillingOptions) {
  // A function, so the endpoint is asked for anew at each use and not fixed when billing is
  // created.
  const baseUrl = () => network.getClientEndpoint('modelAccessApiBaseUrl')
  const isAllowed = (address: string) => isAllowedBillingRedirectUrl(address, baseUrl())
  const purchases = createPurchases(() => accounts.ownerScopedUserDataPath('purchases.json'))

  async function ask(
    path: string,
    options: Partial<ServerApiOptions> = {},
    fail: (error: unknown) => never = throwBillingFetchError,
  ): Promise<unknown> {
    // The order matters: the scope has to be captured before the await, or there would be nothing
    // to compare with when the answer arrives.
    accounts.requireAppCapability('canUseMarnuAccountServices')
    const scope = accounts.captureDataOwnerBroadcastScope()
    // The caller's options are spread last and so can replace the defaults. A failure goes to
    // fail, which always throws, so only an answer gets past this statement.
    const answer = await cloud
      .serverApiFetch(`/api/billing/${path}`, {
        ...{ baseUrl, cache: 'no-store', redactErrorDetails: true, allowedRedactedErrorCodes: BILLING_ERROR_CODES },
        ...options,
      })
      .catch(fail)
    // It would show one account the money of another.
    if (!accounts.isDataOwnerBroadcastScopeCurrent(scope)) {
      // Only the answer is withheld. A POST may already have taken effect at the service.
      throwIpcError('PRECONDITION_FAILED', 'the data owner changed')
    }
    return answer
  }

  // Without a key no Idempotency-Key header is sent, as for the cancel, retry, resume and confirm
  // steps.
  const change = (path: string, body: object = {}, key?: string) =>
    ask(path, { method: 'POST', body, ...(key && { headers: { 'Idempotency-Key': key } }) })

  async function asOrder(answer: Promise<unknown>): Promise<PaymentOrder> {
    const order = projectPaymentOrder(await answer, isAllowed)
    // An order that is no longer pending frees its wish here, so the next equal purchase gets a
    // new key.
    purchases.settle(order)
    return order
  }

  async function buy(path: 'topups' | 'subscription', { request, idempotencyKey }: CreateTopup): Promise<PaymentOrder> {
    // ask checks this too, but only after keyOf has written to the file. Checking here keeps a
    // refused account from leaving a stored purchase behind.
    accounts.requireAppCapability('canUseMarnuAccountServices')
    // Equal requests have to give equal text. They do because the parsers rebuild the request with
    // its fields in a fixed order. The path keeps a top-up and a subscription for the same offer
    // apart.
    const wish = JSON.stringify([path, request])
    // The proposed key counts only for a new wish. If the first press sent K1 and got no answer, a
    // second press proposing K2 is still sent with K1.
    const key = purchases.keyOf(wish, idempotencyKey)
    try {
      const order = projectPaymentOrder(await change(path, request, key), isAllowed)
      purchases.noteOrder(wish, order)
      return order
    } catch (error) {
      // Some services repeat a refusal for the same key. Every other failure may hide an order.
      if (errorCode(error) === 'INVALID_PARAMS') purchases.forget(wish)
      // After a status 500, say, the wish is still stored, so pressing again repeats the same key.
      throw error
    }
  }

  // A change that can't be read is an error here, whereas within a subscription it only leaves
  // pendingChange null.
  const asPlanChange = async (answer: Promise<unknown>): Promise<PlanChange> =>
    required(projectPlanChange(await answer, isAllowed))
  const asSubscription = async (answer: Promise<unknown>) => projectSubscription(await answer, isAllowed)

  const readOrder = (_: unknown, order: unknown) => asOrder(ask(`orders/${parseId(order, 'orderId')}`))
  const topupStep = (step: string) => (_: unknown, order: unknown) =>
    asOrder(change(`topups/${parseId(order, 'orderId')}/${step}`))
  const subscriptionStep = (step: string) => (_: unknown, of: unknown) =>
    asSubscription(change(`subscription/${parseId(of, 'subscriptionId')}/${step}`))
  const planStep = (step: string) => (_: unknown, of: unknown) =>
    asPlanChange(change(`plan-changes/${parseId(of, 'planChangeId')}/${step}`))

  async function open(address: string): Promise<void> {
    // Checked right before the browser opens, whether the address came from a page or from the
    // service.
    if (!isAllowed(address)) throwIpcError('INVALID_PARAMS', 'this address is none to pay at')
    await opener.openExternal(address)
  }

  const stop = router.serve(billingChannels, {
    billing: {
      // Balance has its own table of failures, hence the third argument; the empty options keep
      // the defaults.
      getBalance: async () => projectModelAccessBalance(await ask('balance', {}, throwBalanceFetchError)),
      getCreditUsage: async () => projectCreditUsage(await ask('credit-usage')),
      getCatalog: async () => projectBillingCatalog(await ask('catalog')),
      async listOrders(_, page) {
        const cursor = parseCursor(page)
        const query = cursor === undefined ? '' : `?cursor=${encodeURIComponent(cursor)}`
        const list = projectBillingOrderList(await ask(`orders${query}`), isAllowed)
        // The list also frees wishes whose orders ended without the page having asked for them one
        // by one.
        purchases.settle(...list.orders)
        return list
      },
      getOrder: readOrder,
      createTopup: async (_, payload) => buy('topups', parseCreateTopup(payload)),
      refreshTopup: readOrder,
      cancelTopup: topupStep('cancel'),
      retryTopup: topupStep('retry'),
      createSubscription: async (_, payload) => buy('subscription', parseCreateSubscription(payload)),
      getCurrentSubscription: () => asSubscription(ask('subscription')),
      cancelCurrentSubscription: subscriptionStep('cancel'),
      resumeCurrentSubscription: subscriptionStep('resume'),
      refreshSubscriptionPurchase: readOrder,
      // The page's key is sent as it is. Nothing is stored, so a repeat finds the same quote only
      // if the page repeats the key.
      async quotePlanChange(_, payload) {
        const { request, idempotencyKey } = parseQuotePlanChange(payload)
        return asPlanChange(change('plan-changes', request, idempotencyKey))
      },
      confirmPlanChange: planStep('confirm'),
      refreshPlanChange: (_, of) => asPlanChange(ask(`plan-changes/${parseId(of, 'planChangeId')}`)),
      cancelPlanChange: planStep('cancel'),
      // The portal's address goes straight to the browser and isn't returned to the page.
      async openSubscriptionPortal(_, of) {
        const { url } = recordOf(await change(`subscription/${parseId(of, 'subscriptionId')}/portal`))
        await open(typeof url === 'string' ? url : '')
      },
      openPaymentRedirect: (_, payment) => open(parseRedirect(payment)),
    },
  })
  return { dispose: stop }
}
