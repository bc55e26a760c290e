/*
 * Picks the price that holds for a request and turns it into the cost shape of the catalog.
 * Variant, date and size must all fit, and an ambiguous result counts as none, so a caller doesn't
 * get an arbitrary one of several prices.
 */
import type { ModelCost } from '@marnu/maker-shared/modelCatalog'
import type { ReferencePrice } from './registry'

export interface PriceQuery {
  /** A calendar date. */
  readonly date: string
  readonly inputTokens?: number
  readonly variant?: string
  /**
   * When it is absent, currencies aren't compared, and the same price listed in two currencies
   * gives no result.
   */
  readonly currency?: string
}

/** The one price that applies to a request; nothing when there is none or when several do. */
export function selectReferencePrice(
  prices: readonly ReferencePrice[],
  { date, inputTokens, variant = 'standard', currency }: PriceQuery,
): ReferencePrice | undefined {
  const matches = prices.filter((price) => {
    // The lower bound is inclusive and the upper one exclusive: where two bands meet at 200,000, a
    // request of exactly 200,000 belongs to the upper band.
    const from = price.minInputTokens ?? 0
    const inBand =
      inputTokens === undefined
        ? from === 0
        : from <= inputTokens && inputTokens < (price.maxInputTokens ?? Number.POSITIVE_INFINITY)
    // Dates are compared as text, which works because year, month and day stand in that order with
    // fixed widths.
    return (
      inBand &&
      (price.variant ?? 'standard') === variant &&
      (currency === undefined || price.currency === currency) &&
      price.effectiveFrom <= date &&
      (price.effectiveUntil === undefined || date < price.effectiveUntil)
    )
  })
  return matches.length === 1 ? matches[0] : undefined
}

export function costOfReferencePrice(price: ReferencePrice): ModelCost {
  return {
    input: price.inputPerMtok,
    output: price.outputPerMtok,
    ...(price.cacheReadPerMtok === undefined ? {} : { cacheRead: price.cacheReadPerMtok }),
    ...(price.cacheCreatePerMtok === undefined ? {} : { cacheWrite: price.cacheCreatePerMtok }),
  }
}
