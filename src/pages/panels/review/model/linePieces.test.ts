/*
 * Tests wordChanges and linePieces together: the first finds the changed ranges of an old and a
 * new line, the second cuts the line at them. marked writes the pieces as a string, with brackets
 * around changed text and tags around coloured tokens.
 */
import { expect, test } from 'vitest'
import { linePieces } from './linePieces'
import { wordChanges } from './wordChanges'

const marked = (text: string, ranges: Parameters<typeof linePieces>[2], colored?: Parameters<typeof linePieces>[1]) =>
  linePieces(text, colored, ranges)
    .map(({ isChanged, tokens }) => {
      const content = tokens.map(([part, token]) => (token ? `<${token}>${part}</>` : part)).join('')
      return isChanged ? `[${content}]` : content
    })
    .join('')

test.each([
  ['sum += line.count', 'sum += line.quantity', 'sum += line.[count]', 'sum += line.[quantity]'],
  ['a b c', 'a x c', 'a [b] c', 'a [x] c'],
  ['call(one)', 'call(one, two)', 'call(one)', 'call(one[, two])'],
  ['总价不含税。', '总价含税。', '总价[不]含税。', '总价含税。'],
])('%s → %s', (old, now, oldMarked, nowMarked) => {
  // Null means that there is nothing to mark, and an empty list of ranges then leaves the line
  // whole.
  const changes = wordChanges(old, now)
  expect(marked(old, changes?.deleteRanges ?? [])).toBe(oldMarked)
  expect(marked(now, changes?.addRanges ?? [])).toBe(nowMarked)
})

test.each([
  ['the same text', 'a', 'a'],
  ['an empty line', '', 'a'],
  ['nothing in common', 'alpha', 'omega'],
  ['a very long line', `a ${'b'.repeat(2000)}`, `c ${'b'.repeat(2000)}`],
])('%s gets no marks', (_, old, now) => {
  expect(wordChanges(old, now)).toBeNull()
})

test('marks cut through colours and keep them; colours of another text are dropped', () => {
  const colored = [
    ['const', 'keyword'],
    [' total = ', ''],
    ["'sum'", 'string'],
  ] as const
  const text = "const total = 'sum'"
  // The range 3 to 16 begins inside "const" and ends two characters into the string token, which
  // starts at 14. Both tokens are split and each half keeps its colour.
  expect(marked(text, [{ start: 3, end: 16 }], colored)).toBe(
    "<keyword>con</>[<keyword>st</> total = <string>'s</>]<string>um'</>",
  )
  // These colours join to a different text, so they are ignored; the tags in the result belong to
  // the line itself.
  expect(marked('const <b>x</b>', [{ start: 0, end: 5 }], colored)).toBe('[const] <b>x</b>')
})
