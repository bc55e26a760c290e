/*
 * Checks previews and returns against real git repositories in a temporary home folder. Before
 * each test a project gets a commit, one file outside it and a `turn-start` savepoint; the test
 * then changes files as a turn would, takes the plan from `preview()` and hands it to
 * `returnToSavepoint`. Nothing may touch the files between those two steps, since a plan holds
 * only for the tree it was made from. The helpers read `root`, which is set anew for each test.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { createShadowSavepoint } from '.'
import { type BegunReturn, finishReturn, previewReturn, returnToSavepoint } from './returnToSavepoint'

const session = 's1'
let home: string
let root: string

beforeEach(async () => {
  home = fs.realpathSync(makeTestDir())
  // Git looks for `.gitconfig` here, so the filters that tests set with `--global` vanish with the
  // folder.
  vi.stubEnv('HOME', home)
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1')
  root = path.join(home, 'project')
  write('changed.txt', 'one')
  write('deleted.txt', 'kept')
  write('.gitignore', 'ignored.txt\n')
  git('init', '-q')
  git('add', '.')
  git('commit', '-qm', 'first')
  // Written after the commit, so that only the savepoint can give this content back.
  write('mine.txt', 'not committed')
  const meta = { kind: 'turn-start', anchor: 'turn' } as const
  await createShadowSavepoint(root, { sessionId: session, label: 'before', meta })
})
afterEach(() => {
  vi.unstubAllEnvs()
  fs.rmSync(home, { recursive: true, force: true })
})

const git = (...args: string[]) =>
  execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { cwd: root, encoding: 'utf8' })

function write(name: string, content: string): void {
  fs.mkdirSync(path.dirname(path.join(root, name)), { recursive: true })
  fs.writeFileSync(path.join(root, name), content)
}

/**
 * Maps each regular file to its text. Names that begin with `.git` are left out, and with them
 * `.gitignore` and `.gitattributes`. A leftover in `.marnu-return` would show up here and fail the
 * comparison.
 */
const files = () =>
  Object.fromEntries(
    fs
      .readdirSync(root, { recursive: true, encoding: 'utf8' })
      .filter((name) => !name.startsWith('.git') && fs.statSync(path.join(root, name)).isFile())
      .map((name) => [name, fs.readFileSync(path.join(root, name), 'utf8')]),
  )

async function preview() {
  const found = await previewReturn(root, session, 'turn')
  if (found.kind === 'none') throw new Error(found.reason)
  return found
}

test('the files go back to before the turn, committed or not, and forth again', async () => {
  const before = files()
  write('changed.txt', 'two')
  write('mine.txt', 'changed by the agent')
  fs.rmSync(path.join(root, 'deleted.txt'))
  // The turn commits its work, so HEAD no longer has the old files. The return must take them from
  // the savepoint and leave the history alone.
  git('add', '--all')
  git('commit', '-qm', 'work of the turn')
  write('new/folder/file.txt', 'new')
  const after = files()
  // `turns` in the plan comes from the labels of `turn-end` savepoints that are newer than the
  // target.
  await createShadowSavepoint(root, { sessionId: session, label: 'Renews the files', meta: { kind: 'turn-end' } })
  const plan = await preview()
  expect(plan).toMatchObject({
    turns: ['Renews the files'],
    restored: ['changed.txt', 'deleted.txt', 'mine.txt'],
    removed: ['new/folder/file.txt'],
    staying: [],
  })
  const result = await returnToSavepoint(root, session, plan)
  // `files()` lists no folders, so the second check is what shows that the emptied `new` is gone.
  expect([files(), fs.existsSync(path.join(root, 'new'))]).toEqual([before, false])
  // The return has put a `rollback-undo` savepoint on top, and labels are collected only from what
  // is newer than that: nothing.
  expect((await preview()).turns).toEqual([])
  expect(git('log', '--format=%s')).toBe('work of the turn\nfirst\n')
  if (result.kind !== 'done') throw new Error(result.reason)
  // `undo` names the savepoint of the files from before and the tree that lies there now, so it
  // passes the same checks as a plan from a preview.
  expect(await returnToSavepoint(root, session, result.undo)).toMatchObject({ kind: 'done' })
  expect(files()).toEqual(after)
})

