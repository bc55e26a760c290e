/*
 * Runs joinBranches and compareCheckouts against real git repositories in a temporary home. Before
 * each test a repository and a second worktree on the branch "side" are made; both start at the
 * same commit, and the tests then let them drift apart with commit and write. An order records the
 * heads at the moment it is built, so it has to be built after the commits it should know of.
 * Refusals are checked twice: by the reason given, and by what is still in the folder afterwards.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { JoinOrder } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { makeTestDir } from '../../../foundation/testProcesses'
import { git, makeRepository, stateOf, write } from '../worktrees.testing'
import { compareCheckouts } from './checkouts'
import { joinBranches } from './joinBranches'

let home: string
let repo: string
let worktree: string

beforeEach(() => {
  // joinBranches looks for its folder by comparing path strings with those git lists, and git
  // lists resolved ones. A temporary folder behind a symbolic link would not be found.
  home = fs.realpathSync(makeTestDir())
  vi.stubEnv('HOME', home)
  // The checkout that a join works on is made in the system's temporary folder, so this keeps it
  // inside home, where the cleanup reaches it.
  vi.stubEnv('TMPDIR', home)
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1')
  repo = makeRepository(home)
  worktree = path.join(home, 'side')
  git(repo, 'worktree', 'add', '-q', '-b', 'side', worktree)
})
afterEach(() => {
  vi.unstubAllEnvs()
  fs.rmSync(home, { recursive: true, force: true })
})

function commit(folder: string, name: string, content: string): void {
  write(folder, name, content)
  git(folder, 'add', name)
  git(folder, 'commit', '-qm', `${name} in ${path.basename(folder)}`)
}

const headOf = (folder: string) => git(folder, 'rev-parse', 'HEAD').trim()
const idle = () => false

/**
 * The branch name is read from the source folder, while the target is given by its path alone.
 */
function order(kind: JoinOrder['kind'], into: string, source: string): JoinOrder {
  const from = git(source, 'branch', '--show-current').trim()
  return { kind, into, from, seen: { into: headOf(into), from: headOf(source) } }
}

test('a merge takes the other branch in and leaves alone what is not committed', async () => {
  commit(worktree, 'new.txt', 'new')
  commit(repo, 'a.txt', 'changed')
  write(repo, 'b.txt', 'mine')
  // Each side has one commit the other lacks, hence 1 and 1 for "side". The uncommitted entry of
  // "main" is b.txt.
  expect(await compareCheckouts(repo)).toMatchObject([
    { branch: 'main', path: repo, ahead: 0, behind: 0, uncommitted: 1 },
    { branch: 'side', path: worktree, ahead: 1, behind: 1, uncommitted: 0 },
  ])
  expect(await joinBranches(order('merge', repo, worktree), idle)).toEqual({ ok: true })
  expect(git(repo, 'log', '-1', '--format=%s')).toBe("Merge branch 'side' into main\n")
  expect(git(repo, 'status', '--porcelain')).toBe(' M b.txt\n')
  expect(fs.readFileSync(path.join(repo, 'new.txt'), 'utf8')).toBe('new')
})

test('a project is found whatever its folder is called', async () => {
  // The line break would cut the path in two if git's list were read line by line.
  const odd = path.join(home, 'two\nlines')
  fs.renameSync(repo, odd)
  // The worktree still points to the old place of the repository after the rename, and git would
  // not work in it.
  git(odd, 'worktree', 'repair', worktree)
  commit(worktree, 'new.txt', 'new')
  expect(await compareCheckouts(odd)).toMatchObject([
    { branch: 'main', path: odd },
    { branch: 'side', ahead: 1 },
  ])
  expect(await joinBranches(order('merge', odd, worktree), idle)).toEqual({ ok: true })
  expect(fs.readFileSync(path.join(odd, 'new.txt'), 'utf8')).toBe('new')
})

