/*
 * Runs the repository readers against real git repositories. Before each test a new `bench` is
 * started on a new database; the test shapes the working tree with `write`, `commit` and `git`,
 * then checks what `look` or `ask` answers. The order of the git commands matters, since each
 * expectation describes the index, the working tree and HEAD exactly as the lines above it left
 * them. Counts and line numbers in the expectations follow from the contents written, so a changed
 * fixture changes them too.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createTestDatabase } from '../../localDb/testing/testDatabase'
import { startReview, type TestReview } from './review.testing'

/**
 * Kept from before the tests, because one of them empties PATH and needs git again a few lines
 * later.
 */
const { PATH } = process.env

/**
 * Assigned anew for each test, so the helpers are taken out of it inside the tests. Taken at the
 * top level they would be read before any bench exists.
 */
let bench: TestReview
beforeEach(async () => {
  bench = await startReview(await createTestDatabase())
})
afterEach(() => bench.stop())

// One file can differ twice: HEAD against the index, and the index against the working tree.
// `both` is made to do so and has to show a different change on each side.
test('everything uncommitted is there, each side for itself', async () => {
  const { write, commit, git, root } = bench
  // The contents matter below: "gone\nline\n" is the two lines and ten bytes that its deletion
  // reports.
  for (const name of ['both', 'gone', 'moved', 'mode']) write(name, `${name}\nline\n`)
  commit()
  write('both', 'staged\nline\n')
  git('mv', 'moved', 'moved again')
  git('add', '-A')
  // Written after `git add`, so the index keeps "staged\nline\n". The staged side then replaces
  // only the first line and the unstaged side only the second.
  write('both', 'staged\nunstaged\n')
  fs.rmSync(path.join(root, 'gone'))
  fs.chmodSync(path.join(root, 'mode'), 0o755)
  // Quotes and a newline in the name would break any reading of git's output by lines or in its
  // quoted form. The content ends without a newline, and its last line must still count: two
  // additions.
  write('new "file"\n', 'one\ntwo')
  // Git stores a link as the text of its target, which has no newline at the end. This target lies
  // outside the repository.
  fs.symlinkSync('/etc/passwd', path.join(root, 'link out'))

  const { scope, status, diffs, summary } = await bench.look()
  expect(scope).toMatchObject({ repoRoot: fs.realpathSync(root), source: 'workingDir', branch: 'main' })
  expect(status).toMatchObject({ stagedCount: 2, unstagedCount: 5, untrackedCount: 2, writeDisabledReasons: [] })
  // Two staged and five unstaged files make six, not seven, as `both` is counted once.
  expect(summary).toMatchObject({ totalFiles: 6, dirty: true })
  expect(diffs.staged).toMatchObject([
    { path: 'both', status: 'modified', additions: 1, deletions: 1 },
    { path: 'moved again', oldPath: 'moved', status: 'renamed' },
  ])
  const unstaged = new Map(diffs.unstaged.map((diff) => [diff.path, diff]))
  // The first line is context here, because the index already holds it; then "line" is deleted and
  // "unstaged" added.
  expect(unstaged.get('both')?.hunks[0]?.lines.map(({ content }) => content)).toEqual(['staged', 'line', 'unstaged'])
  expect(unstaged.get('gone')).toMatchObject({ status: 'deleted', deletions: 2, size: 10 })
  expect(unstaged.get('mode')).toMatchObject({ mode: { old: '100644', new: '100755' }, hunks: [] })
  expect(unstaged.get('new "file"\n')).toMatchObject({ status: 'untracked', additions: 2, mode: { new: '100644' } })
  // Never what lies at the other end.
  expect(unstaged.get('link out')?.hunks[0]?.lines).toMatchObject([{ content: '/etc/passwd', noTrailingNewLine: true }])
})

