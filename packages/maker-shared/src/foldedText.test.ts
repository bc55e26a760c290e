/*
 * Checks matchFoldedText by cutting each source text at the ranges it gives back, so a match shows
 * the original letters, blanks and accents rather than the folded ones.
 */
import { expect, test } from 'vitest'
import { matchFoldedText } from './foldedText'

// In 'aaaa' the search goes on behind each match: 0 to 2, then 2 to 4, without 1 to 3.
test.each([
  ['The test of tests', 'TEST', undefined, ['test', 'test']],
  ['aaaa', 'aa', undefined, ['aa', 'aa']],
  ['two  words', 'two words', undefined, ['two  words']],
  ['two\n words', 'two  words', undefined, ['two\n words']],
  ['two  words', 'two words', 'pre', []],
  ['修复\n数据库', '复数', undefined, ['复\n数']],
  ['修复 数据库', '复数', undefined, []],
  ['the café, closed', 'cafe\u0301', undefined, ['café']],
  ['the cafe\u0301, closed', 'café', undefined, ['cafe\u0301']],
  ['İ is a Letter', 'letter', undefined, ['Letter']],
  ['press 1\ufe0f\u20e3 twice', 'twice', undefined, ['twice']],
  ['a 😀 b', '😀', undefined, ['😀']],
  ['', 'a', undefined, []],
  ['a b', '', undefined, []],
])('in %j the reader finds %j (%s)', (text, query, mode, found) => {
  expect(matchFoldedText(text, query, mode).map(({ start, end }) => text.slice(start, end))).toEqual(found)
})