test('a return that was cut off is ended, but for files that somebody has changed since', async () => {
  const before = files()
  for (const name of ['changed.txt', 'mine.txt', 'deleted.txt']) write(name, 'of the turn')
  write('new.txt', 'of the turn')
  let begun: BegunReturn | undefined
  // `note` runs after the undo savepoint is made and before the first file changes. An error
  // thrown there leaves the function with all files still as the turn left them.
  const cutOff = returnToSavepoint(root, session, await preview(), async (noted) => {
    begun = noted
    throw new Error('killed')
  })
  await expect(cutOff).rejects.toThrow('killed')
  if (!begun) throw new Error('nothing was noted')
  // These three writes imitate a crash halfway: one file is already back, one was edited by
  // somebody later, and one had only the first two letters of `kept` written in the unfinished
  // folder.
  write('changed.txt', before['changed.txt'] ?? '')
  write('mine.txt', 'written after the crash')
  write('.marnu-return/deleted.txt', 'ke')
  await finishReturn(begun)
  // `changed.txt` already matches the target. `mine.txt` differs from the savepoint in
  // `begun.before`, so it is left alone. `deleted.txt` and `new.txt` are still as the turn left
  // them, so one is restored and the other removed.
  expect(files()).toEqual({ ...before, 'mine.txt': 'written after the crash' })
})

test('files behind a filter, such as those of Git LFS, come back as their programs write them', async () => {
  // `one` is stored in the commit as `stored one`, and the smudge filter takes the word off again.
  // A file that came back without its filter would show it.
  git('config', '--global', 'filter.large.clean', 'sed "s/^/stored /"')
  git('config', '--global', 'filter.large.smudge', 'sed "s/^stored //"')
  git('config', '--global', 'filter.large.required', 'true')
  write('.gitattributes', '*.bin filter=large\n')
  for (const name of ['same.bin', 'changed.bin']) write(name, 'one\n')
  git('add', '.')
  git('commit', '-qm', 'large')
  write('changed.bin', 'not committed\n')
  const before = files()
  const meta = { kind: 'turn-start', anchor: 'turn' } as const
  // The savepoint from `beforeEach` has the same anchor. The list is searched from the newest, so
  // this one becomes the target.
  await createShadowSavepoint(root, { sessionId: session, label: 'before', meta })
  for (const name of ['same.bin', 'changed.bin']) write(name, 'of the turn\n')
  await returnToSavepoint(root, session, await preview())
  expect(files()).toEqual(before)
})

test('a file stays as it is until the other one is written as a whole', async () => {
  // While git asks for the new content, the filter copies what `slow.sh` holds at that moment to a
  // file beside the project.
  git('config', '--global', 'filter.slow.smudge', 'cat slow.sh > ../meanwhile; cat')
  write('.gitattributes', '*.sh filter=slow\n')
  write('slow.sh', 'one\n')
  fs.chmodSync(path.join(root, 'slow.sh'), 0o755)
  git('add', '.')
  git('commit', '-qm', 'slow')
  const meta = { kind: 'turn-start', anchor: 'turn' } as const
  await createShadowSavepoint(root, { sessionId: session, label: 'before', meta })
  // Writing over an existing file would keep its mode. Removing it first loses the executable bit,
  // which the return then has to bring back.
  fs.rmSync(path.join(root, 'slow.sh'))
  write('slow.sh', 'of the turn\n')
  await returnToSavepoint(root, session, await preview())
  // Had the file been emptied or removed before its new content was complete, the copy would not
  // hold the turn's text.
  expect(fs.readFileSync(path.join(home, 'meanwhile'), 'utf8')).toBe('of the turn\n')
  expect(files()['slow.sh']).toBe('one\n')
  expect(fs.statSync(path.join(root, 'slow.sh')).mode & 0o100).toBe(0o100)
})

async function keepNow(): Promise<void> {
  const meta = { kind: 'turn-start', anchor: 'turn' } as const
  await createShadowSavepoint(root, { sessionId: session, label: 'before', meta })
}

const at = (name: string) => path.join(root, name)
const elsewhere = () => fs.mkdirSync(path.join(home, 'elsewhere'), { recursive: true })

// Each row gives the path that the turn replaces, how it does so, and which files the plan must
// report as staying.
test.each([
  ['a folder by a file', 'docs', () => write('docs', 'x'), []],
  ['a folder by a link', 'docs', () => fs.symlinkSync('../elsewhere', at('docs')), []],
  ['a file by a folder', 'tool', () => write('tool/deep/run', 'x'), []],
  ['a folder that holds secrets by a file', 'safe', () => write('safe', 'x'), ['safe/.env']],
])('the turn has replaced %s, and going back and forth brings back both', async (_, name, replace, staying) => {
  elsewhere()
  write('docs/a.txt', 'committed')
  write('docs/deep/b.txt', 'committed')
  write('tool', 'committed')
  write('safe/.env', 'KEY=1')
  write('safe/c.txt', 'committed')
  git('add', '--all')
  git('commit', '-qm', 'second')
  // The folder now holds a file that differs from its commit, so checking out HEAD would not be
  // enough.
  write('docs/deep/b.txt', 'not committed')
  await keepNow()
  const before = files()
  fs.rmSync(at(name), { recursive: true })
  replace()
  const after = files()
  const plan = await preview()
  expect(plan.staying).toEqual(staying)
  const result = await returnToSavepoint(root, session, plan)
  // In the last row the deleted `safe/.env` is a changed secret, which no savepoint keeps, so
  // everything but that file returns.
  const { 'safe/.env': secret, ...kept } = before
  expect(files()).toEqual(staying.length > 0 ? kept : { ...kept, 'safe/.env': secret })
  if (result.kind !== 'done') throw new Error(result.reason)
  await returnToSavepoint(root, session, result.undo)
  expect(files()).toEqual(after)
})

