/*
 * Checks that marks become names of files and lines, both in a whole text and in one cut into
 * pieces.
 */
import { expect, test } from 'vitest'
import { endOfWholeCitations, showCodexCitations } from './codexCitations'

// Where both lines are equal, as in L3-L3, one number is shown. Without a path, or with a line
// break inside, the text stays as it was.
test.each([
  ['See 【F:src/a%20b.ts†L10-L20】.', 'See `src/a b.ts:10-20`.'],
  ['【F:a.ts†L3】【F:b.ts】', '`a.ts:3``b.ts`'],
  [
    'In :codex-file-citation[main]{line_range_start=3 line_range_end=3 path="src/my main.ts" git_url="https://x"}',
    'In `src/my main.ts:3`',
  ],
  ['【note】 【F:never closed\n】 :codex-file-citation{}', '【note】 【F:never closed\n】 :codex-file-citation{}'],
  // Whatever an agent says is looked at in no time.
  ...[`:codex-file-citation{${'a'.repeat(100_000)}}`, ':codex-file-citation['.repeat(10_000)].map((text) => [
    text,
    text,
  ]),
])('%.40s', (text, shown) => expect(showCodexCitations(text)).toBe(shown))

test('a text that comes letter by letter never shows half a mark', () => {
  const text = 'A: see 【F:a.ts†L3】 or :codex-file-citation{path=b.ts}: done\n【F:open\nso be it'
  let held = ''
  const shown = [...text].map((letter) => {
    held += letter
    const end = endOfWholeCitations(held)
    const piece = showCodexCitations(held.slice(0, end))
    held = held.slice(end)
    return piece
  })
  expect(shown.join('') + held).toBe(showCodexCitations(text))
  // An element of its own: the mark goes out with its closing bracket, not only at the end of the
  // line.
  expect(shown).toContain('`a.ts:3`')
})
