/*
 * Runs staging, unstaging and discarding through the review's channels and checks the outcome in
 * git's index and in the files themselves. Every test gets its own bench, which is stopped
 * afterwards. A test usually writes and commits files, changes them, looks at the review and sends
 * back what it saw together with the targets. The two helpers look immediately before they act, so
 * their requests are fresh. Tests about stale requests look first, change something, and only then
 * ask.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { ReviewFileAction, ReviewFileTarget } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestDatabase } from '../../localDb/testing/testDatabase'
import { startReview, type TestReview } from './review.testing'

let bench: TestReview
beforeEach(async () => {
  bench = await startReview(await createTestDatabase())
})
afterEach(() => bench.stop())

/**
 * The side to look up follows the action: only unstaging names staged changes. Because it looks
 * anew on each call, it can't be used to send a stale request.
 */
async function change(action: ReviewFileAction, ...names: readonly string[]) {
  const { seen, staged, unstaged } = await bench.see()
  const targets = names.map(action === 'unstage' ? staged : unstaged)
  return bench.ask(bench.channels.stageFiles, { sessionId: 's1', seen, action, targets })
}

/**
 * Hunk indices count within the side that the action looks at, so the same hunk can have another
 * index once others are staged. Without line indices the property is left out and the whole hunk
 * is meant.
 */
async function changeHunk(action: ReviewFileAction, name: string, hunkIndex: number, lineIndices?: readonly number[]) {
  const { seen, staged, unstaged } = await bench.see()
  const diff: ReviewFileTarget = (action === 'unstage' ? staged : unstaged)(name)
  const lines = lineIndices && { lineIndices }
  return bench.ask(bench.channels.stageHunk, { sessionId: 's1', seen, action, diff, hunkIndex, ...lines })
}

const indexed = (name: string) => bench.git('cat-file', 'blob', `:${name}`)
/**
 * With -z git prints names raw, without quoting, and ends each with NUL; the filter drops the
 * empty piece after the last one.
 */
const staged = () => bench.git('diff', '--cached', '--name-only', '-z').split('\0').filter(Boolean)

/**
 * Each name would go wrong if handed to git carelessly: the first two are patterns that match
 * every file, the third looks like an option, and the rest need quoting or exact blanks and bytes.
 */
const ODD_NAMES = [':(top)*', '*', '-rf', 'two\nlines', '"quoted" \\', ' blank ', 'ümläut']

test('only the files that were chosen are touched, whatever they are called', async () => {
  const { write, commit, read, root } = bench
  const raw = Buffer.concat([Buffer.from(`${root}/`), Buffer.from([0x62, 0xe9])])
  for (const name of [...ODD_NAMES, 'other']) write(name, 'old\n')
  fs.writeFileSync(raw, 'old\n')
  commit()
  for (const name of [...ODD_NAMES, 'other']) write(name, 'new\n')
  fs.writeFileSync(raw, 'new\n')
  for (const name of ['*', 'b\udce9']) {
    expect((await change('stage', name)).operation).toMatchObject({ succeeded: [name], failed: [] })
    // If "*" were taken as a pattern, all nine files would be staged here, not one.
    expect(staged()).toHaveLength(1)
    const { data } = await change('unstage', name)
    // Seven odd names, "other" and the raw one make nine changed files, all unstaged again.
    expect(data?.status).toMatchObject({ stagedCount: 0, unstagedCount: ODD_NAMES.length + 2 })
  }
  await change('discard', ...ODD_NAMES, 'b\udce9')
  // "other" wasn't named, so it has to keep its new content although patterns among the names
  // would match it.
  expect([...ODD_NAMES, 'other'].map(read)).toEqual([...ODD_NAMES.map(() => 'old\n'), 'new\n'])
  expect(fs.readFileSync(raw, 'utf8')).toBe('old\n')
})

