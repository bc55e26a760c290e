/*
 * Exercises committing and pushing through their channels with real git repositories, hooks and
 * bare remotes on disk. Each test starts from one commit named "first" on a new bench. Both
 * actions send the snapshot that the user saw, so tests either take a new one or keep an old one
 * on purpose to be refused. What counts is then read back with git, from the repository or the
 * remote.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import type { PushConfirmation, ReviewSnapshot } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { createTestDatabase } from '../../localDb/testing/testDatabase'
import { repositoryPrograms } from '../git'
import { startReview, type TestReview } from './review.testing'

let bench: TestReview
let forget: () => void
beforeEach(async () => {
  forget = repositoryPrograms.set(async ({ askedAbout }) => askedAbout && true)
  bench = await startReview(await createTestDatabase())
  bench.write('f', 'one\n')
  bench.commit('first')
})
afterEach(() => {
  forget()
  bench.stop()
})

const commit = (seen: ReviewSnapshot, message: string, includeUnstaged = false) =>
  bench.ask(bench.channels.commit, { sessionId: 's1', seen, message, includeUnstaged })

/**
 * Takes a new snapshot each time, so a refusal comes from the state of the remote and not from a
 * stale view.
 */
const push = async (confirmForce?: PushConfirmation) => {
  const { seen } = await bench.see()
  return bench.ask(bench.channels.push, { sessionId: 's1', seen, ...(confirmForce && { confirmForce }) })
}

/**
 * Git skips hooks that are not executable, hence the mode.
 */
const hook = (name: string, script: string) =>
  fs.writeFileSync(path.join(bench.root, '.git/hooks', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })

const head = () => bench.git('log', '-1', '--format=%B').trimEnd()

test('a commit holds what was staged and shown, with the message as it was written', async () => {
  const { write, git, see } = bench
  write('f', 'two\n')
  git('add', 'f')
  write('f', 'three\n')
  const before = await see()
  // Something staged after the snapshot was taken must stop the commit, as the user never saw it.
  write('more', 'staged by the agent\n')
  git('add', 'more')
  await expect(commit(before.seen, 'late')).rejects.toThrow(/^\[STALE_DIFF\]/)
  // Only the index forgets the file. It stays on disk untracked and makes the second unstaged
  // change below, next to the "three" in `f`.
  git('rm', '-q', '--cached', 'more')
  // The first line looks like a comment of git's message editor and the last like an option. Both
  // have to arrive as plain text.
  const { commitOid, data } = await commit((await see()).seen, '# 1 is no comment\n\n-m body')
  expect(git('rev-parse', 'HEAD').trim()).toBe(commitOid)
  expect([head(), git('show', 'HEAD:f')]).toEqual(['# 1 is no comment\n\n-m body', 'two\n'])
  expect(data?.status).toMatchObject({ stagedCount: 0, unstagedCount: 2 })
})

test('a commit counts though the repository can not be read after it', async () => {
  bench.write('f', 'two\n')
  // The hook runs when the commit already exists, so only the reading of the new state fails: the
  // id is returned and `data` is null.
  hook('post-commit', 'echo broken > .git/index')
  const { commitOid, data } = await commit((await bench.see()).seen, 'done', true)
  expect([commitOid, data]).toEqual([bench.git('rev-parse', 'HEAD').trim(), null])
})

test('committing everything leaves out repositories within, and a refusal leaves the index as it was', async () => {
  const { write, git, see } = bench
  write('f', 'staged\n')
  git('add', 'f')
  write('f', 'unstaged\n')
  write('new', 'new\n')
  git('init', '-q', 'nested')
  // A nested repository needs a commit of its own before git could add it as an entry, so its
  // absence from the tree below means that it was left out.
  git('-c', 'user.name=a', '-C', 'nested', 'commit', '-q', '--allow-empty', '-m', 'own')
  hook('pre-commit', 'echo "no tabs, please" >&2; exit 1')
  const { seen } = await see()
  await expect(commit(seen, 'all', true)).rejects.toThrow('[PRECONDITION_FAILED] no tabs, please')
  // The refused commit had taken in everything, yet the index holds "staged" for `f` again and
  // doesn't know `new`.
  expect([git('show', ':f'), git('ls-files')]).toEqual(['staged\n', 'f\n'])
  // Hooks work as they do in a terminal: patterns are patterns.
  hook('pre-commit', "! git diff --cached --quiet -- 'n*'")
  // `--quiet` exits with 1 when something differs, and `!` turns that into success. The hook
  // passes only if `n*` matches the staged `new`; taken literally it would match nothing and
  // refuse the commit.
  await commit((await see()).seen, 'all', true)
  expect(git('ls-tree', '-r', '--name-only', 'HEAD')).toBe('f\nnew\n')
})