// Three states in which HEAD is not simply a branch with commits. They build on each other within
// one repository, so the steps can't be reordered.
test('a repository before its first commit, with a detached head, and in the middle of a rebase', async () => {
  const { write, git, commit, look } = bench
  write('f', 'one\n')
  git('add', '.')
  // Without a commit there is no HEAD to compare with, so a staged file has to count as added as a
  // whole.
  expect(await look()).toMatchObject({
    scope: { branch: 'main' },
    status: { snapshot: { headOid: null }, stagedCount: 1 },
    diffs: { staged: [{ path: 'f', status: 'added', additions: 1 }] },
  })
  commit()
  git('checkout', '-q', '--detach')
  expect((await look()).scope.branch).toBeNull()
  git('checkout', '-q', '-b', 'side')
  write('f', 'theirs\n')
  commit()
  git('checkout', '-q', 'main')
  write('f', 'ours\n')
  commit()
  // Both branches changed the only line of `f`, so the rebase stops at a conflict and git exits
  // with an error. The throw is expected, and the unfinished rebase it leaves behind is what the
  // next look is about.
  expect(() => git('rebase', 'side')).toThrow()
  const { status, diffs } = await look()
  expect(status).toMatchObject({ inProgress: ['rebase'], unmergedCount: 1 })
  expect(status?.writeDisabledReasons).toEqual(['unmerged', 'in-progress'])
  expect(diffs.unstaged).toMatchObject([{ path: 'f', hasConflict: true }])
  // The conflict markers exist only in the working tree, so they appear as added lines against our
  // side of the merge.
  expect(diffs.unstaged[0]?.rawPatch).toContain('+<<<<<<<')
})

test('settings that change how git speaks change nothing here', async () => {
  const { write, commit, git, home, look } = bench
  write('a b', 'one\n\ntwo\n')
  commit()
  // Leaves a file named `ran` behind when it is started. It is configured both as external diff
  // and as file system monitor, so the absence of that file at the end shows that neither was run.
  const program = path.join(home, 'program')
  fs.writeFileSync(program, `#!/bin/sh\ntouch '${home}/ran'\n`, { mode: 0o755 })
  // Each of these alters what git prints or which programs it starts. `diff.context` 0, for one,
  // would take away the two context lines expected below, and `diff.suppressBlankEmpty` would
  // strip the leading space from the empty one.
  const settings = {
    'diff.noprefix': 'true',
    'diff.mnemonicPrefix': 'true',
    'diff.external': program,
    'diff.context': '0',
    'diff.suppressBlankEmpty': 'true',
    'color.ui': 'always',
    'core.fsmonitor': program,
    'core.quotePath': 'false',
    'status.relativePaths': 'true',
    'log.showSignature': 'true',
  }
  for (const [name, value] of Object.entries(settings)) git('config', name, value)
  write('a b', 'one\n\nzwei\n')
  const { diffs } = await look()
  expect(diffs.unstaged[0]).toMatchObject({ path: 'a b', additions: 1, deletions: 1 })
  expect(diffs.unstaged[0]?.hunks[0]?.lines.map(({ type }) => type)).toEqual(['context', 'context', 'delete', 'add'])
  expect(fs.existsSync(path.join(home, 'ran'))).toBe(false)
})

test('what is no text is named, not shown; hidden white space hides its files', async () => {
  const { write, commit, look, git, root, ask, channels } = bench
  write('spaces', 'a b\nc\n')
  // The zero byte makes git take the file for binary. `merged.lock` below is plain text, and only
  // the `merge=binary` attribute sets it apart.
  write('picture.png', Buffer.from([0, 1, 2]))
  write('merged.lock', 'one\n')
  write('.gitattributes', '*.lock merge=binary\n')
  commit()
  fs.mkdirSync(path.join(root, 'nested'))
  // A repository inside the repository, with a commit of its own. It is expected as the single
  // entry `nested/`, not as the files within.
  git('init', '-q', 'nested')
  git('-c', 'user.name=a', '-C', 'nested', 'commit', '-q', '--allow-empty', '-m', 'own')
  write('spaces', 'a  b\nc\n')
  write('picture.png', Buffer.from([0, 1, 3]))
  write('merged.lock', 'two\n')
  // One line of 300,000 bytes, above the 262,144 that a line may have.
  write('long', `${'x'.repeat(300_000)}\n`)
  // `spaces` is missing from the expected list, since only white space changed in it.
  const { diffs } = await look(true)
  expect(diffs.unstaged.map(({ path, kind, error }) => [path, kind, error])).toEqual([
    ['long', 'too-large', 'File is too large to render (a line of more than 262144 bytes)'],
    ['merged.lock', 'binary', 'Binary file'],
    ['nested/', 'submodule', 'Submodule diff is not rendered in M1'],
    ['picture.png', 'binary', 'Binary file'],
  ])
  // Asked for by name, the same file still gives a diff, though one without hunks: the file is
  // found among the changes whatever happens to white space, and only its patch comes out empty.
  const file = { sessionId: 's1', source: 'unstaged', path: 'spaces' } as const
  expect((await ask(channels.fileDiff, { ...file, ignoreWhitespace: true })).diff).toMatchObject({
    kind: 'text',
    hunks: [],
  })
  expect((await ask(channels.fileDiff, file)).diff).toMatchObject({ additions: 1, deletions: 1 })
})

