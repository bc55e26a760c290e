/*
 * Checks partial patches against git itself. Each case writes two texts, lets git compare them,
 * builds a patch from the chosen line indices and has git apply it. The resulting file is then
 * compared with the expected text.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { parseGitDiff } from '@marnu/maker-shared/diffs/parseGitDiff'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { type PatchBase, partialPatch } from './partialPatch'

let folder: string
beforeEach(() => {
  folder = makeTestDir()
})
afterEach(() => fs.rmSync(folder, { recursive: true, force: true }))

/** Puts the chosen lines on the old text, or takes them from the new one. */
function applyLines(before: string, after: string, base: PatchBase, lines: readonly number[]): string {
  const file = path.join(folder, 'f')
  fs.writeFileSync(path.join(folder, 'before'), before)
  fs.writeFileSync(file, after)
  const run = (args: readonly string[], input = '') =>
    execFileSync('git', args, { cwd: folder, input, env: { PATH: process.env.PATH, HOME: folder } }).toString()
  // With `--no-index` git exits with 1 when the files differ, which would make `execFileSync`
  // throw. The shell alias with `|| true` hides that.
  const output = run(['-c', `alias.d=!git diff --no-index before f || true`, 'd'])
  const patch = partialPatch(
    { ...parseGitDiff(output, { source: 'unstaged' }), path: 'f' },
    new Map([[0, new Set(lines)]]),
    base,
  )
  // The file still holds the new text here, which is what a reversed patch needs. A forward patch
  // needs the old one.
  if (base === 'old') fs.writeFileSync(file, before)
  run(['apply', ...(base === 'new' ? ['--reverse'] : []), '-'], patch ?? '')
  return fs.readFileSync(file, 'utf8')
}

// 0 "a", 1 "-b", 2 "-c", 3 "+B", 4 "+C", 5 "+D", 6 "e"
const BEFORE = 'a\nb\nc\ne\n'
const AFTER = 'a\nB\nC\nD\ne\n'

// In the first case "-b" becomes context, "+B" and "+D" are dropped, and only "c" is replaced by
// "C".
test.each<[string, string, PatchBase, readonly number[], string]>([
  [BEFORE, AFTER, 'old', [2, 4], 'a\nb\nC\ne\n'],
  [BEFORE, AFTER, 'old', [5], 'a\nb\nc\nD\ne\n'],
  [BEFORE, AFTER, 'new', [1, 3], 'a\nb\nC\nD\ne\n'],
  [BEFORE, AFTER, 'new', [5], 'a\nB\nC\ne\n'],
  [BEFORE, AFTER, 'new', [2], 'a\nc\nB\nC\nD\ne\n'],
  // Without a line end at the end of the file.
  ['a\nb', 'a\nb\nc', 'old', [3], 'a\nb\nc'],
  ['a\nb', 'a\nb\n', 'old', [1, 2], 'a\nb\n'],
  ['a', 'a\nb\nc', 'new', [2], 'a\nc'],
  ['a\nb\nc', 'a', 'new', [2], 'c\na'],
  ['a\r\nb\r\n', 'a\r\nc\r\n', 'old', [1, 2], 'a\r\nc\r\n'],
])('from %j to %j: on the %s side the lines %j give %j', (before, after, base, lines, expected) => {
  expect(applyLines(before, after, base, lines)).toBe(expected)
})
