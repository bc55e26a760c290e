/*
 * Pairs what a model may answer with the title taken from it at a limit of 30, where `undefined`
 * means refused. Thirty emoji pass though they are 60 UTF-16 units long, so the limit counts
 * characters.
 */
import { expect, test } from 'vitest'
import { validateTitleOutput } from './titleOutput'

test.each([
  ['Login fails after midnight', 'Login fails after midnight'],
  [' “Login  fails” ', 'Login fails'],
  ['Login fails.', 'Login fails.'],
  ['用户登录失败', '用户登录失败'],
  ['User accounts', 'User accounts'],
  ['Title case for headings', 'Title case for headings'],
  ['😀'.repeat(30), '😀'.repeat(30)],
  ['😀'.repeat(31), undefined],
  ['Login\nfails', undefined],
  ['# Login fails', undefined],
  ['Title: Login fails', undefined],
  ['User: it fails', undefined],
  ['Here is a title for you', undefined],
  ['"Conversation title."', undefined],
  ['""', undefined],
  [undefined, undefined],
])('what a model says as a title: %j', (output, title) => {
  expect(validateTitleOutput(output, 30)).toBe(title)
})
