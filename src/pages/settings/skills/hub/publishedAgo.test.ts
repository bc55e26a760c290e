/*
 * Checks the English wording of publishedAgo against a fixed now.
 */
import { expect, it } from 'vitest'
import { publishedAgo } from './publishedAgo'

const HOUR = 3_600_000
const now = Date.parse('2030-06-15T12:00:00Z')

// Whole units are rounded down: 47 hours are one day, 27 days are three weeks. A time ahead of now
// counts as now.
it.each([
  [-5, 'now'],
  [0.01, 'now'],
  [1.5, '1 hour ago'],
  [47, 'yesterday'],
  [6 * 24, '6 days ago'],
  [27 * 24, '3 weeks ago'],
  [400 * 24, 'last year'],
])('what was published %s hours ago is from %s', (hours, said) => {
  expect(publishedAgo(new Date(now - hours * HOUR).toISOString(), 'en', now)).toBe(said)
})
