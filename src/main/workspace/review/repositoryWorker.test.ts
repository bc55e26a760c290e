/*
 * Runs the real worker, bundled into a temporary folder, against small git repositories made
 * there. One worker serves the tests, except the one that needs a crashing thread, so each test
 * leaves it able to open a new thread for the next. Hooks, faked timeouts and environment
 * variables bring about the states that are hard to reach: a commit that hangs, a limit of minutes
 * that runs out, and an owner that git does not accept.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import type { ReviewScope, ReviewSnapshot } from '@marnu/maker-shared/channels'
import { decodeMessage, encodeMessage } from '@marnu/maker-shared/wire'
import { build } from 'esbuild'
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { closeLogging, configureLogging } from '../../foundation/logger'
import { makeTestDir } from '../../foundation/testProcesses'
import { enqueueGitRepoWrite, repositoryPrograms, repositoryTrust } from '../git'
import { createRepositoryThread, type RepositoryWorker } from './repositoryWorker'
import { createReviewWrites } from './reviewWrites'

let folder: string
let worker: RepositoryWorker
let scope: ReviewScope

beforeAll(async () => {
  folder = fs.realpathSync(makeTestDir())
  // The worker opens `repository.js` in the folder it is given, so the bundle must have that name.
  // A CommonJS bundle has no `import.meta.dirname`, hence the replacement.
  await build({
    entryPoints: [path.resolve('src/workers/repository.ts')],
    outfile: path.join(folder, 'repository.js'),
    bundle: true,
    platform: 'node',
    format: 'cjs',
    define: { 'import.meta.dirname': '__dirname' },
  })
  repositoryPrograms.set(async () => true)
  scope = makeRepository('work')
  worker = createRepositoryThread(folder)
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
})
afterAll(() => {
  worker.dispose()
  fs.rmSync(folder, { recursive: true, force: true })
})

function makeRepository(name: string): ReviewScope {
  const repoRoot = path.join(folder, name)
  // The identity is set in the repository itself, since a commit fails on a machine where git
  // knows no user.
  execFileSync('git', ['init', '-q', repoRoot])
  execFileSync('git', ['config', 'user.name', 'T'], { cwd: repoRoot })
  execFileSync('git', ['config', 'user.email', 't@localhost'], { cwd: repoRoot })
  // This untracked file is the one change that the tests count on: one file, one added line. Its
  // name is not ASCII, so it also shows that paths come through unescaped.
  fs.writeFileSync(path.join(repoRoot, 'ü'), 'one\n')
  const aheadBehind = { ahead: 0, behind: 0, upstream: null }
  return {
    repoRoot,
    disabledReason: null,
    disabledMessage: null,
    source: 'workingDir',
    branch: null,
    aheadBehind,
    hasPushTarget: false,
  }
}

test('a page reads what the thread has made for it, and the host what it asked for itself', async () => {
  const [forPage, own] = await Promise.all([
    worker.askForPage('data', scope, 's1', {}),
    worker.ask('data', scope, 's1', {}),
  ])
  expect(own.diffs.unstaged).toMatchObject([{ path: 'ü', additions: 1 }])
  // The page's answer may still be encoded JSON. Only after a trip through the wire format can it
  // be compared with the host's plain object.
  expect(decodeMessage(encodeMessage([forPage]))).toEqual([own])
})

test('a refusal keeps its code; without the thread nobody waits for ever', async () => {
  const seen: ReviewSnapshot = { repoRoot: '/elsewhere', branch: null, headOid: null, staged: '', changed: '' }
  // The root differs from that of the scope, so `write` refuses before it reads any status. What
  // counts is that the code survives the way out of the thread.
  await expect(worker.ask('planPush', scope, seen)).rejects.toMatchObject({ code: 'STALE_DIFF', message: /refresh/ })
  const lost = worker.ask('data', scope, 's1', {})
  worker.dispose()
  await expect(lost).rejects.toThrow('has ended')
  // After `dispose` the next request opens a new thread, which the later tests rely on too.
  expect(await worker.ask('data', scope, 's1', {})).toMatchObject({ summary: { totalFiles: 1 } })
})

test('whoever waits for a thread that crashes hears that git may have finished', async () => {
  const broken = path.join(folder, 'broken')
  fs.mkdirSync(broken)
  const crash = "require('worker_threads').parentPort.once('message', () => { throw new Error('out of memory') })"
  fs.writeFileSync(path.join(broken, 'repository.js'), crash)
  const lost = createRepositoryThread(broken)
  // The second request must fail like the first, not hang on a thread that is gone.
  for (const _ of ['first', 'next']) {
    await expect(lost.ask('data', scope, 's1', {})).rejects.toThrow('git may have finished')
  }
})

test('a repository that does not answer breaks off no work in another one, and nobody else writes there', async () => {
  // Only timeouts are faked, so that git and its hooks run in real time while the limit is moved
  // by hand.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const isThere = (name: string) => vi.waitFor(() => expect(fs.existsSync(path.join(folder, name))).toBe(true), 10_000)
  const commitIn = async (name: string) => {
    const place = makeRepository(name)
    // The hook reports that the commit has begun, then holds it until the test writes the `.go`
    // file. Git runs it at the root of the working tree, so `..` is the shared folder.
    const hook = `touch ../${name}.begun; until test -e ../${name}.go; do sleep 0.05; done`
    fs.writeFileSync(path.join(folder, name, '.git/hooks/pre-commit'), `#!/bin/sh\n${hook}`, { mode: 0o755 })
    const seen = (await worker.ask('data', place, 's1', {})).status?.snapshot
    if (!seen) throw new Error('there is nothing to commit')
    const writes = createReviewWrites(
      async () => place,
      worker,
      () => '',
    )
    return writes.commit('s1', seen, { message: name, includeUnstaged: true })
  }
  const stuck = expect(commitIn('stuck')).rejects.toThrow('does not answer')
  await isThere('stuck.begun')
  vi.advanceTimersByTime(5 * 60_000)
  const slow = commitIn('slow')
  await isThere('slow.begun')
  // The stuck commit has now waited 5 + 5 = 10 minutes and reaches the limit. The slow one, in the
  // same thread, has waited only 5 and must go on.
  vi.advanceTimersByTime(5 * 60_000)
  await stuck
  const stuckRoot = path.join(folder, 'stuck')
  // Had this run before the hung commit was over, `git log` would fail for want of any commit. Its
  // output proves that the queue waited, though the caller had long been told of the failure.
  const next = enqueueGitRepoWrite(stuckRoot, async () =>
    execFileSync('git', ['log', '--format=%s'], { cwd: stuckRoot, encoding: 'utf8', stdio: 'pipe' }),
  )
  for (const name of ['slow.go', 'stuck.go']) fs.writeFileSync(path.join(folder, name), '')
  expect(await slow).toMatchObject({ commitOid: expect.stringMatching(/^\w{40}$/) })
  expect(await next).toBe('stuck\n')
})

test('the user may take his time to trust a repository, and the log tells when git still refuses it', async () => {
  const place = makeRepository('foreign')
  const logsDir = path.join(folder, 'logs')
  configureLogging({ logsDir })
  vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1')
  // Git can't write its global configuration into a folder that doesn't exist, so the repository
  // stays refused even after the user trusts it.
  vi.stubEnv('GIT_CONFIG_GLOBAL', path.join(folder, 'missing/gitconfig'))
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  let answer = (_isTrusted: boolean) => {}
  const answered = new Promise<boolean>((resolve) => {
    answer = resolve
  })
  const isAsked = new Promise<void>((asked) => {
    const forget = repositoryTrust.set(() => {
      asked()
      return answered
    })
    onTestFinished(forget)
  })
  const refused = expect(worker.ask('data', place, 's1', {})).rejects.toThrow('dubious ownership')
  await isAsked
  // Fifteen minutes exceed the limit of ten, but a question is open, so the timer starts anew at
  // ten and would next fire at twenty. The request must therefore fail with git's own words.
  vi.advanceTimersByTime(15 * 60_000)
  answer(true)
  await refused
  vi.useRealTimers()
  await closeLogging()
  const [log = ''] = fs.readdirSync(logsDir).filter((name) => name.startsWith('main-'))
  expect(fs.readFileSync(path.join(logsDir, log), 'utf8')).toContain('safe.directory add failed')
})