test('what has changed since it was shown is left alone', async () => {
  const { write, commit, see, ask, channels, read } = bench
  write('f', 'one\n')
  write('g', 'one\n')
  commit()
  write('f', 'two\n')
  write('g', 'two\n')
  write('new', 'one\n')
  const { seen, unstaged } = await see()
  // The new content is as long as the old, so size alone can't reveal the change.
  write('f', 'six\n')
  write('new', 'six\n')
  const discard = (...names: readonly string[]) =>
    ask(channels.stageFiles, { sessionId: 's1', seen, action: 'discard', targets: names.map(unstaged) })
  // No target is fresh here, so the whole request is rejected. Further down, one fresh target is
  // enough to get a result that lists the stale one as failed.
  await expect(discard('f', 'new')).rejects.toThrow(/^\[STALE_DIFF\]/)
  const diff = unstaged('f')
  const hunk = ask(channels.stageHunk, { sessionId: 's1', seen, action: 'discard', diff, hunkIndex: 0 })
  await expect(hunk).rejects.toThrow(/^\[STALE_DIFF\]/)
  const { operation } = await discard('f', 'g')
  const failed = [{ path: 'f', error: 'rightSidebar.review.leftAlone.changed' }]
  expect(operation).toMatchObject({ succeeded: ['g'], failed, partial: true })
  expect(['f', 'g', 'new'].map(read)).toEqual(['six\n', 'one\n', 'six\n'])
})

test('nothing is written when the agent has gone to another repository', async () => {
  const { write, commit, see, ask, channels, git, home, agentUsed, read } = bench
  write('f', 'one\n')
  commit()
  // The clone has the same commit and then gets the same edit, so path and content match in both
  // places and only the repository tells them apart.
  git('clone', '-q', '.', path.join(home, 'other'))
  write('f', 'two\n')
  fs.writeFileSync(path.join(home, 'other/f'), 'two\n')
  const { seen, unstaged } = await see()
  await agentUsed('Bash', { command: `cd ${home}/other && ls` })
  const request = { sessionId: 's1', seen, targets: [unstaged('f')] } as const
  await expect(ask(channels.stageFiles, { ...request, action: 'discard' })).rejects.toThrow(/^\[STALE_DIFF\]/)
  await expect(ask(channels.discardLoss, request)).rejects.toThrow(/^\[STALE_DIFF\]/)
  expect([read('f'), fs.readFileSync(path.join(home, 'other/f'), 'utf8')]).toEqual(['two\n', 'two\n'])
})

test('discarding takes what was named and nothing beyond it', async () => {
  const { write, commit, git, root, home, exists, see, ask, channels } = bench
  write('f', 'one\n')
  commit()
  // Git lists an untracked repository as a single entry with a slash at its end, hence "nested/"
  // below. Its commit exists nowhere else, so removing the folder would lose it.
  git('init', '-q', 'nested')
  git('-c', 'user.name=a', '-C', 'nested', 'commit', '-q', '--allow-empty', '-m', 'unpushed')
  fs.mkdirSync(path.join(home, 'outside'))
  fs.writeFileSync(path.join(home, 'outside/kept'), 'kept\n')
  // The link leads to a folder outside the repository. Discarding has to remove the link and leave
  // the folder with its file.
  fs.symlinkSync(path.join(home, 'outside'), path.join(root, 'link'))
  write('notes', 'a\nb\n')
  const { seen, unstaged } = await see()
  const targets = ['link', 'nested/', 'notes'].map(unstaged)
  const loss = await ask(channels.discardLoss, { sessionId: 's1', seen, targets })
  // The nested repository is missing from the loss, since discarding it would be refused; the
  // remaining targets are then used for the discard itself.
  expect(loss.targets.map((target) => target.path)).toEqual(['link', 'notes'])
  expect(loss.files).toMatchObject([
    { path: 'link', status: 'untracked' },
    { path: 'notes', status: 'untracked', additions: 2 },
  ])
  await ask(channels.stageFiles, { sessionId: 's1', seen, action: 'discard', targets: loss.targets })
  expect([exists('notes'), fs.existsSync(path.join(home, 'outside/kept'))]).toEqual([false, true])
  // lstat looks at the link itself and not at the folder behind it.
  expect(() => fs.lstatSync(path.join(root, 'link'))).toThrow()

  for (const name of ['first', 'last']) write(name, 'one\n')
  // The refused entry stands in the middle to show that the files after it are still discarded.
  const { operation } = await change('discard', 'first', 'nested/', 'last')
  const failed = [{ path: 'nested/', error: 'rightSidebar.review.leftAlone.repository' }]
  expect(operation).toMatchObject({ succeeded: ['first', 'last'], failed, partial: true })
  expect(['first', 'nested/.git', 'last'].map(exists)).toEqual([false, true, false])
})

