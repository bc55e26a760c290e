import { expect, it } from 'vitest'
import { timeAgo } from './timeAgo'

const HOUR = 3_600_000
const now = Date.parse('2030-06-15T12:00:00Z')

it.each([
  [-5, 'now'],
  [0.01, '36 seconds ago'],
  [1.5, '1 hour ago'],
  [47, 'yesterday'],
  [6 * 24, '6 days ago'],
  [27 * 24, '3 weeks ago'],
  [400 * 24, 'last year'],
  [Number.NaN, ''],
])('what was %s hours ago is from %j', (hours, said) => {
  expect(timeAgo(now - hours * HOUR, now, 'en')).toBe(said)
})
