/*
 * Holds both age formats to their English wording, counted from a fixed moment.
 */
import { expect, it } from 'vitest'
import { createAgeFormat, timeAgo } from './timeAgo'

const HOUR = 3_600_000
const now = Date.parse('2030-06-15T12:00:00Z')

// A time to come counts as age 0. Units are rounded down: 47 hours are one whole day, and 27 days,
// short of a month's 30, are 3 weeks.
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

// 23 December is 174 days back, under the 180 that still show a day; 1 December is 196 back and
// gets its year.
it.each([
  ['2030-06-15T09:00:00Z', '3h'],
  ['2030-06-01T12:00:00Z', 'Jun 1'],
  ['2029-12-23T12:00:00Z', 'Dec 23'],
  ['2029-12-01T12:00:00Z', 'Dec 2029'],
])('a list says of %s that it was %j', (time, said) => {
  expect(createAgeFormat('en')(Date.parse(time), now)).toBe(said)
})
