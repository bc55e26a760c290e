/*
 * Checks that a worktree comes out whole, or leaves no trace, when the app's process dies while it
 * makes, puts away, restores or hands over one. Each test sets up a starting state in one folder;
 * killEverywhere copies it, lets a separate process run the step until it kills itself, and puts
 * the copy back for the next round. After each round the test starts a new manager on what is left
 * on disk and compares the result. Sessions are plain maps in memory here, so each start has to be
 * told where they stand.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { buildTestScript, makeTestDir, startScript, untilExit } from '../../foundation/testProcesses'
import { git, makeRepository, startManager, stateOf, write } from './worktrees.testing'

const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn(), fatal: vi.fn() }
const HOUR_MS = 3_600_000
/**
 * Holds the repository and the app's data and serves as HOME, so a copy of this one folder saves
 * the whole starting state.
 */
let home: string
let repo: string
let script: string

/** A host that ends, without a word, right before its n-th change of a file or run of git. */
const HOST = `
  import { writeFileSync } from 'node:fs'
  import fs from 'node:fs/promises'
  import childProcess from 'node:child_process'
  import { syncBuiltinESMExports } from 'node:module'
  import { startManager } from '../workspace/worktrees/worktrees.testing'
  const [data, repo, step, killAt] = process.argv.slice(2)
  let calls = 0
  let isCounting = false
  const count = (owner, name) => {
    const real = owner[name]
    owner[name] = (...args) => {
      if (isCounting && ++calls === Number(killAt)) process.kill(process.pid, 'SIGKILL')
      return real.apply(owner, args)
    }
  }
  for (const name of ['rename', 'rm', 'mkdir', 'open', 'copyFile', 'chmod']) count(fs, name)
  count(childProcess, 'spawn')
  syncBuiltinESMExports()
  const log = { debug() {}, info() {}, warn() {}, error() {}, fatal() {} }
  const worktree = repo + '/.marnu-worktrees/x'
  const sessions = { folders: new Map(step === 'create' ? [] : [['s1', worktree]]), putAway: new Set(step === 'archive' ? ['s1'] : []) }
  let time = Date.now()
  const manager = await startManager(data, sessions, log, () => time)
  sessions.folders.set = (id, folder) => writeFileSync(data + '/moved', folder)
  isCounting = true
  if (step === 'create') await manager.create({ sessionId: 's1', baseRepo: repo, name: 'x', sourceBranch: 'main' }, undefined)
  if (step === 'archive') {
    await manager.requestRecycle('s1')
    time += ${HOUR_MS}
    await manager.recycleNow()
  }
  if (step === 'restore') await manager.prepareSession('s1')
  if (step === 'handOver') await manager.handOver('s1')
  process.exit(0)
`

beforeEach(() => {
  home = fs.realpathSync(makeTestDir())
  // Set before the repository is made, so that git reads neither the machine's ~/.gitconfig nor
  // its system-wide settings.
  vi.stubEnv('HOME', home)
  vi.stubEnv('TMPDIR', home)
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1')
  repo = makeRepository(home)
  script = buildTestScript(home, HOST)
})
afterEach(() => {
  vi.unstubAllEnvs()
  fs.rmSync(home, { recursive: true, force: true })
})

/** Runs a step again and again on the same beginning, and ends its host a little later each time. */
async function killEverywhere(
  step: 'create' | 'archive' | 'restore' | 'handOver',
  check: (killAt: number) => Promise<void>,
) {
  const saved = `${home}.saved`
  execFileSync('cp', ['-a', home, saved])
  try {
    // Only a step that got through before its killAt-th counted call exits with 0; a killed
    // process has null as its code. With a stride of 13 the kills come at calls 1, 14, 27 and so
    // on.
    for (let killAt = 1, code: number | null = null; code !== 0; killAt += STRIDE) {
      fs.rmSync(home, { recursive: true })
      // Back to the very same path, because git notes absolute paths between a repository and its
      // worktrees.
      execFileSync('cp', ['-a', saved, home])
      code = await untilExit(startScript(script, path.join(home, 'data'), repo, step, String(killAt)))
      // This runs after the last, unkilled round too, so a check must also hold for a finished
      // step.
      await check(killAt)
    }
  } finally {
    fs.rmSync(saved, { recursive: true, force: true })
  }
}
/**
 * An odd stride makes killAt alternate between odd and even, and the archive test chooses its way
 * by that. With 1, every counted call gets its turn.
 */
const STRIDE = Number(process.env.KILL_STRIDE ?? 13)

const worktreeOf = () => path.join(repo, '.marnu-worktrees/x')

