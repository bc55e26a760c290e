import { request } from './define'

// Amounts are decimal texts from end to end: a binary fraction would change what somebody has or owes.

/** What an account can spend, each with nine decimal places. What was bought can be below zero. */
export interface ModelAccessBalance {
  readonly planCredits: string
  readonly purchasedCredits: string
  readonly promotionalCredits: string
  /** The sum of the three. */
  readonly available: string
  readonly scale: 9
  readonly observedAt: string
}

/** One kind of credit. Without a total nobody says how much there was. */
export interface CreditPool {
  readonly remaining: string
  readonly used: string | null
  readonly total: string | null
}

export const PROMOTIONAL_GRANT_STATES = ['active', 'depleted', 'expired', 'voided'] as const

export interface PromotionalGrant {
  readonly grantId: string
  readonly displayName: string | null
  readonly originalAmount: string
  readonly usedAmount: string
  readonly remainingAmount: string
  readonly expiresAt: string
  readonly state: (typeof PROMOTIONAL_GRANT_STATES)[number]
}

export interface CreditUsage {
  readonly plan: CreditPool
  readonly purchased: CreditPool
  readonly promotional: CreditPool & { readonly grants: readonly PromotionalGrant[] }
}

export const PAYMENT_PROVIDERS = ['STRIPE', 'ALIPAY', 'WECHAT_PAY'] as const
export type PaymentProvider = (typeof PAYMENT_PROVIDERS)[number]
/** "SUBSCRIPTION" is paid again by itself, "ONE_TIME_PERIOD" is one month or year. */
export const SUBSCRIPTION_CAPABILITIES = ['SUBSCRIPTION', 'ONE_TIME_PERIOD'] as const
export type PurchaseCapability = 'ONE_TIME_PAYMENT' | (typeof SUBSCRIPTION_CAPABILITIES)[number]

export interface PurchaseOption {
  readonly id: string
  readonly provider: PaymentProvider
  readonly capability: PurchaseCapability
  readonly paymentAction: 'QR_CODE' | 'REDIRECT'
}

export type PlanInterval = 'MONTH' | 'YEAR'

export interface BillingOffer {
  readonly code: string
  /** Null for credit, which is paid once. */
  readonly interval: PlanInterval | null
  readonly currency: string
  /** Null where the buyer says how much. */
  readonly amount: string | null
  /** What the account gets for it, each month of a plan. */
  readonly creditAmount: string | null
  /** The account can buy it now. */
  readonly purchasable: boolean
  readonly purchaseOptions: readonly PurchaseOption[]
}

export interface BillingProduct {
  readonly code: string
  readonly name: string
  readonly kind: 'CREDIT_TOPUP' | 'SUBSCRIPTION'
  /** Orders the plans; null for credit. */
  readonly level: number | null
  readonly sortOrder: number
  readonly offers: readonly BillingOffer[]
}

export interface BillingCatalog {
  readonly products: readonly BillingProduct[]
}

export type PaymentAction =
  | { readonly type: 'QR_CODE'; readonly value: string; readonly expiresAt: string }
  | { readonly type: 'REDIRECT'; readonly url: string; readonly expiresAt: string }

export const PAYMENT_ORDER_STATUSES = ['PENDING', 'PAID', 'FAILED', 'CANCELLED', 'EXPIRED', 'REFUNDED'] as const
/** Whether what was paid for has arrived. */
export const FULFILLMENT_STATUSES = ['PENDING', 'FULFILLED', 'FAILED'] as const

export interface PaymentOrder {
  readonly orderId: string
  readonly productCode: string
  readonly offerCode: string
  readonly amount: string
  readonly currency: string
  readonly status: (typeof PAYMENT_ORDER_STATUSES)[number]
  readonly paymentAction: PaymentAction | null
  readonly fulfillmentStatus?: (typeof FULFILLMENT_STATUSES)[number]
  readonly createdAt: string
  readonly updatedAt: string
}

export interface BillingOrderList {
  readonly orders: readonly PaymentOrder[]
  readonly nextCursor: string | null
}

/** The plan as it was bought. */
export interface EffectivePlan {
  readonly version: 1
  readonly product: { readonly code: string; readonly kind: 'SUBSCRIPTION'; readonly level: number }
  readonly offer: { readonly code: string; readonly interval: PlanInterval }
  readonly terms: {
    readonly amount: string
    readonly currency: string
    readonly creditAmount: string
    readonly rolloverCap: string
  }
  readonly capturedAt: string
}

export const PLAN_CHANGE_STATUSES = [
  'QUOTED',
  'PENDING_PAYMENT',
  'SCHEDULED',
  'APPLIED',
  'CANCELLED',
  'FAILED',
] as const

