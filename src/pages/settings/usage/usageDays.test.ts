/*
 * Checks when `timesUsual` finds today's spending striking, with the days built by `daysUntil`.
 */
import { expect, test } from 'vitest'
import { daysUntil, timesUsual } from './usageDays'

/**
 * Eight days until this one begin on 24 February, so the span also crosses the end of a month.
 */
const TODAY = '2026-03-03'

/** What was charged on the days until today. */
function spent(...amounts: readonly number[]) {
  const days = daysUntil(TODAY, amounts.length)
  return new Map(
    days.map((day, index) => {
      const charged = [{ amount: amounts[index] ?? 0, currency: 'USD' as const }]
      return [day, { tokens: 1, charged, covered: [], unpricedTokens: 0 }] as const
    }),
  )
}

// The last amount is today's. In the second case 21 over seven days averages 3, and 12 / 3 = 4; in
// the third 6 / 2 is exactly 3, which isn't above the limit.
test.each([
  ['four times the average', [2, 2, 2, 2, 2, 2, 2, 8], 4],
  ['days without work count, too', [0, 0, 0, 0, 7, 7, 7, 12], 4],
  ['as usual', [2, 2, 2, 2, 2, 2, 2, 6], undefined],
  ['too few days to know', [0, 0, 0, 0, 0, 1, 1, 90], undefined],
  ['too little to speak of', [0.1, 0.1, 0.1, 0.1, 0.1, 0.1, 0.1, 0.9], undefined],
])('%s', (_, amounts, expected) => expect(timesUsual(spent(...amounts), TODAY)).toBe(expected))
