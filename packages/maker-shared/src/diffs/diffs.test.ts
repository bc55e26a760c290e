/*
 * Runs the diff parsers on what a real git prints for a throwaway repository, and on hand-written
 * patches and names. A test that needs git stages and commits files, then changes and stages them
 * again; readDiffs compares the index with the last commit, so a change left unstaged would not
 * show up. The helpers share the repository variable, which is set anew before each test, so they
 * work only while a test runs.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { bytesOfText, textOfBytes } from './byteText'
import { parseDiffGit, quoteGitPath, unquoteGitPathToken } from './gitPaths'
import { parseGitDiff, parseGitDiffs } from './parseGitDiff'

let repository: string

beforeEach(() => {
  repository = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-diffs-'))
  git('init', '-q')
})
afterEach(() => fs.rmSync(repository, { recursive: true, force: true }))

function git(...args: readonly string[]): Buffer {
  // Git refuses a commit without a name and an address. HOME is the temporary folder and the
  // system's settings are off, so the settings of whoever runs the tests can't change the output.
  const identity = ['-c', 'user.name=a', '-c', 'user.email=a@b']
  const env = { PATH: process.env.PATH, HOME: repository, GIT_CONFIG_NOSYSTEM: '1' }
  return execFileSync('git', [...identity, ...args], { cwd: repository, env })
}

function write(name: string | Buffer, content: string) {
  if (typeof name === 'string') fs.mkdirSync(path.dirname(path.join(repository, name)), { recursive: true })
  // The path is joined as bytes, since a name that is no valid UTF-8 would be changed on its way
  // through a string.
  fs.writeFileSync(Buffer.concat([Buffer.from(`${repository}/`), Buffer.from(name)]), content)
}

const readDiffs = () => {
  const output = git('diff', '--cached', '--patch-with-raw', '-z', '--no-abbrev', '--full-index', '-M')
  return parseGitDiffs(textOfBytes(output), { source: 'staged' })
}

test('whatever bytes git gives come back the same', () => {
  const samples = ['plain', 'é 漢 🙂', '\ufeffmark'].map((text) => Buffer.from(text))
  const mixed = [[0xe9], [0x66, 0xc3, 0x28, 0xff], [0xed, 0xa0, 0x80], [0xf0, 0x9f, 0x99], [0xc0, 0xaf]].map(
    Buffer.from,
  )
  for (const bytes of [...samples, ...mixed]) expect(Buffer.from(bytesOfText(textOfBytes(bytes)))).toEqual(bytes)
  // The lone 0xe9 becomes U+DC00 + 0xe9 = U+DCE9, while 0xc3 0xa9 is valid and becomes é.
  expect(textOfBytes(Buffer.from([0x66, 0xe9, 0xc3, 0xa9]))).toBe('f\udce9é')
})

test('every file is found under its own name, with its own changes', () => {
  // The first name holds ' b/' itself, so the header can't be cut at the first one; the third
  // holds a line that looks like the start of another file's patch.
  const names = ['a b/x b/y', 'tab\tname', 'two\nlines\ndiff --git a/x b/x', '"quoted"', 'ümläut', '-rf', ':(top)x']
  const rawName = Buffer.from([0x62, 0xe9, 0x2e, 0x74])
  for (const [at, name] of names.entries()) write(name, `old ${at}\n`)
  write('moved from', 'one\ntwo\nthree\nfour\n')
  write('becomes a link', 'text\n')
  git('add', '.')
  git('commit', '-qm', 'one')
  for (const [at, name] of names.entries()) write(name, `new ${at}\n`)
  fs.renameSync(path.join(repository, 'moved from'), path.join(repository, 'moved to'))
  // The link can't be made while the file still stands there. Git prints a removal and an addition
  // for it, which splitGitDiffs joins into one diff with both modes.
  fs.rmSync(path.join(repository, 'becomes a link'))
  fs.symlinkSync('/etc', path.join(repository, 'becomes a link'))
  write(rawName, 'latin\n')
  git('add', '-A')

  const diffs = readDiffs()
  const found = new Map(diffs.map((diff) => [diff.path, diff]))
  for (const [at, name] of names.entries()) {
    expect(found.get(name)?.hunks[0]?.lines.map(({ content }) => content)).toEqual([`old ${at}`, `new ${at}`])
  }
  expect(found.get('moved to')).toMatchObject({ status: 'renamed', oldPath: 'moved from', hunks: [] })
  expect(found.get('becomes a link')).toMatchObject({ status: 'modified', additions: 1, deletions: 1 })
  expect(found.get('becomes a link')?.mode).toEqual({ old: '100644', new: '120000' })
  expect(found.get(textOfBytes(rawName))).toMatchObject({ status: 'added', additions: 1 })
  expect(diffs).toHaveLength(names.length + 3)
})

test('lines know their numbers, and where a file ends without a line end', () => {
  const lines = Array.from({ length: 30 }, (_, at) => `line ${at + 1}`)
  write('f', `${lines.join('\n')}`)
  git('add', '.')
  git('commit', '-qm', 'one')
  write('f', `${lines.with(1, 'changed\r').join('\n')}\n-- a\n\n`)
  git('add', '.')
  const [first, second] = readDiffs()[0]?.hunks ?? []
  // Context 1, delete 2, add 2, then context 3 to 5: five lines on both sides, with places 1 and 2
  // selectable.
  expect(first).toMatchObject({ oldStart: 1, oldLines: 5, newStart: 1, newLines: 5, selectableLines: [1, 2] })
  expect(first?.lines[2]).toMatchObject({ type: 'add', content: 'changed\r', oldLineNumber: null, newLineNumber: 2 })
  const ends = second?.lines.filter(({ type }) => type !== 'context')
  expect(ends).toMatchObject([
    { type: 'delete', content: 'line 30', oldLineNumber: 30, noTrailingNewLine: true },
    { type: 'add', content: 'line 30', newLineNumber: 30, noTrailingNewLine: false },
    { type: 'add', content: '-- a', newLineNumber: 31 },
    { type: 'add', content: '', newLineNumber: 32 },
  ])
})

test('a patch without its raw record says all that it knows', () => {
  const patch = 'diff --git "a/a\\303\\244" b/new\nsimilarity index 90%\nrename from "a\\303\\244"\nrename to new\n'
  expect(parseGitDiff(patch, { source: 'commit' })).toMatchObject({ path: 'new', oldPath: 'aä', status: 'renamed' })
  const binary = 'diff --git a/x.png b/x.png\nindex 12ab..0000 100644\nBinary files a/x.png and /dev/null differ\n'
  expect(parseGitDiff(binary, { source: 'commit' })).toMatchObject({
    kind: 'binary',
    index: { oldOid: '12ab', newOid: null },
  })
})

// In the second token the two backslashes belong together, so the quote behind them closes the
// name; in the third the last quote has a backslash of its own and closes nothing.
test.each([
  ['"tab\\there"', 'tab\there'],
  ['"\\303\\244\\\\"', 'ä\\'],
  ['"open \\"', 'open "'],
  ['"cut \\', 'cut '],
  ['plain"', 'plain"'],
])('the name %s is read as git wrote it', (token, name) => {
  expect(unquoteGitPathToken(token)).toBe(name)
})

test('names in a patch are written so that git reads them', () => {
  for (const name of ['a"b\\c\n\u0001é\udce9', 'plain ä']) expect(unquoteGitPathToken(quoteGitPath(name))).toBe(name)
  expect(parseDiffGit('diff --git a/x "b/\\303\\244"')).toEqual({ oldPath: 'x', path: 'ä' })
  expect(parseDiffGit('diff --git nonsense')).toEqual({ oldPath: null, path: null })
})
