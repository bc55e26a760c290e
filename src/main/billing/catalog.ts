/*
 * Turns the service's answer into a catalog whose fields have been checked, working inwards from
 * products over offers to purchase options. What can't be read at an inner level comes back as
 * null and is left out by the level above, while a wrong outer shape or too many products make the
 * whole answer invalid. Product codes and offer codes are unique across the result, and the first
 * to use a code keeps it.
 */
import {
  type BillingCatalog,
  type BillingOffer,
  type BillingProduct,
  PAYMENT_PROVIDERS,
  type PurchaseOption,
  SUBSCRIPTION_CAPABILITIES,
} from '@marnu/maker-shared/channels/billing'
import { isRecord } from '@marnu/maker-shared/records'
import {
  boundedString,
  code,
  currency,
  decimal,
  invalidResponse,
  MAX_NAME_LENGTH,
  oneOf,
  requireRecord,
  wholeNumber,
} from './values'

const MAX_PRODUCTS = 200
const MAX_OFFERS = 50

type Kind = BillingProduct['kind']

/** What can be bought. A product that can't be understood is left out, and so is one without an offer. */
export function projectBillingCatalog(body: unknown): BillingCatalog {
  const { products } = requireRecord(body)
  if (!Array.isArray(products) || products.length > MAX_PRODUCTS) throw invalidResponse()
  const taken = new Set<string>()
  const takenOffers = new Set<string>()
  return {
    products: products.flatMap((value): BillingProduct[] => {
      const product = projectProduct(value)
      if (!product || taken.has(product.code)) return []
      // An offer belongs to the first product that lists it. If `a` has `x` and `b` has `x` and
      // `z`, then `b` keeps only `z`.
      const offers = product.offers.filter((offer) => !takenOffers.has(offer.code))
      if (!offers.length) return []
      // Marked only when the product is sure to stay, so one that is dropped leaves its code and
      // offers to a later one.
      taken.add(product.code)
      for (const offer of offers) takenOffers.add(offer.code)
      return [{ ...product, offers }]
    }),
  }
}

export function projectProduct(value: unknown): BillingProduct | null {
  if (!isRecord(value) || !Array.isArray(value.offers)) return null
  const kind = oneOf(['CREDIT_TOPUP', 'SUBSCRIPTION'])(value.kind)
  const productCode = code(value.code)
  const name = boundedString(value.name, MAX_NAME_LENGTH)
  const sortOrder = wholeNumber(value.sortOrder)
  const level = wholeNumber(value.level, { min: 0 })
  // A subscription needs a level, and a top-up must have none, be it null or missing. The raw
  // value is asked here because an unreadable level has also become null and would otherwise pass.
  const fitsKind = kind === 'SUBSCRIPTION' ? level !== null : (value.level ?? null) === null
  // Compared with null because zero counts as a value here.
  if (!kind || !productCode || !name || sortOrder === null || !fitsKind) return null
  const byCode = new Map<string, BillingOffer>()
  // Cut before the offers are read, so unreadable ones count towards the limit too. Unlike too
  // many products, too many offers are no error.
  for (const one of value.offers.slice(0, MAX_OFFERS)) {
    const offer = projectOffer(one, kind)
    if (offer && !byCode.has(offer.code)) byCode.set(offer.code, offer)
  }
  return byCode.size ? { code: productCode, name, kind, level, sortOrder, offers: [...byCode.values()] } : null
}

function projectOffer(value: unknown, kind: Kind): BillingOffer | null {
  if (!isRecord(value)) return null
  const offerCode = code(value.code)
  const money = currency(value.currency)
  const interval = oneOf(['MONTH', 'YEAR'])(value.interval)
  const amount = decimal(value.amount)
  const creditAmount = decimal(value.creditAmount)
  // A missing amount is allowed and stays null, but one that is there and can't be read rejects
  // the offer. An unreadable `creditAmount` just becomes null.
  const isAmountSound = amount !== null || (value.amount ?? null) === null
  const fitsKind = kind === 'SUBSCRIPTION' ? interval !== null : (value.interval ?? null) === null
  if (!offerCode || !money || !isAmountSound || !fitsKind) return null
  const options = Array.isArray(value.purchaseOptions) ? value.purchaseOptions.slice(0, MAX_OFFERS) : []
  const purchaseOptions = options.flatMap((option) => projectPurchaseOption(option, kind) ?? [])
  // Only an explicit false closes an offer; a missing field leaves it open. Without a readable
  // option the offer stays in the catalog but can't be bought.
  const purchasable = value.purchasable !== false && purchaseOptions.length > 0
  return { code: offerCode, interval, currency: money, amount, creditAmount, purchasable, purchaseOptions }
}

export function projectPurchaseOption(value: unknown, productKind: Kind): PurchaseOption | null {
  if (!isRecord(value)) return null
  const id = boundedString(value.id)
  const provider = oneOf(PAYMENT_PROVIDERS)(value.provider)
  // The kind of the product decides which capabilities count, and for a top-up that is the
  // one-time payment alone. An option that doesn't fit is left out, and its offer remains.
  const capabilities = productKind === 'SUBSCRIPTION' ? SUBSCRIPTION_CAPABILITIES : (['ONE_TIME_PAYMENT'] as const)
  const capability = oneOf<PurchaseOption['capability']>(capabilities)(value.capability)
  const paymentAction = oneOf(['QR_CODE', 'REDIRECT'])(value.paymentAction)
  return id && provider && capability && paymentAction ? { id, provider, capability, paymentAction } : null
}
