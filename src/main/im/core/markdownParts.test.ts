/*
 * Checks where markdownParts cuts, and that code which is cut stays fenced. Twelve characters of
 * the limit are kept for a closing fence, so 40 letters at a limit of 30 become 18 and 22.
 */
import { expect, test } from 'vitest'
import { markdownParts } from './markdownParts'

const partsOf = (text: string, max: number, from = 0) => markdownParts(text, from, max).map((part) => part.text)

test.each([
  ['what fits', 'Short.', 20, ['Short.']],
  ['paragraphs', 'One two three four.\n\nFive six seven.', 34, ['One two three four.', 'Five six seven.']],
  ['words', 'alpha beta gamma delta epsilon zeta', 30, ['alpha beta gamma', 'delta epsilon zeta']],
  ['no place at all', 'x'.repeat(40), 30, ['x'.repeat(18), 'x'.repeat(22)]],
  ['nothing', ' \n ', 10, []],
])('%s', (_, text, max, parts) => expect(partsOf(text, max)).toEqual(parts))

test('code goes on as code, and every part can be gone on from', () => {
  const code = Array.from({ length: 12 }, (_, line) => `  line ${line}`).join('\n')
  const text = `Look:\n\n\`\`\`ts\n${code}\n\`\`\`\n\nDone.`
  const parts = markdownParts(text, 0, 60)
  expect(parts.every((part) => part.text.length <= 60)).toBe(true)
  expect(parts.every((part) => (part.text.match(/```/g) ?? []).length % 2 === 0)).toBe(true)
  expect(parts[1]?.text).toMatch(/^```ts\n {2}line/)
  const [first] = parts
  // A restart at the end of the first part has to find the open fence again in the text before it,
  // or the rest would differ.
  expect(partsOf(text, 60, first?.end)).toEqual(parts.slice(1).map((part) => part.text))
  expect(parts.at(-1)).toMatchObject({ text: expect.stringContaining('Done.'), end: text.length })
})

test('a character of two units stays whole', () => {
  // At 31 the room is 19, which would halve the tenth character, so the cut falls at 18.
  expect(partsOf('😀'.repeat(30), 31).join('')).toBe('😀'.repeat(30))
})