async function start(putAway: readonly string[] = [], folders: readonly [string, string][] = [['s1', worktreeOf()]]) {
  // An hour ahead, so that a worktree the killed process made counts as older than this manager,
  // which then doesn't wait a day for its session.
  let time = Date.now() + HOUR_MS
  const sessions = { folders: new Map(folders), putAway: new Set(putAway) }
  const manager = await startManager(path.join(home, 'data'), sessions, log, () => time)
  return { manager, sessions, later: () => (time += HOUR_MS) }
}

async function makeWorktree() {
  const { manager } = await start()
  await manager.create({ sessionId: 's1', baseRepo: repo, name: 'x', sourceBranch: 'main' }, undefined)
  await manager.prepareSession('s1')
  // The index and the disk get different contents for a.txt. The files written after git add stay
  // out of the index.
  write(worktreeOf(), 'a.txt', 'staged')
  git(worktreeOf(), 'add', '.')
  write(worktreeOf(), 'a.txt', 'changed')
  write(worktreeOf(), 'new', 'untracked')
  write(worktreeOf(), '.env', 'ignored')
  await manager.stop()
  return stateOf(worktreeOf())
}

test('a worktree that was being made is gone at the next start', async () => {
  await killEverywhere('create', async (killAt) => {
    const { manager } = await start([], [])
    const left = [git(repo, 'branch'), fs.existsSync(worktreeOf()), git(repo, 'worktree', 'list').split('\n').length]
    // The list of worktrees ends with a line break, so the main folder alone gives 2 parts, the
    // second one empty.
    expect([killAt, ...left]).toEqual([killAt, '* main\n', false, 2])
    await manager.stop()
  })
}, 600_000)

test('a worktree that was being put away comes back whole, at once or later', async () => {
  const before = await makeWorktree()
  await killEverywhere('archive', async (killAt) => {
    const { manager, sessions, later } = await start(['s1'])
    // After kills 1 and 27 the new manager first goes on putting the worktree away; after 14 the
    // session returns at once.
    if (killAt % 2) {
      later()
      await manager.recycleNow()
    }
    sessions.putAway.clear()
    await manager.prepareSession('s1')
    expect([killAt, stateOf(worktreeOf())]).toEqual([killAt, before])
    await manager.stop()
  })
}, 600_000)

test('a worktree that was being brought back is whole at the next start', async () => {
  const before = await makeWorktree()
  const { manager, later } = await start(['s1'])
  await manager.requestRecycle('s1')
  later()
  await manager.recycleNow()
  expect(fs.existsSync(worktreeOf())).toBe(false)
  await manager.stop()
  // Meanwhile somebody has saved a file there that he had open.
  write(worktreeOf(), 'new', 'UNTRACKED')
  // The file saved meanwhile must win over the archived one.
  const expected = { ...before, contents: before.contents.replace('untracked', 'UNTRACKED') }
  await killEverywhere('restore', async (killAt) => {
    const { manager } = await start()
    await manager.prepareSession('s1')
    expect([killAt, stateOf(worktreeOf())]).toEqual([killAt, expected])
    await manager.stop()
  })
}, 600_000)

test('a session that was moving to the main folder is there, or still where it was', async () => {
  await makeWorktree()
  fs.rmSync(path.join(worktreeOf(), 'b.txt'))
  write(worktreeOf(), 'deep/er.txt', 'committed')
  git(worktreeOf(), 'add', 'deep')
  // Naming the folder commits only that, so a.txt stays staged.
  git(worktreeOf(), 'commit', '-qm', 'work', 'deep')
  const before = stateOf(worktreeOf())
  const stateOfMain = () => ({
    branch: git(repo, 'branch', '--show-current'),
    status: git(repo, 'status', '--porcelain', '--ignored'),
    staged: git(repo, 'diff', '--cached'),
    file: fs.readFileSync(path.join(repo, 'a.txt'), 'utf8'),
    hasFolder: fs.existsSync(path.join(repo, 'deep')),
  })
  const mainBefore = stateOfMain()
  const { branch, staged } = before
  const status = expect.stringContaining('MM a.txt\n D b.txt\n?? new\n!! .env\n')
  const mainAfter = { branch, staged, status, file: 'changed', hasFolder: true }
  await killEverywhere('handOver', async (killAt) => {
    // The host writes this file in place of moving the session, so it tells on which side of the
    // move the kill came. The manager finishes the hand-over if the session is in the main folder,
    // and undoes it otherwise.
    const hasMoved = fs.existsSync(path.join(home, 'data/moved'))
    const { manager } = await start([], [['s1', hasMoved ? repo : worktreeOf()]])
    expect([killAt, stateOfMain()]).toEqual([killAt, hasMoved ? mainAfter : mainBefore])
    if (hasMoved) expect(await manager.listRecords()).toMatchObject([{ phase: 'requested' }])
    else expect([killAt, stateOf(worktreeOf())]).toEqual([killAt, before])
    await manager.stop()
  })
}, 600_000)