test('a rebase puts the own commits on top of the other branch', async () => {
  commit(worktree, 'new.txt', 'new')
  commit(repo, 'a.txt', 'changed')
  expect(await joinBranches(order('rebase', worktree, repo), idle)).toEqual({ ok: true })
  // Newest first: the commit of "side" now lies above the one it was put on, and no merge commit
  // appears.
  expect(git(worktree, 'log', '--format=%s')).toBe('new.txt in side\na.txt in my "project"\nfirst\n')
  expect([git(worktree, 'status', '--porcelain'), git(worktree, 'branch', '--show-current')]).toEqual(['', 'side\n'])
})

// The first two cases clash in a.txt on the checkout set aside. The third is turned down before
// that work begins, so its conflict in a.txt does not come up.
test.each<[string, JoinOrder['kind'], () => void, object]>([
  ['both changed a file', 'merge', () => {}, { reason: 'conflict', files: ['a.txt'] }],
  ['both changed a file', 'rebase', () => {}, { reason: 'conflict', files: ['a.txt'] }],
  ['a change is not committed', 'rebase', () => write(worktree, 'b.txt', 'mine'), { reason: 'changes' }],
])('when %s, a %s changes nothing', async (_, kind, prepare, refusal) => {
  commit(worktree, 'a.txt', 'theirs')
  commit(repo, 'a.txt', 'ours')
  prepare()
  const before = stateOf(worktree)
  expect(await joinBranches(order(kind, worktree, repo), idle)).toMatchObject({ ok: false, ...refusal })
  expect(stateOf(worktree)).toEqual(before)
  // The repository and "side" are the two; a third entry would be a checkout left over from the
  // attempt.
  expect(git(repo, 'worktree', 'list').trim().split('\n')).toHaveLength(2)
})

// b.txt is tracked and new.txt is not, and git words its refusal differently for the two, which
// gives the different reasons.
test.each([
  ['changes', 'b.txt'],
  ['files-in-the-way', 'new.txt'],
])('work that is not committed is never overwritten: %s', async (reason, name) => {
  commit(worktree, name, 'theirs')
  write(repo, name, 'mine')
  expect(await joinBranches(order('merge', repo, worktree), idle)).toMatchObject({ reason, files: [name] })
  expect(fs.readFileSync(path.join(repo, name), 'utf8')).toBe('mine')
})

// In the last case the other branch has a file where this folder has an ignored directory of the
// same name. The answer names the incoming file, not the notes that would be lost.
test.each<[JoinOrder['kind'], string, string]>([
  ['merge', '.env', '.env'],
  ['rebase', '.env', '.env'],
  ['merge', 'ignored', 'ignored/notes'],
])('a %s with %s leaves alone what git ignores in %s', async (kind, name, own) => {
  write(worktree, name, 'theirs')
  // Git refuses to add an ignored file without --force.
  git(worktree, 'add', '--force', name)
  git(worktree, 'commit', '-qm', 'theirs')
  commit(repo, 'new.txt', 'new')
  write(repo, own, 'mine')
  const head = headOf(repo)
  const refusal = { reason: 'files-in-the-way', files: [name] }
  expect(await joinBranches(order(kind, repo, worktree), idle)).toMatchObject(refusal)
  expect([fs.readFileSync(path.join(repo, own), 'utf8'), headOf(repo)]).toEqual(['mine', head])
  expect(git(repo, 'branch', '--show-current')).toBe('main\n')
})

test('nothing happens to a branch that has moved on, or where an agent works', async () => {
  commit(worktree, 'new.txt', 'new')
  const seen = order('merge', repo, worktree)
  // The heads still match at this point, so the order gets past the check for staleness and
  // reaches the one for agents.
  expect(await joinBranches(seen, (folder) => folder === repo)).toMatchObject({ reason: 'busy' })
  // This moves "side" on, while the order still holds its earlier head.
  commit(worktree, 'more.txt', 'more')
  expect(await joinBranches(seen, idle)).toMatchObject({ reason: 'stale' })
  expect(git(repo, 'log', '--format=%s')).toBe('first\n')
})
