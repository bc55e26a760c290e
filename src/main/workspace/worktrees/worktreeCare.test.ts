/*
 * Drives a real worktree manager against a git repository in a temporary home folder, and checks
 * what survives putting away, restoring, handing over and deleting. Before each test a fresh
 * repository and manager are made. The tests then play the rest of the app: they edit the shared
 * `sessions` collections to say which sessions are put away or deleted, and move `time` to let
 * days pass. Two tests need no manager: one calls the copying of local files directly, the other
 * the check whether a folder lies in a checkout.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { isInCheckout } from '../../foundation/checkouts'
import { makeTestDir } from '../../foundation/testProcesses'
import { createUnsavedTexts } from '../files/unsavedTexts'
import type { WorktreeManager } from './manager'
import { copyLocalFiles } from './worktreeFiles'
import { git, makeRepository, startManager, write } from './worktrees.testing'

const DAY_MS = 24 * 60 * 60_000
const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn(), fatal: vi.fn() }
const onNotice = vi.fn()
const sessions = { folders: new Map<string, string>(), putAway: new Set<string>(), deleted: new Set<string>() }
let home: string
let repo: string
let manager: WorktreeManager
let time: number

beforeEach(async () => {
  // The temporary folder may itself lie behind a link; with its real path, the paths that the
  // tests compare are spelled alike.
  home = fs.realpathSync(makeTestDir())
  // With another HOME and no system settings, the git configuration of whoever runs the tests has
  // no say in them.
  vi.stubEnv('HOME', home)
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1')
  repo = makeRepository(home)
  time = Date.now()
  // Emptied, not replaced: `start` hands this very object to each manager.
  for (const known of Object.values(sessions)) known.clear()
  manager = await start()
})
afterEach(async () => {
  await manager.stop()
  vi.unstubAllEnvs()
  vi.clearAllMocks()
  fs.rmSync(home, { recursive: true, force: true })
})

/**
 * Each call makes a new store over the same folder, so a test doesn't hold the instance whose
 * `carry` the manager got.
 */
const unsaved = () => createUnsavedTexts(() => path.join(home, 'unsaved'))
/**
 * Uses the same data folder each time, so a second start within a test finds the records of the
 * first. The clock is a closure over `time`: adding to that moves it for a running manager too.
 */
const start = () =>
  startManager(path.join(home, 'data'), sessions, log, () => time, { onNotice, carryTexts: unsaved().carry })

async function create(sessionId = 's1') {
  const worktree = await manager.create({ sessionId, baseRepo: repo, name: 'fix it', sourceBranch: 'main' }, undefined)
  sessions.folders.set(sessionId, worktree.path)
  return worktree.path
}

async function putAway(...ids: readonly string[]) {
  // All are marked before the first request, because sessions can share one worktree, as `s1` and
  // its fork do. Without ids, only the clock moves by two minutes and the recycling runs.
  for (const id of ids) sessions.putAway.add(id)
  for (const id of ids) await manager.requestRecycle(id)
  time += 120_000
  await manager.recycleNow()
}

test('what was saved of a worktree stays as long as an archived fork needs it', async () => {
  const worktree = await create()
  sessions.folders.set('fork', worktree)
  write(worktree, 'new.txt', 'not committed')
  await putAway('s1', 'fork')
  expect(fs.existsSync(worktree)).toBe(false)
  sessions.deleted.add('s1')
  const restart = async () => {
    await manager.stop()
    manager = await start()
    return manager.listRecords()
  }
  // The deleted `s1` alone would no longer need the record after 40 days, but the fork is merely
  // put away, so one record has to be left. Only when both are deleted and another 40 days have
  // gone is the list empty.
  time += 40 * DAY_MS
  expect(await restart()).toHaveLength(1)
  sessions.putAway.delete('fork')
  expect(await manager.prepareSession('fork')).toBe('restored')
  expect(fs.readFileSync(path.join(worktree, 'new.txt'), 'utf8')).toBe('not committed')
  await putAway('fork')
  sessions.deleted.add('fork')
  time += 40 * DAY_MS
  expect(await restart()).toEqual([])
})

