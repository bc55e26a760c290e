/*
 * Pins down that a comma is a decimal mark before a unit, but parts the thousands without one.
 */
import { expect, test } from 'vitest'
import { readTokenCount } from './modelFacts'

test.each([
  ['200K', 200_000],
  ['1.5 m', 1_500_000],
  ['1,5M', 1_500_000],
  ['200000', 200_000],
  ['200,000', 200_000],
  ['200.000', 200_000],
  ['many', undefined],
  ['-5', undefined],
  ['', undefined],
])('the size %j is read as %s', (text, expected) => {
  expect(readTokenCount(text)).toBe(expected)
})