export interface PlanChange {
  readonly planChangeId: string
  readonly changeType: 'UPGRADE' | 'DOWNGRADE'
  readonly status: (typeof PLAN_CHANGE_STATUSES)[number]
  /** What it costs now, in the smallest unit of the money. */
  readonly quotedAmountMinor: number | null
  readonly quotedCurrency: string | null
  readonly quoteExpiresAt: string | null
  readonly effectiveAt: string
  readonly paymentAction: PaymentAction | null
  readonly targetPlan: {
    readonly product: { readonly code: string; readonly level: number }
    readonly offer: { readonly code: string; readonly interval: PlanInterval }
    readonly terms: { readonly amount: string; readonly currency: string; readonly creditAmount: string }
  } | null
}

/** "CANCELLED" still runs until its period ends, "EXPIRED" doesn't. */
export const SUBSCRIPTION_STATUSES = ['ACTIVE', 'PAST_DUE', 'CANCELLED', 'EXPIRED'] as const

export interface CurrentSubscription {
  readonly subscriptionId: string
  readonly status: (typeof SUBSCRIPTION_STATUSES)[number]
  readonly provider: PaymentProvider | null
  readonly effectivePlan: EffectivePlan | null
  readonly currentPeriodEnd: string | null
  /** The service has a page on which the way of paying can be changed. */
  readonly hasPortal: boolean
  readonly pendingChange: PlanChange | null
}

/** `idempotencyKey`: the same purchase sent again has the same one, and is made once. */
export interface CreateTopup {
  readonly request: { readonly offerCode: string; readonly amount?: string; readonly purchaseOptionId: string }
  readonly idempotencyKey: string
}

export interface CreateSubscription {
  readonly request: { readonly offerCode: string; readonly purchaseOptionId: string }
  readonly idempotencyKey: string
}

export interface QuotePlanChange {
  readonly request: { readonly offerCode: string }
  readonly idempotencyKey: string
}

interface OrderCall {
  readonly orderId: string
}
interface SubscriptionCall {
  readonly subscriptionId: string
}
interface PlanChangeCall {
  readonly planChangeId: string
}
interface SubscriptionAnswer {
  readonly subscription: CurrentSubscription | null
}

/** Credit and plans of an account with the company's cloud. */
export const billingChannels = {
  billing: {
    getBalance: request<() => ModelAccessBalance>('billing:get-balance'),
    getCreditUsage: request<() => CreditUsage>('billing:get-credit-usage'),
    getCatalog: request<() => BillingCatalog>('billing:get-catalog'),
    listOrders: request<(page?: { readonly cursor?: string }) => BillingOrderList>('billing:list-orders'),
    getOrder: request<(order: OrderCall) => PaymentOrder>('billing:get-order'),
    createTopup: request<(topup: CreateTopup) => PaymentOrder>('billing:create-topup'),
    refreshTopup: request<(order: OrderCall) => PaymentOrder>('billing:refresh-topup'),
    cancelTopup: request<(order: OrderCall) => PaymentOrder>('billing:cancel-topup'),
    retryTopup: request<(order: OrderCall) => PaymentOrder>('billing:retry-topup'),
    createSubscription: request<(purchase: CreateSubscription) => PaymentOrder>('billing:create-subscription'),
    getCurrentSubscription: request<() => SubscriptionAnswer>('billing:get-current-subscription'),
    cancelCurrentSubscription: request<(of: SubscriptionCall) => SubscriptionAnswer>(
      'billing:cancel-current-subscription',
    ),
    resumeCurrentSubscription: request<(of: SubscriptionCall) => SubscriptionAnswer>(
      'billing:resume-current-subscription',
    ),
    refreshSubscriptionPurchase: request<(order: OrderCall) => PaymentOrder>('billing:refresh-subscription-purchase'),
    quotePlanChange: request<(change: QuotePlanChange) => PlanChange>('billing:quote-plan-change'),
    confirmPlanChange: request<(change: PlanChangeCall) => PlanChange>('billing:confirm-plan-change'),
    refreshPlanChange: request<(change: PlanChangeCall) => PlanChange>('billing:refresh-plan-change'),
    cancelPlanChange: request<(change: PlanChangeCall) => PlanChange>('billing:cancel-plan-change'),
    /** Both open a page of the service, or of whom it lets pay, in the user's browser. */
    openSubscriptionPortal: request<(of: SubscriptionCall) => void>('billing:open-subscription-portal'),
    openPaymentRedirect: request<(payment: { readonly url: string }) => void>('billing:open-payment-redirect'),
  },
}