test('packages are left out unless somebody has changed them, and the user hears that they are missing', async () => {
  write(repo, '.gitignore', 'node_modules\n')
  git(repo, 'commit', '-qam', 'ignore')
  const worktree = await create()
  const own = path.join(worktree, 'node_modules/own/index.js')
  for (const name of ['own', 'other']) {
    write(worktree, `node_modules/${name}/package.json`, '{}')
    write(worktree, `node_modules/${name}/index.js`, name)
  }
  write(worktree, 'node_modules/.package-lock.json', '{}')
  await putAway('s1')
  sessions.putAway.clear()
  await manager.prepareSession('s1')
  expect(fs.existsSync(path.join(worktree, 'node_modules'))).toBe(false)
  expect(onNotice.mock.calls).toEqual([['worktreeWithoutPackages', worktree]])

  for (const name of ['own/package.json', 'own/index.js', '.package-lock.json']) {
    write(worktree, `node_modules/${name}`, 'mended by hand')
  }
  const later = (minutes: number) => new Date(Date.now() + minutes * 60_000)
  // File times come from the real clock, hence `Date.now()` and not `time`. The mended file is 10
  // minutes ahead, its package.json at about now and the lock file 20 minutes ahead: the change
  // must count though the lock file is newer.
  fs.utimesSync(own, later(10), later(10))
  // Something else was installed afterwards.
  fs.utimesSync(path.join(worktree, 'node_modules/.package-lock.json'), later(20), later(20))
  await putAway('s1')
  sessions.putAway.clear()
  await manager.prepareSession('s1')
  expect(fs.readFileSync(own, 'utf8')).toBe('mended by hand')
  // Still the one call from the first round: the second restore brings the mended package back and
  // gives no notice.
  expect(onNotice).toHaveBeenCalledTimes(1)
})

test('text that was not saved goes along to the main folder, unless that has its own', async () => {
  const worktree = await create()
  const keep = (folder: string, name: string, text: string) =>
    unsaved().keep(path.join(folder, name), { text, version: null })
  const read = async (...places: readonly string[]) =>
    Promise.all(places.map(async (place) => (await unsaved().read(place))?.text))
  await keep(worktree, 'a.txt', 'typed')
  await keep(worktree, 'b.txt', 'typed')
  await keep(repo, 'b.txt', 'typed before')
  // An uncommitted change in the main folder makes the hand-over fail. The check after it shows
  // that a refused hand-over has moved no text.
  write(repo, 'a.txt', 'in the way')
  await expect(manager.handOver('s1')).rejects.toThrow('changes')
  const both = (name: string) => [path.join(worktree, name), path.join(repo, name)]
  expect(await read(...both('a.txt'))).toEqual(['typed', undefined])
  git(repo, 'checkout', '-q', 'a.txt')
  expect(await manager.handOver('s1')).toEqual({ workingDir: repo, leftBehind: ['b.txt'] })
  // In order: a.txt has left the worktree and arrived in the main folder, while b.txt has stayed
  // in both places, each with its own text.
  expect(await read(...both('a.txt'), ...both('b.txt'))).toEqual([undefined, 'typed', 'typed', 'typed before'])
  await putAway()
  expect(fs.existsSync(worktree)).toBe(true)
})

test('who asks first hears what keeps a worktree, before anybody leaves it', async () => {
  const worktree = await create()
  const [{ id } = { id: '' }] = await manager.list()
  const { version } = await manager.readLoss(id)
  await manager.tryPutAway(id)
  // Asking changes nothing: the version read before still fits after `tryPutAway`, and stops
  // fitting once new.txt is there.
  expect(await manager.tryDelete(id, version)).toBe('possible')
  write(worktree, 'new.txt', 'new')
  expect(await manager.tryDelete(id, version)).toBe('stale')
  write(worktree, '.worktree-keep', '')
  await expect(manager.tryPutAway(id)).rejects.toThrow('keep-sentinel')
  expect(fs.existsSync(worktree)).toBe(true)
})

test('of the local files that a project names all are copied, or none and the user hears of it', async () => {
  write(repo, '.worktreeinclude', 'ignored/\n')
  for (let at = 0; at < 40; at++) write(repo, `ignored/${at % 4}/${at}.js`, 'x')
  const onLacking = vi.fn()
  const copy = async (name: string, maxFiles: number) => {
    const target = path.join(home, name)
    fs.mkdirSync(target)
    await copyLocalFiles(repo, target, { log, onLacking, maxFiles })
    return fs.readdirSync(target, { recursive: true }).length
  }
  // 40 files, their 4 numbered folders and `ignored` itself make 45 entries. A limit of 40 still
  // lets 40 files through; with 39 the count is refused before the first copy, so the target stays
  // empty.
  expect(await copy('all', 40)).toBe(45)
  expect(onLacking).not.toHaveBeenCalled()
  expect(await copy('none', 39)).toBe(0)
  expect(onLacking).toHaveBeenCalledTimes(1)
})

test('a session works in a checkout though it was opened through a link, but not in a worktree below it', () => {
  fs.symlinkSync(repo, path.join(home, 'link'))
  const worktree = path.join(repo, '.marnu-worktrees/x')
  fs.mkdirSync(path.join(worktree, 'src'), { recursive: true })
  const linked = (name: string) => path.join(home, 'link', name)
  expect(['', 'packages', '.marnu-worktrees/x/src'].map((name) => isInCheckout(repo, linked(name)))).toEqual([
    ...[true, true, false],
  ])
  // Seen from the worktree it is the other way round: its own subfolder belongs to it, even
  // through the link, and the repository above it doesn't.
  expect([isInCheckout(worktree, linked('.marnu-worktrees/x/src')), isInCheckout(worktree, repo)]).toEqual([
    true,
    false,
  ])
})
