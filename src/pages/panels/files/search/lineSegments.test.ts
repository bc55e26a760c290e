/*
 * Checks how lineSegments cuts a line, with brackets standing for a marked match.
 */
import { expect, test } from 'vitest'
import { lineSegments } from './lineSegments'

/**
 * Places are given in bytes: 'größe 😀 ' has 13 of them but a string length of 9, so the match
 * begins at 13.
 */
const bytes = (text: string) => new TextEncoder().encode(text).length

test.each([
  ['    foo(bar)', [[8, 11]], ['foo(', '[bar]', ')']],
  ['  plain', [], ['plain']],
  ['  foo', [[0, 5]], ['[foo]']],
  ['größe 😀 foo', [[bytes('größe 😀 '), bytes('größe 😀 foo')]], ['größe 😀 ', '[foo]']],
  [
    'abcdef',
    [
      [2, 5],
      [1, 3],
    ],
    ['a', '[bc]', '[de]', 'f'],
  ],
])('%j with matches at %j', (lineText, places, expected) => {
  const submatches = places.map(([start = 0, end = 0]) => ({ start, end }))
  const shown = lineSegments({ lineText, submatches }).map(({ type, text }) => (type === 'match' ? `[${text}]` : text))
  expect(shown).toEqual(expected)
})
