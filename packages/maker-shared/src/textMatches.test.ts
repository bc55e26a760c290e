/*
 * Pins how queries are found in titles, marked in passages and cut into snippets, with Chinese
 * text, emoji and a letter that lengthens when lowercased.
 */
import { expect, test } from 'vitest'
import { fuzzyTitleMatch, keywordRanges, visibleSnippet } from './textMatches'

test.each([
  ['Fix the login page', 'login', [8, 9, 10, 11, 12]],
  ['Fix the login page', 'FLP', [0, 8, 14]],
  ['修复登录页面', '登录', [2, 3]],
  ['İstanbul Report', 'report', [9, 10, 11, 12, 13, 14]],
  ['Fix', 'xif', null],
  ['Fix', 'fixed', null],
  ['', 'a', null],
  ['anything', '  ', []],
])('%s is found by %s at %j', (title, query, indices) => {
  expect(fuzzyTitleMatch(title, query)?.indices ?? null).toEqual(indices)
})

// A run of letters must outweigh a match at the very start: "Old report" scores about 47.6, the
// scattered "real example of art" about 44.5.
test('what is typed as it stands in the title comes before scattered letters', () => {
  const titles = ['Plain old results, truncated', 'Old report', 'Monthly report of the port authority', 'report']
  const scoreOf = (title: string) => fuzzyTitleMatch(title, 'report')?.score ?? 0
  expect(titles.toSorted((a, b) => scoreOf(b) - scoreOf(a))[0]).toBe('report')
  expect(scoreOf('Old report')).toBeGreaterThan(scoreOf('real example of art'))
})

// "database" is placed first, being longer, so the "base" inside it is not marked again.
test.each([
  ['The test of tests', 'test', ['test', 'test']],
  ['Database and base', 'base database', ['Database', 'base']],
  ['修复了数据库的错误', '数据库 错误', ['数据库', '错误']],
  ['İ is a Letter', 'letter', ['Letter']],
  ['a (b) c', '(*) "', []],
])('in %s the words of %s are marked', (text, query, marked) => {
  expect(keywordRanges(text, query).map(({ start, end }) => text.slice(start, end))).toEqual(marked)
})

// For "three" in 9 characters, 2 go before the word: it starts at 8, so the cut runs from 6 to 15.
// Emoji count as one character each.
test.each([
  ['short', 'short', 10, 'short'],
  ['one two three four five', 'three', 9, '...o three f...'],
  ['one two three four five', 'one', 7, 'one two...'],
  ['one two three four five', 'five', 8, '...our five'],
  ['😀😀😀😀😀x', 'x', 3, '...😀😀x'],
])('of %s the part around %s is shown', (text, word, length, snippet) => {
  const start = text.indexOf(word)
  expect(visibleSnippet(text, { start, end: start + word.length }, length)).toBe(snippet)
})