test('line ends come back as they lay there, and secret files that have changed are named', async () => {
  write('.gitattributes', '* text=auto\n')
  write('server.pem', 'key')
  write('kept.pem', 'key')
  git('add', '.')
  git('commit', '-qm', 'second')
  write('run.txt', 'one\r\ntwo\r\n')
  write('committed.txt', 'one\r\n')
  await new Promise((resolve) => setTimeout(resolve, 1000)) // savepoints know their second
  await keepNow()
  const before = files()
  write('run.txt', 'other\n')
  fs.rmSync(at('server.pem'))
  // The file on disk stays `one\r\n`, but git now stores it with LF. The trees differ while the
  // file does not, so the plan must not list it.
  git('add', 'committed.txt')
  git('commit', '-qm', 'of the turn')
  const plan = await preview()
  expect([plan.restored, plan.removed, plan.staying]).toEqual([['run.txt'], [], ['server.pem']])
  await returnToSavepoint(root, session, plan)
  const { 'server.pem': _, ...others } = before
  expect(files()).toEqual(others)
})

test('line ends that git keeps in another way come back, too', async () => {
  write('.gitattributes', '* text=auto\n')
  // With `text=auto` all three files are committed as the same content, `one\ntwo\n`. The commit
  // alone cannot tell which of them had CRLF on disk.
  for (const name of ['windows.txt', 'deleted too.txt']) write(name, 'one\r\ntwo\r\n')
  write('unix.txt', 'one\ntwo\n')
  git('add', '.')
  git('commit', '-qm', 'second')
  await new Promise((resolve) => setTimeout(resolve, 1100)) // git knows what it has looked at by the second
  git('status')
  await keepNow()
  const before = files()
  for (const name of ['windows.txt', 'unix.txt']) write(name, 'of the turn\n')
  fs.rmSync(at('deleted too.txt'))
  await returnToSavepoint(root, session, await preview())
  expect(files()).toEqual(before)
})

test('a key that an older commit has brought along goes, and comes back with it', async () => {
  write('server.pem', 'key')
  git('add', '.')
  git('commit', '-qm', 'with a key')
  git('rm', '-q', 'server.pem')
  git('commit', '-qm', 'without')
  await keepNow()
  const before = files()
  git('checkout', '-q', 'HEAD~1')
  const after = files()
  const result = await returnToSavepoint(root, session, await preview())
  expect([Object.keys(after).includes('server.pem'), files()]).toEqual([true, before])
  if (result.kind !== 'done') throw new Error(result.reason)
  // The key is absent from the older savepoint but present in the commit that was checked out. The
  // way back finds it by comparing the undo savepoint with its `rollbackTarget`.
  await returnToSavepoint(root, session, result.undo)
  expect(files()).toEqual(after)
})

test('what no savepoint keeps is not overwritten', async () => {
  fs.rmSync(path.join(root, 'mine.txt'))
  write('.gitignore', 'mine.txt\n')
  write('mine.txt', 'ignored by now')
  fs.rmSync(path.join(root, 'deleted.txt'))
  write('deleted.txt/.env', 'SECRET=1')
  const plan = await preview()
  // `mine.txt` is ignored now, so its present text is in no savepoint. `deleted.txt` has become a
  // folder with a secret in it. Both places are occupied by something that would be lost.
  expect([plan.restored, plan.staying]).toEqual([['.gitignore'], ['deleted.txt', 'mine.txt', 'deleted.txt/.env']])
  await returnToSavepoint(root, session, plan)
  expect(files()).toMatchObject({ 'mine.txt': 'ignored by now', 'deleted.txt/.env': 'SECRET=1' })
})

test('nothing happens that was not shown', async () => {
  write('changed.txt', 'two')
  const plan = await preview()
  write('changed.txt', 'three')
  expect(await returnToSavepoint(root, session, plan)).toEqual({ kind: 'refused', reason: 'stale' })
  // The tree is up to date here, but the commit is not among the session's savepoints, and that
  // alone is enough to refuse.
  const foreign = { ...(await preview()), commit: git('rev-parse', 'HEAD').trim() }
  expect(await returnToSavepoint(root, session, foreign)).toEqual({ kind: 'refused', reason: 'stale' })
  expect(files()['changed.txt']).toBe('three')
  expect(await previewReturn(root, session, 'another turn')).toEqual({ kind: 'none', reason: 'missing' })
})
