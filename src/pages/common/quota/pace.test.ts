/*
 * Checks timeUntilUsedUp on a five-hour window, mostly with cases that must give undefined.
 */
import { expect, test } from 'vitest'
import { timeUntilUsedUp } from './pace'

const HOUR = 3_600_000
const NOW = 1_000 * HOUR

// In the second row 4 hours used up 90%, so the last 10% take 10 * 14,400,000 / 90 = 1,600,000 ms,
// less than the hour left.
test.each([
  ['lasts: 30% after 3 of 5 hours', 30, 2, undefined],
  ['is used up before it begins anew', 90, 1, 1600_000],
  ['has only begun', 20, 4.8, undefined],
  ['ends later than its length allows', 50, 6, undefined],
  ['has ended', 50, -1, undefined],
  ['is used up already', 100, 1, undefined],
])('a limit of five hours that %s', (_, usedPercent, hoursLeft, expected) => {
  const time = timeUntilUsedUp({ id: 'a', usedPercent, minutes: 300, resetsAtMs: NOW + hoursLeft * HOUR }, NOW)
  expect(time && Math.round(time)).toBe(expected)
})
