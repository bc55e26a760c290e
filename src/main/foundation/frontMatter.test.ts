/*
 * Checks that the text below a head comes out unchanged, and that a head too long to parse is
 * reported as such.
 */
import { expect, test } from 'vitest'
import { parseFrontmatter, textBelowHead } from './frontMatter'

/**
 * Nothing but lines that look like the limits of a head; below "So." they all have to stay.
 */
const lines = '---\n'.repeat(100_000)

test.each([
  ['a head', '---\nname: a\n---\nSay "---".\n', 'Say "---".\n'],
  ['an empty head', '\uFEFF---\r\n---\r\nSo.', 'So.'],
  ['no head, but lines that look like one', 'So.\n---\nand\n---\n', 'So.\n---\nand\n---\n'],
  ['no end of its head', '---\nname: a', '---\nname: a'],
  ['very many lines', `So.\n${lines}`, `So.\n${lines}`],
])('what stands below %s', (_, text, below) => expect(textBelowHead(text)).toBe(below))

test('a head that would hold the app up for minutes is not read, and says so', () => {
  // Far more than the 16 * 1024 characters up to which a head is parsed.
  const fields = Array.from({ length: 100_000 }, (_, place) => `k${place}: v`).join('\n')
  expect(parseFrontmatter(`---\n${fields}\n---\n`)).toMatchObject({ isTooLong: true })
})