test('a file that git can’t read keeps no other from being shown', async () => {
  const { write, commit, git, look, root } = bench
  write('damaged', 'one\n')
  write('whole', 'two\n')
  commit()
  // A loose object lies in a folder named after the first two digits of its hash, in a file named
  // after the rest. Removing it leaves the commit and the index pointing at content that git can
  // no longer load.
  const oid = git('rev-parse', 'HEAD:damaged').trim()
  fs.rmSync(path.join(root, '.git/objects', oid.slice(0, 2), oid.slice(2)), { force: true })
  for (const name of ['damaged', 'whole', 'new']) write(name, 'changed\n')
  expect((await look()).diffs.unstaged).toMatchObject([
    { path: 'damaged', kind: 'unrenderable', error: expect.stringContaining(oid) },
    { path: 'new', additions: 1 },
    { path: 'whole', additions: 1, deletions: 1 },
  ])
})

test('thousands of changes come as a list, and any of them can be looked at', async () => {
  const { write, commit, look, ask, channels } = bench
  // 4999 files spread over 50 folders; `long` makes it 5000.
  const names = Array.from({ length: 4999 }, (_, at) => `folder ${at % 50}/file ${at}`)
  const lines = Array.from({ length: 100_000 }, (_, at) => `line ${at}`)
  for (const name of names) write(name, 'one\n')
  write('long', lines.join('\n'))
  commit()
  for (const name of names) write(name, 'two\n')
  write('long', lines.with(50_000, 'changed').join('\n'))
  const { diffs, status } = await look()
  expect(status?.unstagedCount).toBe(5000)
  // Past the limit on files the list of diffs stays empty and `capped` carries names and totals
  // instead. Every file has one line deleted and one added, which makes 10,000 changed lines.
  expect(diffs).toMatchObject({
    unstaged: [],
    capped: {
      unstaged: { reason: 'more than 200 changed files', stats: { fileCount: 5000, totalChangedLines: 10_000 } },
    },
  })
  expect(diffs.capped.unstaged?.files).toHaveLength(5000)
  const { diff } = await ask(channels.fileDiff, { sessionId: 's1', source: 'unstaged', path: 'long' })
  expect(diff).toMatchObject({ kind: 'text', hunks: [{ oldStart: 49_998 }] })
  // Now every line differs, so even this single file goes beyond the limit on changed lines and is
  // refused by that, not by the number of files.
  write('long', lines.map((line) => `${line}!`).join('\n'))
  const rewritten = await ask(channels.fileDiff, { sessionId: 's1', source: 'unstaged', path: 'long' })
  expect(rewritten.diff).toMatchObject({ kind: 'too-large', error: expect.stringContaining('8000 changed lines') })
})

test('the review follows the agent, as far as there is a repository', async () => {
  const { root, home, git, agentUsed, look } = bench
  // The space and the apostrophe check that the quoted folder is taken out of the shell command
  // whole.
  const elsewhere = path.join(home, "it's elsewhere")
  git('init', '-q', elsewhere)
  await agentUsed('Bash', { command: `cd "${elsewhere}" && make` }, 1000)
  await agentUsed('Read', { file_path: path.join(root, 'f') }, 2000)
  // The later read of a file in `root` doesn't bring the scope back from the folder of the `cd`.
  expect((await look()).scope).toMatchObject({ repoRoot: fs.realpathSync(elsewhere), source: 'telemetry' })
  // This file belongs to no repository, so the scope falls back to the working directory.
  await agentUsed('Write', { file_path: path.join(home, 'notes.txt') }, 3000)
  expect((await look()).scope).toMatchObject({ repoRoot: fs.realpathSync(root), source: 'workingDir' })
})

