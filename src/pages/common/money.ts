import type { SpendingSum, TokenCounts } from '@marnu/maker-shared/channels'
import type { RegionalMoney } from '@marnu/maker-shared/turnUsage'
import { currentLocale } from '../texts'

type Amount = Pick<RegionalMoney, 'amount' | 'currency'>

/** Nothing that costs something is shown as free. */
const SMALLEST = 0.0001

/** Everything that is reckoned here is near the provider's bill at best, and says so. */
export function formatEstimates(amounts: readonly Amount[]): string {
  return amounts.length ? `≈ ${amounts.map(formatAmount).join(' + ')}` : ''
}

export function formatAmount({ amount, currency }: Amount): string {
  const isTiny = amount > 0 && amount < SMALLEST
  const digits = amount > 0 && amount < 0.01 ? 4 : 2
  const style = { style: 'currency', currency, minimumFractionDigits: 2, maximumFractionDigits: digits } as const
  const text = new Intl.NumberFormat(currentLocale(), style).format(isTiny ? SMALLEST : amount)
  return isTiny ? `< ${text}` : text
}

/** "1.2M", "850K", or whatever the user's language says. */
export const formatTokens = (tokens: number): string =>
  new Intl.NumberFormat(currentLocale(), { notation: 'compact', maximumFractionDigits: 1 }).format(tokens)

export const tokensOf = (counts: TokenCounts): number =>
  counts.inputTokens + counts.outputTokens + counts.cacheReadTokens + counts.cacheCreateTokens

export interface SpendingTotal {
  readonly tokens: number
  /** By currency. */
  readonly charged: readonly Amount[]
  /** What subscriptions have covered. */
  readonly covered: readonly Amount[]
  /** Of models without a price. */
  readonly unpricedTokens: number
}

/** In few letters: what a subscription has covered was not charged, and stands in brackets. */
export function formatCost({ charged, covered }: Pick<SpendingTotal, 'charged' | 'covered'>): string {
  const value = formatEstimates(covered)
  return formatEstimates(charged) || (value && `(${value})`)
}

export function totalOf(sums: readonly SpendingSum[]): SpendingTotal {
  const add = (entries: readonly SpendingSum[]) => {
    const amounts = new Map<Amount['currency'], number>()
    for (const { currency, amount } of entries) {
      if (currency) amounts.set(currency, (amounts.get(currency) ?? 0) + amount)
    }
    // Dollars first, everywhere.
    return [...amounts]
      .map(([currency, amount]) => ({ currency, amount }))
      .sort((a, b) => (a.currency < b.currency ? 1 : -1))
  }
  return {
    tokens: sums.reduce((sum, entry) => sum + tokensOf(entry), 0),
    charged: add(sums.filter(({ basis }) => basis !== 'subscription')),
    covered: add(sums.filter(({ basis }) => basis === 'subscription')),
    unpricedTokens: sums.reduce((sum, entry) => sum + (entry.basis ? 0 : tokensOf(entry)), 0),
  }
}
