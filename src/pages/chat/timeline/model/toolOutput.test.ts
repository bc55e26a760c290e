/*
 * Checks that readableOutput strips the agent's marks, shortens very long output and stays quick
 * on long runs of one character, where a backtracking pattern could take quadratic time.
 */
import { expect, test } from 'vitest'
import { readableOutput } from './toolOutput'

/**
 * With the 17 characters of its error line the build has 640,017. The expected note says 240,017
 * are left out, so 400,000 stay.
 */
const long = 'x'.repeat(640_000)

test.each([
  ['a mark for the agent', '\n<tool_use_error>File does not exist.\n</tool_use_error>\n', 'File does not exist.'],
  ['an empty result in its marks', '<persisted-output></persisted-output>', ''],
  ['marks that belong to the output', 'a </tool_use_error>', 'a </tool_use_error>'],
  [
    'the end of a long build',
    `${long}\nerror: it failed`,
    /x\n\n\[… 240017 characters left out …]\n\nx+\nerror: it failed$/,
  ],
  ['a line without end', `${long.slice(0, 399_999)}\r`, long.slice(0, 399_999)],
  ['blanks without end', `a${' '.repeat(390_000)}b`, /^a +b$/],
  ['ends of lines without end', `a${'\r'.repeat(390_000)}b`, 'b'],
])('the output of a tool is read at once: %s', (_name, result, expected) => {
  const start = performance.now()
  const shown = readableOutput(result)
  expect(performance.now() - start).toBeLessThan(1000)
  // Comparing to a boolean keeps a failure from printing hundreds of thousands of characters.
  if (typeof expected === 'string') expect(shown === expected).toBe(true)
  else expect(expected.test(shown)).toBe(true)
})
