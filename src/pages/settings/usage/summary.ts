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

/** The days of a span that ends with this one, the earliest first. */
export function daysUntil(today: string, count: number): readonly string[] {
  const [year = 0, month = 1, day = 1] = today.split('-').map(Number)
  return Array.from({ length: count }, (_, index) =>
    new Date(Date.UTC(year, month - 1, day - count + 1 + index)).toISOString().slice(0, 10),
  )
}

/** How many days in a row were used until today. A day that has only begun breaks nothing. */
export function currentStreak(used: ReadonlySet<string>, today: string): number {
  const days = [...daysUntil(today, used.size + 1)].reverse()
  const since = used.has(today) ? days : days.slice(1)
  const end = since.findIndex((day) => !used.has(day))
  return end < 0 ? since.length : end
}
