import type { SpendingTotal } from '../../common/money'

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

/** Against so many days before it a day is measured. */
export const USUAL_DAYS = 7
const LEAST_ACTIVE_DAYS = 3
/** Days with less, in whole units of the currency, are none on which somebody works. */
const LEAST_OF_DAY = 0.1
const LEAST_TODAY = 1
const UNUSUAL_FACTOR = 3

/** How many times as much as on a usual day was charged today, when that is striking. */
export function timesUsual(totals: ReadonlyMap<string, SpendingTotal>, today: string): number | undefined {
  const [spent] = totals.get(today)?.charged ?? []
  if (!spent || spent.amount < LEAST_TODAY) return undefined
  const before = daysUntil(today, USUAL_DAYS + 1)
    .slice(0, -1)
    .map((day) => totals.get(day)?.charged.find(({ currency }) => currency === spent.currency)?.amount ?? 0)
  if (before.filter((amount) => amount >= LEAST_OF_DAY).length < LEAST_ACTIVE_DAYS) return undefined
  const factor = spent.amount / (before.reduce((sum, amount) => sum + amount, 0) / USUAL_DAYS)
  return factor > UNUSUAL_FACTOR ? Math.round(factor) : undefined
}