test('a deleted file never comes back over what has taken its place', async () => {
  const { write, commit, root, read, see, ask, channels } = bench
  // Three cases of a deleted file: a folder now stands at "config", the parent folder of
  // "tools/run" has become a file, and nothing has taken the place of "gone".
  for (const name of ['config', 'tools/run', 'gone']) write(name, 'one\n')
  commit()
  for (const name of ['config', 'tools', 'gone']) fs.rmSync(path.join(root, name), { recursive: true })
  write('config/notes', 'mine\n')
  write('tools', 'mine\n')
  const { seen, unstaged } = await see()
  const targets = ['config', 'tools/run', 'gone'].map(unstaged)
  expect((await ask(channels.discardLoss, { sessionId: 's1', seen, targets })).targets).toHaveLength(1)
  // Discarding by hunk must refuse as well, or it would be a way round the check made for whole
  // files.
  await expect(changeHunk('discard', 'config', 0)).rejects.toThrow('in the place of the file')
  const { operation } = await change('discard', 'config', 'tools/run', 'gone')
  const failed = ['config', 'tools/run'].map((name) => ({
    path: name,
    error: 'rightSidebar.review.leftAlone.replaced',
  }))
  expect(operation).toMatchObject({ succeeded: ['gone'], failed })
  expect(['config/notes', 'tools', 'gone'].map(read)).toEqual(['mine\n', 'mine\n', 'one\n'])
})

test('a submodule is staged as the commit that was shown, and never reset', async () => {
  const { write, commit, git, home, see, ask, channels, root } = bench
  write('f', 'one\n')
  commit()
  git('clone', '-q', '.', path.join(home, 'library'))
  git('submodule', '--quiet', 'add', path.join(home, 'library'), 'sub')
  commit()
  // This setting makes git commands descend into submodules by default, which could move the
  // submodule's own HEAD.
  git('config', 'submodule.recurse', 'true')
  git('-C', 'sub', 'commit', '-q', '--allow-empty', '-m', 'own')
  const { seen, unstaged } = await see()
  const stage = { sessionId: 's1', seen, action: 'stage', targets: [unstaged('sub')] } as const
  // A further commit after the look changes which commit would be staged, so the request is stale
  // although the path is the same.
  git('-C', 'sub', 'commit', '-q', '--allow-empty', '-m', 'another')
  await expect(ask(channels.stageFiles, stage)).rejects.toThrow(/^\[STALE_DIFF\]/)
  const head = git('-C', 'sub', 'rev-parse', 'HEAD')
  expect((await change('discard', 'sub')).operation.failed).toHaveLength(1)
  expect(git('-C', 'sub', 'rev-parse', 'HEAD')).toBe(head)
  await change('stage', 'sub')
  // For a submodule the index entry is a commit id, so it can be compared with the HEAD read
  // before.
  expect(git('rev-parse', ':sub')).toBe(head)
  expect(fs.existsSync(path.join(root, 'sub/f'))).toBe(true)
})

const LINES = Array.from({ length: 40 }, (_, at) => `line ${at + 1}`)
const text = (lines: readonly string[]) => `${lines.join('\n')}\n`

