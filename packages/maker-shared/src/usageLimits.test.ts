/*
 * Checks which errors count as a usage limit and what reset time is read from them, at a fixed
 * moment and zone so that the computer's own don't matter, and how a clock time becomes an
 * instant.
 */
import { expect, test } from 'vitest'
import { extractUsageLimitRecoveryHint, zonedDateTimeToMs } from './usageLimits'

// A Thursday, 13:00 in Berlin.
const now = Date.parse('2026-01-15T12:00:00Z')
const resetOf = (error: object) => {
  const hint = extractUsageLimitRecoveryHint(error, now, { timeZone: 'Europe/Berlin' })
  // Null means no usage limit, 'unknown' a limit without a time. Cutting at 16 characters drops
  // the seconds, so a wait of 90 seconds reads 12:01.
  return hint?.resetAtMs ? new Date(hint.resetAtMs).toISOString().slice(0, 16) : hint && 'unknown'
}

// 3pm in New York is 20:00 UTC in January. 1am has already passed in Berlin, so that of the next
// day counts.
test.each<[object, string | null]>([
  [{ message: "You've hit your session limit · resets 3pm (America/New_York)" }, '2026-01-15T20:00'],
  [{ message: 'You’ve hit your weekly limit · resets Jan 18 at 9:30am' }, '2026-01-18T08:30'],
  [{ message: "You've hit your limit · resets 1am" }, '2026-01-16T00:00'],
  [{ message: `Claude AI usage limit reached|${now / 1000 + 60}` }, '2026-01-15T12:01'],
  [{ message: 'Rate limit reached. Try again in 1h 30m' }, '2026-01-15T13:30'],
  [{ message: 'Quota exceeded, see 2026-01-15T10:00:00Z and 2026-01-15T18:00:00+01:00' }, '2026-01-15T17:00'],
  [{ message: 'Too many requests. Please try again later, resets in 2 hours' }, 'unknown'],
  [{ errorStatus: 429, body: { error: { retry_after: 90 } } }, '2026-01-15T12:01'],
  [{ sdkError: 'rate_limit', message: 'no', resetAtMs: now + 3_600_000 }, '2026-01-15T13:00'],
  [{ errorStatus: 529, message: 'rate limit' }, null],
  [{ message: 'Credit balance is too low, quota exceeded' }, null],
  [{ message: 'Quota exceeded. Check your plan and billing details.', sdkError: 'rate_limit' }, null],
  [{ message: 'The tests reset 3 times' }, null],
])('%j resets at %s', (error, resetAt) => {
  expect(resetOf(error)).toBe(resetAt)
})

test('a time that the clocks skip does not exist', () => {
  // Berlin's clocks jump from 2:00 to 3:00 that night; Tokyo's, nine hours ahead of UTC, don't.
  const skipped = { year: 2026, month: 3, day: 29, hour: 2, minute: 30 }
  expect(zonedDateTimeToMs(skipped, 'Europe/Berlin')).toBeNull()
  expect(zonedDateTimeToMs(skipped, 'Asia/Tokyo')).toBe(Date.parse('2026-03-28T17:30:00Z'))
})