test('while another git works in the repository nothing is forced', async () => {
  const { write, git, see, root } = bench
  write('f', 'two\n')
  git('add', 'f')
  const { seen } = await see()
  // Git creates this file while it writes the index and gives up if it is there. It must survive,
  // as it belongs to another process.
  write('.git/index.lock', '')
  await expect(commit(seen, 'message')).rejects.toThrow(/index\.lock/)
  expect(fs.existsSync(path.join(root, '.git/index.lock'))).toBe(true)
  expect(head()).toBe('first')
})

test('a branch that began at another one is pushed under its own name', async () => {
  const { write, git, home, see, ask, channels } = bench
  const { seen, data } = await see()
  await expect(ask(channels.push, { sessionId: 's1', seen })).rejects.toThrow(/^\[PUSH_NO_REMOTE\] no git remote/)
  expect(data.scope.hasPushTarget).toBe(false)
  const remote = path.join(home, 'remote')
  git('init', '-q', '--bare', remote)
  git('remote', 'add', 'origin', remote)
  expect(await push()).toMatchObject({ kind: 'pushed', aheadBehind: { ahead: 0, upstream: 'origin/main' } })
  // Starting at a remote branch makes git set `origin/main` as the upstream. A push that followed
  // it would land on `main`, so the scope reports no upstream for `feature`.
  git('checkout', '-q', '-b', 'feature', 'origin/main')
  write('f', 'two\n')
  bench.commit('second')
  expect((await see()).data.scope).toMatchObject({ aheadBehind: { upstream: null }, hasPushTarget: true })
  expect(await push()).toMatchObject({ kind: 'pushed', remoteRef: 'refs/heads/feature' })
  expect(git('-C', remote, 'log', '-1', '--format=%s', 'main')).toBe('first\n')
})

test('commits of others are lost only when the user has seen them', async () => {
  const { write, git, home } = bench
  const remote = path.join(home, 'remote')
  git('init', '-q', '--bare', remote)
  git('remote', 'add', 'origin', remote)
  await push()
  const colleague = path.join(home, 'colleague')
  git('clone', '-q', '-b', 'main', remote, colleague)
  const others = (subject: string) => {
    execFileSync('git', ['commit', '-q', '--allow-empty', '-m', subject], { cwd: colleague })
    execFileSync('git', ['push', '-q'], { cwd: colleague, stdio: 'pipe' })
  }
  // The local tracking ref doesn't know this commit yet, so the first push is tried and rejected,
  // and the fetch after it finds the one lost commit.
  others('theirs')
  write('f', 'two\n')
  bench.commit('ours')

  const asked = await push()
  if (asked.kind !== 'needs-force') throw new Error('pushed over the commits of others')
  expect(asked).toMatchObject({ lostCount: 1, lostCommits: [{ subject: 'theirs' }] })
  const { remoteRef, expectedOid } = asked
  // The tracking ref still equals the confirmed id, so only the remote can notice the change.
  // After the fetch below the local comparison fails before anything is pushed.
  others('theirs again')
  await expect(push({ remoteRef, expectedOid })).rejects.toThrow(/^\[PUSH_LEASE_EXPIRED\] remote changed/)
  git('fetch', '-q')
  await expect(push({ remoteRef, expectedOid })).rejects.toThrow(/^\[PUSH_LEASE_EXPIRED\] remote tracking ref changed/)
  // One commit ahead and two behind is known by now, so the question comes without trying a push.
  const again = await push()
  if (again.kind !== 'needs-force') throw new Error('pushed over the commits of others')
  expect(again.lostCount).toBe(2)
  expect(await push({ remoteRef, expectedOid: again.expectedOid })).toMatchObject({ kind: 'pushed' })
  expect(git('-C', remote, 'log', '-1', '--format=%s', 'main')).toBe('ours\n')
})

test('a branch without commits of its own never rewinds the remote', async () => {
  const { write, git, home } = bench
  const remote = path.join(home, 'remote')
  git('init', '-q', '--bare', remote)
  git('remote', 'add', 'origin', remote)
  write('f', 'two\n')
  bench.commit('second')
  await push()
  git('reset', '-q', '--hard', 'HEAD~1')
  const rewound = '[PRECONDITION_FAILED] local branch has no new commits to push; pushing would rewind the remote'
  await expect(push()).rejects.toThrow(rewound)
  const expectedOid = git('rev-parse', 'origin/main').trim()
  // Even a confirmation with the right id is refused, because with nothing ahead a forced push
  // could only remove commits.
  await expect(push({ remoteRef: 'refs/heads/main', expectedOid })).rejects.toThrow(rewound)
})