test('one hunk is staged, taken back and discarded without the others', async () => {
  const { write, commit, read } = bench
  write('f', text(LINES))
  commit()
  const first = LINES.with(1, 'changed 2')
  const both = first.with(35, 'changed 36')
  write('f', text(both))
  await changeHunk('stage', 'f', 1)
  expect(indexed('f')).toBe(text(LINES.with(35, 'changed 36')))
  // The index now differs from the commit in one hunk only, so what was hunk 1 of the unstaged
  // diff is hunk 0 of the staged one.
  await changeHunk('unstage', 'f', 0)
  expect(indexed('f')).toBe(text(LINES))
  expect(read('f')).toBe(text(both))
  await changeHunk('discard', 'f', 1)
  expect(read('f')).toBe(text(first))
})

test('a hunk finds its file, whatever it is called', async () => {
  const { write, commit } = bench
  // The name has blanks, quotes, a newline, a backslash and a non-ASCII letter, so the patch
  // header must quote it in git's way for apply to find the file.
  const name = ' "quoted" ü\n\\'
  write(name, text(LINES))
  commit()
  write(name, text(LINES.with(1, 'changed 2').with(35, 'changed 36')))
  await changeHunk('stage', name, 0)
  expect(indexed(name)).toBe(text(LINES.with(1, 'changed 2')))
})

test('new and moved files go back to where they came from', async () => {
  const { write, commit, git, exists, read } = bench
  write('first', 'one\n')
  git('add', 'first')
  expect((await change('unstage', 'first')).data?.status).toMatchObject({ stagedCount: 0, untrackedCount: 1 })
  write('announced', 'one\n')
  // With -N the index knows the name but no content. A restore would leave an empty file, so
  // discarding has to remove it.
  git('add', '-N', 'announced')
  await change('discard', 'announced')
  expect(exists('announced')).toBe(false)
  commit()
  git('mv', 'first', 'second')
  // Only the new name is given, yet the old one is reset too, because the target carries both
  // paths of the rename. What remains is a deletion and an untracked file.
  const { data } = await change('unstage', 'second')
  expect(data?.diffs.unstaged).toMatchObject([
    { path: 'first', status: 'deleted' },
    { path: 'second', status: 'untracked' },
  ])
  // Announcing the new name lets git pair it with the deleted one as an unstaged rename.
  // Discarding it brings "first" back and removes "second".
  git('add', '-N', 'second')
  await change('discard', 'second')
  expect([read('first'), exists('second')]).toEqual(['one\n', false])
})

test('bytes that are no UTF-8 are staged as they are', async () => {
  const { write, commit, git, root } = bench
  // In Latin-1 "é" is the single byte 0xE9, invalid as UTF-8. It stands in a context line here,
  // and the edit adds another such byte in a new line.
  write('f', Buffer.from('caf\xe9\nb\n', 'latin1'))
  commit()
  write('f', Buffer.from('caf\xe9\nna\xefve\n', 'latin1'))
  await changeHunk('stage', 'f', 0)
  // Equal object ids prove equal bytes; comparing decoded text could hide a replaced character.
  expect(git('rev-parse', ':f')).toBe(git('hash-object', path.join(root, 'f')))
})

test('some lines of a new file are taken away', async () => {
  bench.write('new', 'a\nb\nc\n')
  // Line indices count from 0, so 1 is "b".
  await changeHunk('discard', 'new', 0, [1])
  expect(bench.read('new')).toBe('a\nc\n')
})

test('some lines of a new file go into the index as git would store them', async () => {
  const { write, commit, git } = bench
  // The working file has CRLF while git stores LF, so chosen lines copied unconverted would put
  // wrong line ends into the index.
  write('.gitattributes', '* text eol=crlf\n')
  commit()
  write('new file', 'a\r\nb\r\nc\r\n')
  await changeHunk('stage', 'new file', 0, [0, 2])
  expect(indexed('new file')).toBe('a\nc\n')
  // One added line, the "b" that wasn't chosen, is all that is left; badly converted line ends
  // would show up as further changes.
  expect(git('diff', '--numstat').trim()).toBe('1\t0\tnew file')
})

