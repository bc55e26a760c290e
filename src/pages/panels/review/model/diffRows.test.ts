/*
 * Checks the rows made from parsed hunks in both view modes, and that countDiffRows agrees with
 * them without building any. hunksOf wraps bare hunk lines in a git header for the parser, and
 * told shortens a row to a string, so that the expected lists read like the diff itself.
 */
import { parseGitDiffs } from '@marnu/maker-shared/diffs/parseGitDiff'
import { expect, test } from 'vitest'
import { countDiffRows, diffRows, type ReviewDiffRow } from './diffRows'

const hunksOf = (...lines: readonly string[]) =>
  parseGitDiffs(`diff --git a/a.ts b/a.ts\n--- a/a.ts\n+++ b/a.ts\n${lines.join('\n')}\n`, { source: 'unstaged' })[0]
    ?.hunks ?? []

/**
 * A separator becomes "~" with its count, and an empty side of a split row becomes "none".
 */
function told(row: ReviewDiffRow): string {
  if (row.type === 'separator') return `~${row.count}`
  if (row.type === 'line') return row.line.content
  return `${row.left?.content ?? 'none'} | ${row.right?.content ?? 'none'}`
}

test('changed lines stand beside those that took their place, and what is left out is counted', () => {
  const hunks = hunksOf(
    '@@ -1,4 +1,2 @@',
    ' a',
    '-b',
    '-c',
    '-d',
    '+B',
    '@@ -20,2 +18,3 @@ function f()',
    ' x',
    '+y',
    '+z',
    ' w',
  )
  expect(diffRows(hunks, 'split').map(told)).toEqual([
    'a | a',
    'b | B',
    'c | none',
    'd | none',
    '~15',
    'x | x',
    'none | y',
    'none | z',
    'w | w',
  ])
  expect(diffRows(hunks, 'unified').map(told)).toEqual(['a', 'b', 'c', 'd', 'B', '~15', 'x', 'y', 'z', 'w'])
  // Keys must differ across hunks too, not just within one.
  const keys = diffRows(hunks, 'split').map(({ key }) => key)
  expect(new Set(keys).size).toBe(keys.length)
  expect(countDiffRows(hunks, 'split')).toBe(9)
  expect(countDiffRows(hunks, 'unified')).toBe(10)
})

test.each([
  ['a new file', ['@@ -0,0 +1,2 @@', '+a', '+b'], []],
  ['a deleted file', ['@@ -1,2 +0,0 @@', '-a', '-b'], []],
  ['lines taken away without any around them', ['@@ -5,2 +4,0 @@', '-a', '-b'], ['~4']],
])('%s hides what is really hidden', (_, lines, separators) => {
  // With "+4,0" git names the line before the gap, so the hunk starts at 5 and 5 - 1 = 4 lines are
  // hidden. "+0,0" starts at 1 in the same way and hides none.
  const rows = diffRows(hunksOf(...lines), 'unified')
  expect(rows.filter(({ type }) => type === 'separator').map(told)).toEqual(separators)
})

test('counting stops soon after the limit', () => {
  const hunks = hunksOf('@@ -0,0 +1,5000 @@', ...Array.from({ length: 5000 }, (_, index) => `+${index}`))
  // The limit is checked before a line is counted, so the result is one above it and tells the
  // caller that it was passed.
  expect(countDiffRows(hunks, 'unified', 100)).toBe(101)
  expect(countDiffRows(hunks, 'split', 100)).toBe(101)
})
