/*
 * Pins down how money is added and checked, and how the usage of a turn is put together from
 * partial or invalid counts.
 */
import { expect, test } from 'vitest'
import { addRegionalMoney, buildTurnUsageDetails, normalizeRegionalMoney } from './turnUsage'

const usd = { amount: 1, currency: 'USD', approximate: false, kind: 'actual-cost' } as const
const estimate = { ...usd, approximate: true, kind: 'value-estimate', estimateReasons: ['fixed-fx'] } as const

test('money adds up only within one currency, and one real cost makes the sum real', () => {
  // 1 + 1 + 1 gives 3. The sum stays approximate because two entries are, and the repeated reason
  // appears once.
  expect(addRegionalMoney([estimate, usd, estimate])).toEqual({ ...estimate, amount: 3, kind: 'actual-cost' })
  expect(() => addRegionalMoney([usd, { ...usd, currency: 'CNY' }])).toThrow('different currencies')
  expect(normalizeRegionalMoney({ ...usd, amount: -1 })).toBeUndefined()
  expect(normalizeRegionalMoney({ ...estimate, estimateReasons: ['fixed-fx', 'guess'] })).toEqual(estimate)
})

test('usage is built from whatever was counted', () => {
  expect(buildTurnUsageDetails({ turnDurationMs: 5 })).toMatchObject({ totalTokens: 0, cacheHitRate: null })
  // NaN and -3 both count as 0, and without a turn duration nothing is left to report.
  expect(buildTurnUsageDetails({ inputTokens: Number.NaN, outputTokens: -3 })).toBeNull()
  const costs = [
    { model: 'a', money: usd },
    { model: 'a', money: usd },
    { model: 'b', costUsd: 2 },
    { model: 'b', money: { ...usd, currency: 'CNY' } },
    { model: 'a', money: { ...estimate, amount: 5, estimateReasons: ['subscription-value'] } },
  ]
  // 75 of 100 prompt tokens were cached. The first two costs of 'a' merge into 2, while the 5
  // covered by a subscription stays a row of its own.
  expect(buildTurnUsageDetails({ inputTokens: 25, cacheReadTokens: 75, perModelCost: costs })).toMatchObject({
    cacheHitRate: 0.75,
    perModelCost: [
      { model: 'a', money: { amount: 2 } },
      { model: 'b', money: { amount: 2, currency: 'USD' } },
      { model: 'b', money: { amount: 1, currency: 'CNY' } },
      { model: 'a', money: { amount: 5 } },
    ],
  })
})
