import type {
  BillingCatalog,
  BillingOffer,
  BillingProduct,
  CreditUsage,
  CurrentSubscription,
  KeyQuota,
  ModelAccessStatus,
} from '@marnu/maker-shared/channels'

// What follows from a plan, from what is for sale and from what is left.

/** Who has a plan that still runs can't buy another one, only change it. */
export const blocksPurchase = (subscription: CurrentSubscription | null): subscription is CurrentSubscription =>
  subscription !== null && subscription.status !== 'EXPIRED'

/** A change that is on its way already, or an end, has to be taken back first. */
const isUpgradable = ({ status, pendingChange }: CurrentSubscription) => status === 'ACTIVE' && !pendingChange

/** Undefined as long as nobody knows what is for sale. */
export function canUpgradeSubscription(
  subscription: CurrentSubscription | null,
  catalog: BillingCatalog | null,
): boolean | undefined {
  if (!blocksPurchase(subscription) || !subscription.effectivePlan || !isUpgradable(subscription)) return false
  if (!catalog) return undefined
  const { provider, effectivePlan } = subscription
  if (!provider) return false
  const { product, offer: current } = effectivePlan
  const fits = ({ code, interval, purchasable, purchaseOptions }: BillingOffer) =>
    purchasable &&
    interval === current.interval &&
    code !== current.code &&
    purchaseOptions.some((option) => option.provider === provider && option.capability === 'SUBSCRIPTION')
  return catalog.products.some(
    ({ kind, level, offers }) =>
      kind === 'SUBSCRIPTION' && level !== null && level > product.level && offers.some(fits),
  )
}

export type PrimaryAction = 'subscribe' | 'upgrade' | 'add-credit'

export function primaryBillingActionOf(
  subscription: CurrentSubscription | null,
  catalog: BillingCatalog | null,
): PrimaryAction {
  if (!blocksPurchase(subscription)) return 'subscribe'
  // Who doesn't know what is for sale finds out by looking.
  const canUpgrade = canUpgradeSubscription(subscription, catalog) ?? true
  return canUpgrade ? 'upgrade' : 'add-credit'
}

export type BalanceBadgeState =
  | { readonly kind: 'fault' | 'hidden' }
  | { readonly kind: 'quota'; readonly quota: KeyQuota }
  | { readonly kind: 'loading' | 'unavailable'; readonly scope: 'quota' | 'balance' }
  | { readonly kind: 'balance'; readonly available: string }

interface BadgeFacts {
  /** The account has credit of its own. */
  readonly billingAccessible: boolean
  /** Somebody else pays, up to a limit. */
  readonly quotaAccessible: boolean
  readonly syncState: ModelAccessStatus['state']
  readonly available: string | null
  readonly quota: KeyQuota | null
  readonly loading: boolean
}

export function balanceBadgeState(facts: BadgeFacts): BalanceBadgeState {
  const { billingAccessible, quotaAccessible, syncState, available, quota, loading } = facts
  const kind = loading ? 'loading' : 'unavailable'
  if (quotaAccessible) {
    if (syncState === 'failed') return { kind: 'fault' }
    return quota ? { kind: 'quota', quota } : { kind, scope: 'quota' }
  }
  if (!billingAccessible || syncState === 'unsupported' || syncState === 'disabled') return { kind: 'hidden' }
  if (syncState === 'failed') return { kind: 'fault' }
  return available === null ? { kind, scope: 'balance' } : { kind: 'balance', available }
}

/** How much of the credit is used; undefined where the service doesn't say. What has no total counts by what is left. */
export function creditTotals({ plan, purchased, promotional }: CreditUsage) {
  const pools = [plan, purchased, promotional]
  const isOverdrawn = pools.some(({ total, remaining }) => total === null && remaining.startsWith('-'))
  const total = sumOf(pools.map((pool) => pool.total ?? pool.remaining))
  if (isOverdrawn || pools.every(({ used }) => used === null) || !/[1-9]/.test(total)) return undefined
  return { used: sumOf(pools.map(({ used }) => used ?? NONE)), total }
}

const NONE = '0.000000000'

/** Of amounts with nine decimal places, to the last digit. */
function sumOf(amounts: readonly string[]): string {
  const sum = amounts.reduce((all, amount) => all + BigInt(amount.replace('.', '')), 0n)
  return String(sum)
    .padStart(NONE.length - 1, '0')
    .replace(/\d{9}$/, '.$&')
}

export interface OfferRow {
  readonly product: BillingProduct
  readonly offer: BillingOffer
}

export interface ProductWithOffers {
  readonly product: BillingProduct
  readonly offers: readonly OfferRow[]
  readonly defaultOffer: OfferRow
}

/** Each product with the cheapest offer of the kind that it names first. */
export function offersByProduct(
  rows: readonly OfferRow[],
  isEligible: (row: OfferRow) => boolean,
): readonly ProductWithOffers[] {
  const byCode = new Map<string, [OfferRow, ...OfferRow[]]>()
  for (const row of rows) {
    const group = byCode.get(row.product.code)
    if (group) group.push(row)
    else byCode.set(row.product.code, [row])
  }
  return [...byCode.values()].map((offers) => {
    const [first, ...others] = offers.filter(isEligible)
    return {
      product: offers[0].product,
      offers,
      defaultOffer: first ? others.reduce(cheaperOf, first) : offers[0],
    }
  })
}

function cheaperOf(held: OfferRow, next: OfferRow): OfferRow {
  const [a, b] = [held.offer, next.offer]
  if (a.currency !== b.currency || a.interval !== b.interval || b.amount === null) return held
  return a.amount === null || Number(b.amount) < Number(a.amount) ? next : held
}
