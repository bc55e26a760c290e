import type { DailySpending, SpendingSum } from '@marnu/maker-shared/channels'
import { groupBy } from '@marnu/maker-shared/groupBy'
import { type SpendingTotal, tokensOf, totalOf } from '../../common/money'

export interface UsageRow extends SpendingTotal {
  readonly key: string
  /** Of all tokens. */
  readonly share: number
  readonly first: DailySpending
}

/** What belongs together as one row each, the most used first. */
export function rowsBy(days: readonly DailySpending[], keyOf: (entry: DailySpending) => string): readonly UsageRow[] {
  const all = days.reduce((sum, entry) => sum + tokensOf(entry), 0)
  return [...groupBy(days, keyOf)]
    .flatMap(([key, entries]) => {
      const [first] = entries
      const total = totalOf(entries)
      return first && total.tokens ? [{ ...total, key, first, share: total.tokens / all }] : []
    })
    .sort((a, b) => b.tokens - a.tokens)
}

/** The part of all that was read which came from the cache; null when nothing was read. */
export function cacheHitRate(sums: readonly SpendingSum[]): number | null {
  const add = (field: 'inputTokens' | 'cacheReadTokens' | 'cacheCreateTokens') =>
    sums.reduce((sum, entry) => sum + entry[field], 0)
  const cached = add('cacheReadTokens')
  const read = add('inputTokens') + cached + add('cacheCreateTokens')
  return read ? cached / read : null
}
