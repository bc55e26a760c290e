/*
 * Checks the listing of files against real folders in a temporary place, once with git and once by
 * walking. Each test starts with an empty root, fills it through write and git, and compares the
 * sorted names. The last test replaces the clock to see how long a list is reused.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createFileLister, walkFiles } from './fileListing'

let root: string
beforeEach(() => {
  root = fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-files-'))
})
afterEach(() => fs.rmSync(root, { recursive: true, force: true }))

function write(...names: readonly string[]) {
  for (const name of names) {
    fs.mkdirSync(path.dirname(path.join(root, name)), { recursive: true })
    fs.writeFileSync(path.join(root, name), '')
  }
}

function git(folder: string, ...args: readonly string[]) {
  // With HOME in the test folder and the system's settings off, the git configuration of the
  // machine can't change the outcome.
  const env = { PATH: process.env.PATH, HOME: root, GIT_CONFIG_NOSYSTEM: '1' }
  // Git refuses to commit without a name and an address.
  const user = ['-c', 'user.name=a', '-c', 'user.email=a@b']
  execFileSync('git', [...user, ...args], { cwd: path.join(root, folder), env, stdio: 'ignore' })
}

const listed = async (folder = root) => [...(await createFileLister()(folder)).files].sort()

test('a repository names what is there, without what it ignores, and the repositories within it', async () => {
  write('.gitignore', 'src/ü ber.ts', 'src/gone.ts', 'dist/out.js', 'inner/a.ts', 'inner/dist/b.js')
  fs.writeFileSync(path.join(root, '.gitignore'), 'dist\n')
  git('', 'init')
  // As a repository of its own, inner isn't bound by the outer "dist" rule, which is why
  // inner/dist/b.js is expected below.
  git('inner', 'init')
  git('', 'add', '.gitignore', 'src')
  git('', 'commit', '-m', 'first')
  git('', 'worktree', 'add', 'copy')
  // The file is still in git's index but no longer on disk, so it must not be listed. new.ts is
  // the opposite case: untracked, yet expected.
  fs.rmSync(path.join(root, 'src/gone.ts'))
  write('new.ts')
  expect(await listed()).toEqual(['.gitignore', 'inner/a.ts', 'inner/dist/b.js', 'new.ts', 'src/ü ber.ts'])
  expect(await listed(path.join(root, 'src'))).toEqual(['ü ber.ts'])
  // Git has nothing to say about a folder that it ignores.
  expect(await listed(path.join(root, 'dist'))).toEqual(['out.js'])
})

test('other folders are walked: links are named but never followed, and what nobody wants is left out', async () => {
  write('work/a.ts', 'work/node_modules/x/index.js', 'work/deep/node_modules/y.js', 'work/deep/b.ts', 'secret/key')
  fs.symlinkSync(path.join(root, 'secret'), path.join(root, 'work/link'))
  expect(await listed(path.join(root, 'work'))).toEqual(['a.ts', 'deep/b.ts', 'link'])
  await expect(listed(path.join(root, 'missing'))).rejects.toThrow('ENOENT')
})

test('the nearest files are there when there are too many', async () => {
  write('a/b/c.ts', 'a/d.ts', 'e.ts')
  // The root yields e.ts and the folder a yields a/d.ts, which makes two. The bound is then
  // reached before a/b is read, so c.ts is missing and the list counts as truncated.
  const bounds = { maxFiles: 2, signal: new AbortController().signal }
  expect(await walkFiles(root, bounds)).toEqual({ files: ['e.ts', 'a/d.ts'], truncated: true })
})

test('a list lives for a moment', async () => {
  let time = 0
  const list = createFileLister(() => time)
  write('a')
  expect((await list(root)).files).toEqual(['a'])
  write('b')
  // The clock has not moved, so the list from before b was written comes back.
  expect((await list(root)).files).toEqual(['a'])
  time = 60_000
  expect((await list(root)).files).toHaveLength(2)
})
