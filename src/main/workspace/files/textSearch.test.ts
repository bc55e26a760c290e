/*
 * Runs searches with ripgrep over a small temporary folder and checks which lines come back, how a
 * long line is cut and how failures are told. `run` turns the events of one search into a promise
 * that gathers the groups of matches and settles on the last event. The tests only read the shared
 * folder, so their order doesn't matter. The last one feeds made-up output straight to the match
 * reader.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { SearchEvent, SearchMatch, TextSearch } from '@marnu/maker-shared/channels'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { findRipgrep } from './ripgrep'
import { createMatchReader } from './searchOutput'
import { startTextSearch } from './textSearch'

let workdir: string
beforeAll(() => {
  workdir = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-search-'))
  // Three files must stay out, each for another reason: `private/c.ts` by `isPathShown`,
  // `ignored.txt` by the `.gitignore`, which has to count although no repository is set up here,
  // and `node_modules/d.js` by the folders that the search itself leaves out.
  const files: Record<string, string> = {
    'a.ts': 'const foo = 1\n  foo(bar)\r\n',
    'sub/b.ts': 'Foo\nfood\n',
    'sub/min.js': `${'é'.repeat(5000)}foo${'x'.repeat(5000)}`,
    'private/c.ts': 'foo',
    'node_modules/d.js': 'foo',
    'ignored.txt': 'foo',
    '.gitignore': 'ignored.txt',
  }
  for (const [name, text] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(workdir, name)), { recursive: true })
    fs.writeFileSync(path.join(workdir, name), text)
  }
})
afterAll(() => fs.rmSync(workdir, { recursive: true, force: true }))

/**
 * An explicit null stays null, as a default replaces only undefined; that is how a missing program
 * is tried.
 */
function run(search: Partial<TextSearch>, program = findRipgrep()) {
  const asked = { searchId: '1', workdir, query: 'foo', matchCase: false, wholeWord: false, isRegex: false, ...search }
  return new Promise<{ matches: SearchMatch[]; last: SearchEvent }>((resolve) => {
    const matches: SearchMatch[] = []
    startTextSearch(asked, {
      program,
      isPathShown: (relPath) => !relPath.startsWith('private/'),
      onEvent: (event) => {
        if (event.type === 'matches') matches.push(...event.matches)
        else resolve({ matches, last: event })
      },
    })
  })
}

/**
 * Sorted, because ripgrep searches files in parallel and their order can change from run to run.
 */
const places = (matches: readonly SearchMatch[]) =>
  matches.map(({ relPath, lineNumber }) => `${relPath}:${lineNumber}`).sort()

test('finds what the tree shows, by the chosen rules', async () => {
  const all = await run({})
  expect(places(all.matches)).toEqual(['a.ts:1', 'a.ts:2', 'sub/b.ts:1', 'sub/b.ts:2', 'sub/min.js:1'])
  expect(all.last).toEqual({ searchId: '1', type: 'end', truncated: false, totalMatches: 5, totalFiles: 3 })
  expect(all.matches.find(({ lineNumber, relPath }) => relPath === 'a.ts' && lineNumber === 2)).toMatchObject({
    lineText: '  foo(bar)',
    submatches: [{ start: 2, end: 5 }],
  })
  // `Foo` falls to the case; `food` and the `foo` between `é` and `x` are no whole words.
  expect(places((await run({ matchCase: true, wholeWord: true })).matches)).toEqual(['a.ts:1', 'a.ts:2'])
  expect(places((await run({ query: '^fo+d$', isRegex: true })).matches)).toEqual(['sub/b.ts:2'])
  expect((await run({ query: '--files' })).last).toMatchObject({ type: 'end', totalMatches: 0 })
})

test('of a long line the part with the match is told', async () => {
  const [match] = (await run({})).matches.filter(({ relPath }) => relPath === 'sub/min.js')
  const [found] = match?.submatches ?? []
  expect(match?.lineText.length).toBeLessThan(1001)
  // Places count bytes, and an `é` takes two, so the text is cut as a buffer and not as a string.
  expect(
    Buffer.from(match?.lineText ?? '')
      .subarray(found?.start, found?.end)
      .toString(),
  ).toBe('foo')
})

test('says why it can’t search', async () => {
  expect((await run({ query: '(', isRegex: true })).last).toMatchObject({ type: 'error', message: expect.any(String) })
  expect((await run({}, null)).last).toMatchObject({ type: 'error', code: 'RG_UNAVAILABLE' })
})

test('of a file that is one line little is read, and an answer that breaks off harms nothing', () => {
  const found: SearchMatch[] = []
  const read = createMatchReader((match) => found.push(match))
  const answer = (text: string, places: number) => {
    const submatches = Array.from({ length: places }, (_, at) => ({
      match: { text: 'e' },
      start: at * 2,
      end: at * 2 + 1,
    }))
    const data = { path: { text: './a"b.json' }, lines: { text }, line_number: 7, absolute_offset: 0, submatches }
    return Buffer.from(`${JSON.stringify({ type: 'match', data })}\n`)
  }
  const output = Buffer.concat([
    answer('e,'.repeat(50_000), 50_000),
    answer('e,'.repeat(3_000_000), 100_000),
    answer('e', 1),
  ])
  for (let from = 0; from < output.length; from += 65_536) read(output.subarray(from, from + 65_536))
  // One line that ends too early and one that never ends: neither may throw or give a fourth
  // match.
  read(Buffer.from('{"type":"match","data":{"path":\n{"type":"match","da'))
  expect(found.map(({ relPath, lineNumber }) => `${relPath}:${lineNumber}`)).toEqual(Array(3).fill('a"b.json:7'))
  // 1000 bytes of the line are kept, and a match starts at every second one: 500 places.
  expect(found[0]).toMatchObject({ lineText: 'e,'.repeat(500), submatches: { length: 500 } })
  // Of this text of 6,000,000 bytes only the first match is left as the line.
  expect(found[1]).toMatchObject({ lineText: 'e', submatches: [{ start: 0, end: 1 }] })
})
