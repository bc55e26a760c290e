/*
 * Checks which LaTeX delimiters become dollar signs and which stay as written, first in a table of
 * single cases, then in the mode that keeps the number of lines.
 */
import { expect, test } from 'vitest'
import { normalizeLatexDelimiters } from './latexDelimiters'

test.each([
  ['inline', 'so \\( x^2 \\) is', 'so $x^2$ is'],
  ['display', 'a \\[ x \\] b', 'a \n\n$$\nx\n$$\n\n b'],
  ['in a code span', 'a `\\(x\\)` b', 'a `\\(x\\)` b'],
  ['after a backtick that closes nothing', 'a ` \\(x\\)', 'a ` $x$'],
  ['in a fence', '```\n\\(x\\)\n```\n\\(y\\)', '```\n\\(x\\)\n```\n$y$'],
  ['in the address of a link', '[a](b\\(c\\)) \\(y\\)', '[a](b\\(c\\)) $y$'],
  ['in a link definition', '[a]: b\\(c\\)\n\\(y\\)', '[a]: b\\(c\\)\n$y$'],
  ['empty', '\\(\\) \\(y\\)', '\\(\\) $y$'],
  ['never closed', '\\(x \\[y\\]', '\\(x \n\n$$\ny\n$$\n\n'],
])('LaTeX delimiters: %s', (_name, text, expected) => {
  expect(normalizeLatexDelimiters(text)).toBe(expected)
})

test('lines stay where they are when their number must', () => {
  // A display formula would add lines and the first inline one holds a line break, so both stay.
  const text = '\\[x\\] \\(a\nb\\) \\(c\\)'
  expect(normalizeLatexDelimiters(text, { preserveLineCount: true })).toBe('\\[x\\] \\(a\nb\\) $c$')
})
