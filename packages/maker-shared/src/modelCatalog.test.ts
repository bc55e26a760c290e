/*
 * Checks that costs are halved outside the full-price hours and on weekends.
 */
import { expect, test } from 'vitest'
import { costAt } from './modelCatalog'

// The end of a span is exclusive: 04:00 is already half price, 09:59 still full. The last row is a
// Saturday.
test.each([
  ['2026-12-30T01:00:00Z', 1],
  ['2026-12-30T04:00:00Z', 0.5],
  ['2026-12-30T09:59:00Z', 1],
  ['2027-01-02T02:00:00Z', 0.5],
])('at %s a million tokens cost %d dollars', (time, input) => {
  const cost = {
    input: 1,
    output: 4,
    cacheRead: 0.1,
    fullPriceHours: [
      [1, 4],
      [6, 10],
    ],
  } as const
  expect(costAt(cost, new Date(time))).toEqual({ input, output: 4 * input, cacheRead: 0.1 * input })
  expect(costAt({ input: 1, output: 4 }, new Date(time))).toEqual({ input: 1, output: 4 })
})