test('without a repository it says why', async () => {
  const { root, look, commit, write, git, home, ask, channels } = bench
  write('f', 'one\n')
  commit()
  const linked = path.join(home, 'linked')
  // Git names the new branch after the last part of the path, hence `linked` below.
  git('worktree', 'add', '-q', linked)
  await bench.agentUsed('Edit', { file_path: path.join(linked, 'f') })
  expect((await look()).scope.branch).toBe('linked')
  vi.stubEnv('PATH', '')
  expect((await look()).scope.disabledReason).toBe('git-unavailable')
  vi.stubEnv('PATH', PATH)
  // The linked worktree keeps its data in this folder as well, so removing it leaves neither
  // directory a repository.
  fs.rmSync(path.join(root, '.git'), { recursive: true })
  expect(await look()).toMatchObject({ scope: { disabledReason: 'non-git' }, status: null, diffs: { unstaged: [] } })
  fs.rmSync(root, { recursive: true })
  fs.rmSync(linked, { recursive: true })
  expect((await look()).scope.disabledReason).toBe('no-directory')
  expect((await ask(channels.data, { sessionId: 'nobody' })).scope.disabledReason).toBe('no-session')
})

test('a branch is compared with where it left its base, a commit with what came before', async () => {
  const { write, commit, git, ask, channels, home } = bench
  write('f', 'one\n')
  commit('first')
  const first = git('rev-parse', 'HEAD').trim()
  git('init', '-q', '--bare', path.join(home, 'remote'))
  git('remote', 'add', 'origin', path.join(home, 'remote'))
  git('push', '-q', 'origin', 'main')
  // Records which branch the remote calls its default; that is what makes `origin/main` the
  // `remote-default` candidate.
  git('remote', 'set-head', 'origin', 'main')
  // Here `main` and its base are the same commit, so no commits are its own and the latest ones
  // are listed instead.
  const onMain = await ask(channels.branchCommits, { sessionId: 's1' })
  expect(onMain.commits).toMatchObject([{ subject: 'first' }])
  git('checkout', '-q', '-b', 'feature')
  write('g', 'two\n')
  commit('second "quoted"')
  git('checkout', '-q', 'main')
  // The base moves on after `feature` has left it. `later` must not appear in the branch diff,
  // which starts at the merge base `first` and not at the tip of `origin/main`.
  write('later', 'on the base\n')
  commit('third')
  git('push', '-q', 'origin', 'main')
  git('checkout', '-q', 'feature')

  const branch = await ask(channels.branchDiff, { sessionId: 's1' })
  expect(branch).toMatchObject({ baseRef: 'origin/main', mergeBaseOid: first, warning: null, diffs: [{ path: 'g' }] })
  expect(branch.diffs[0]?.id).toBe('branch:origin/main:g')
  expect(branch.candidates.map(({ refName, kind }) => [refName, kind])).toEqual([
    ['origin/main', 'remote-default'],
    ['main', 'local'],
  ])
  // An unknown base is answered with a warning; the request itself doesn't fail.
  const missing = await ask(channels.branchDiff, { sessionId: 's1', baseRef: 'nowhere' })
  expect(missing.warning).toMatchObject({ code: 'base-missing', requestedBaseRef: 'nowhere' })
  const { commits } = await ask(channels.branchCommits, { sessionId: 's1' })
  expect(commits).toMatchObject([{ subject: 'second "quoted"' }])

  // The first commit has no parent, so all it holds is added.
  const root = await ask(channels.commitDiff, { sessionId: 's1', oid: first })
  expect(root.diffs).toMatchObject([{ id: 'commit:f', status: 'added', additions: 1 }])
  const one = { sessionId: 's1', source: 'commit', commitOid: commits[0]?.oid ?? '', path: 'g' } as const
  expect((await ask(channels.fileDiff, one)).diff).toMatchObject({ path: 'g', additions: 1 })
})

// `HEAD` would mean something to git and `--output=x` would be read as an option, so both have to
// be refused by their form.
test.each([
  [{ source: 'commit', path: 'f' }, 'commitOid is required for commit file diff'],
  [{ source: 'commit', path: 'f', commitOid: 'HEAD' }, 'commitOid must be a commit hash'],
  [{ source: 'branch', path: 'f', branchBaseRef: '--output=x' }, 'branchBaseRef is invalid'],
  [{ source: 'unstaged', path: '../f' }, 'path must be a path within the repository'],
  [{ source: 'unstaged', path: '.git/config' }, 'path must be a path within the repository'],
])('a request for %o is refused', async (request, text) => {
  // The cast lets incomplete requests past the type checker, so that the check at run time is what
  // refuses them.
  const payload = { sessionId: 's1', ...request } as Parameters<typeof bench.ask>[1]
  await expect(bench.ask(bench.channels.fileDiff, payload)).rejects.toThrow(text)
})