test('files behind a filter, such as those of Git LFS, pass it in both directions', async () => {
  const { write, commit, git, read } = bench
  // The index holds each line with "stored " in front and the working file holds it without. A
  // patch made from stored text therefore doesn't fit the file on disk, and a discard has to
  // convert.
  git('config', '--global', 'filter.large.clean', 'sed "s/^/stored /"')
  git('config', '--global', 'filter.large.smudge', 'sed "s/^stored //"')
  git('config', '--global', 'filter.large.required', 'true')
  write('.gitattributes', '*.bin filter=large\n')
  write('a.bin', text(LINES))
  commit()
  write('a.bin', text(LINES.with(1, 'changed 2').with(35, 'changed 36')))
  await changeHunk('discard', 'a.bin', 1)
  expect(read('a.bin')).toBe(text(LINES.with(1, 'changed 2')))
  // The other hunk is gone, so staging this one brings index and file into line and nothing
  // remains unstaged.
  const { data } = await changeHunk('stage', 'a.bin', 0)
  expect(indexed('a.bin')).toContain('stored changed 2\n')
  expect(data?.status).toMatchObject({ stagedCount: 1, unstagedCount: 0 })
})

// Each row gives the committed text, the edited text and the index expected afterwards. In the
// first, only "c" to "C" is visible, so the new blanks in the other lines stay out of the index.
// In the last, the stored " b" has no newline; it gains one because "c" follows, but keeps its
// blank.
test.each<[string, string, string]>([
  ['if a\nb\nc\n', 'if  a\n  b\nC\n', 'if a\nb\nC\n'],
  // Wrapped in a block, whose lines all stand further in.
  ['a()\nfoo()\nb()\n', 'a()\nif (x) {\n  foo()\n}\nb()\n', 'a()\nif (x) {\nfoo()\n}\nb()\n'],
  ['a\n\ty\nb\n', 'a\n  y\n\ty\nb\n', 'a\n\ty\n\ty\nb\n'],
  ['a\n b', 'a\nb\nc', 'a\n b\nc'],
])('with white space hidden, from %j to %j the visible lines are staged: %j', async (before, after, expected) => {
  const { write, commit, see, ask, channels } = bench
  write('f', before)
  commit()
  write('f', after)
  // The request is built by hand because the helper has no way to hide white space.
  const { seen, unstaged } = await see()
  const request = { sessionId: 's1', seen, action: 'stage', diff: unstaged('f'), hunkIndex: 0 } as const
  await ask(channels.stageHunk, { ...request, ignoreWhitespace: true })
  expect(indexed('f')).toBe(expected)
})

test('a deleted file comes back with the chosen lines alone', async () => {
  const { write, commit, read, root } = bench
  // The last line has no newline and the file is made executable, so that both have to survive its
  // return.
  write('my script', 'a\nb\nc')
  fs.chmodSync(path.join(root, 'my script'), 0o755)
  commit()
  fs.rmSync(path.join(root, 'my script'))
  // All three lines are shown as deleted. Taking back 0 and 2 creates the file with "a" and "c",
  // still without a newline at the end.
  await changeHunk('discard', 'my script', 0, [0, 2])
  expect(read('my script')).toBe('a\nc')
  expect(fs.statSync(path.join(root, 'my script')).mode & 0o100).toBeTruthy()
  fs.rmSync(path.join(root, 'my script'))
  await change('stage', 'my script')
  // This time the deletion is staged, and only "b" returns to the index. It wasn't the last line,
  // so it has its newline.
  await changeHunk('unstage', 'my script', 0, [1])
  expect(indexed('my script')).toBe('b\n')
})

test('line ends that git stores differently stay when one hunk is discarded', async () => {
  const { write, commit, read } = bench
  write('.gitattributes', '* text=auto\n')
  const lines = (text: readonly string[]) => text.map((line, at) => line + (at === 20 ? '\n' : '\r\n')).join('')
  write('f', lines(LINES))
  commit()
  write('f', lines(LINES.with(1, 'changed 2').with(35, 'changed 36')))
  await changeHunk('discard', 'f', 0)
  expect(read('f')).toBe(lines(LINES.with(35, 'changed 36')))
})
