/*
 * Runs real git against a fresh repository for each test, with home and configuration moved into a
 * temporary directory. The tests cover how failures are described, which environment git sees, how
 * runs end in spite of leftover processes, consent for repositories of another owner, and the
 * order of queued writes.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { connectRepositoryTrust, enqueueGitRepoWrite, GitExecError, gitExec } from './index'

let home: string
let repository: string

beforeEach(() => {
  home = makeTestDir()
  // The quote and the line break catch code that splits git's output into lines or puts a path
  // into a shell command unquoted.
  repository = path.join(home, "it's a\nrepository")
  fs.mkdirSync(repository)
  // Git finds its global configuration through these two, so the tests neither read nor change the
  // settings of whoever runs them.
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_CONFIG_HOME', home)
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1')
  execFileSync('git', ['init', '-q', repository])
})

afterEach(() => {
  vi.unstubAllEnvs()
  fs.rmSync(home, { recursive: true, force: true })
})

/**
 * Turns the expected rejection into a value to inspect; a run that succeeds fails the test.
 */
const failureOf = (run: Promise<unknown>) =>
  run.then(
    () => expect.unreachable('git should have failed'),
    (error: unknown) => error as GitExecError,
  )

test('a failure says what ran, how it ended and why', async () => {
  expect(await failureOf(gitExec(['rev-parse', 'HEAD~99'], repository))).toMatchObject({
    exitCode: 128,
    message: expect.stringMatching(/^git rev-parse HEAD~99 failed with exit code 128: fatal: /),
  })
  const noSuchFolder = await failureOf(gitExec(['status'], path.join(home, 'missing')))
  expect(noSuchFolder).toBeInstanceOf(GitExecError)
  // A missing working directory makes the spawn itself fail with ENOENT, so there is no exit code.
  expect(noSuchFolder).toMatchObject({ exitCode: undefined, cause: { code: 'ENOENT' } })
})

test('variables of another repository in the environment of the host change nothing', async () => {
  vi.stubEnv('GIT_DIR', path.join(home, 'elsewhere'))
  expect((await gitExec(['rev-parse', '--show-toplevel'], repository)).stdout).toContain("it's a\nrepository")
})

test('what a hook leaves running holds up no commit', async () => {
  const hook = path.join(repository, '.git/hooks/post-commit')
  // The background `sleep` inherits git's output streams and holds them open for 20 seconds.
  // Waiting for them to close would miss the 10 second bound below.
  fs.writeFileSync(hook, '#!/bin/sh\nsleep 20 &\n', { mode: 0o755 })
  const started = Date.now()
  await gitExec(['commit', '--allow-empty', '-m', 'quick'], repository, {
    extraEnv: { GIT_AUTHOR_NAME: 'a', GIT_AUTHOR_EMAIL: 'a@a', GIT_COMMITTER_NAME: 'a', GIT_COMMITTER_EMAIL: 'a@a' },
  })
  expect(Date.now() - started).toBeLessThan(10_000)
})

test('a run over its time is ended together with what it started', async () => {
  const pidFile = path.join(home, 'pid')
  // `$$` is the process id of the shell that git starts for the alias, a child that ending git
  // alone would leave running.
  const script = `echo $$ > '${pidFile}'; sleep 60`
  const error = await failureOf(gitExec(['-c', `alias.wait=!${script}`, 'wait'], repository, { timeoutMs: 500 }))
  expect(error.timedOut).toBe(true)
  const pid = Number(fs.readFileSync(pidFile, 'utf8'))
  // Signal 0 only checks whether the process exists; ESRCH means that it is gone.
  expect(() => process.kill(pid, 0)).toThrow('ESRCH')
})

test("another user's repository is opened only with consent, and is then listed once", async () => {
  // Git's own test switch: it treats the repository as owned by somebody else, without a second
  // user account.
  const asOther = { extraEnv: { GIT_TEST_ASSUME_DIFFERENT_OWNER: '1' } }
  const listed = () => gitExec(['config', '--global', '--null', '--get-all', 'safe.directory'], home)
  expect((await failureOf(gitExec(['status'], repository, asOther))).stderr).toContain('dubious ownership')
  // Git exits with an error when the key has no value, so this failure shows that nothing is
  // listed yet.
  await failureOf(listed())

  const asked: string[] = []
  let answer = false
  // `push` returns the new length, which is above 0, so `ask` records the folder and then gives
  // the current `answer`.
  const connect = () =>
    connectRepositoryTrust({ isOwn: async () => false, ask: async (folder) => asked.push(folder) > 0 && answer })
  let forget = connect()
  // Two refused runs but a single question: a refusal is remembered as long as this connection
  // lasts.
  for (const _ of [1, 2]) await failureOf(gitExec(['status'], repository, asOther))
  expect(asked).toEqual([repository])
  forget()
  answer = true
  forget = connect()
  for (const _ of [1, 2]) await gitExec(['status'], repository, asOther)
  forget()
  // With `--null` each value ends in a zero byte, so this matches exactly one entry, and the line
  // break in the path does no harm.
  expect((await listed()).stdout).toBe(`${repository}\0`)
})

test('writes to one repository run one after another, also after a failure', async () => {
  const seen: string[] = []
  let finishFirst = () => {}
  const first = enqueueGitRepoWrite('/a', async () => {
    await new Promise<void>((resolve) => {
      finishFirst = resolve
    })
    seen.push('first')
    throw new Error('no')
  })
  // This path normalizes to `/a`, so the write has to wait for the first one despite the different
  // spelling.
  const second = enqueueGitRepoWrite('/a/b/..', async () => seen.push('second'))
  await enqueueGitRepoWrite('/other', async () => seen.push('other'))
  // Relies on the first write having begun by now, as `finishFirst` does nothing before that. The
  // write to `/other` is already done, which shows that it did not wait.
  finishFirst()
  await expect(first).rejects.toThrow('no')
  await second
  expect(seen).toEqual(['other', 'first', 'second'])
})
