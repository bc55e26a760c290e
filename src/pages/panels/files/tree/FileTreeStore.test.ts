/*
 * Runs FileTreeStore against a backend kept in memory, with fake timers standing in for the clock.
 * Each test builds its store through start(), which also attaches the one view, then moves time
 * forward and checks the snapshot and the order of the listDir calls. The listings come from disk,
 * which a test may swap to let folders vanish or return, and every path asked of the default
 * listDir is noted in listed.
 */
import type { FolderChanges, FolderEntry } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { FileTreeStore, type TreeBackend } from './FileTreeStore'

const file = (relPath: string): FolderEntry => ({ relPath, type: 'file' })
const folder = (relPath: string): FolderEntry => ({ relPath, type: 'directory' })
const place = {
  workdir: '/project',
  remoteHostId: null,
  deviceId: null,
  hideIgnored: true,
  hideMetaFiles: true,
  docMode: false,
}

let disk: Record<string, readonly FolderEntry[]>
let listed: string[]
/**
 * Holds the callback that the store last gave to the default follow, so it can be called only
 * after start() has attached a view.
 */
let change: (folders: FolderChanges['folders']) => void
beforeEach(() => {
  vi.useFakeTimers()
  listed = []
  disk = { '': [folder('src')], src: [folder('src/app')], 'src/app': [file('src/app/main.c')] }
})
afterEach(() => vi.useRealTimers())

function start(backend: Partial<TreeBackend> = {}) {
  const store = new FileTreeStore(place, {
    async listDir({ relPath }) {
      listed.push(relPath)
      return disk[relPath] ?? Promise.reject(new Error('missing'))
    },
    follow: (_place, onChanged) => {
      change = onChanged
      return () => {}
    },
    expandedFolders: { read: () => ['src'], keep: vi.fn() },
    isDeviceTooOld: () => false,
    warn: vi.fn(),
    ...backend,
  })
  return { store, detach: store.attach() }
}
/**
 * One second is longer than the 150 ms in which changes are gathered, yet shorter than the 3000 ms
 * before a missing project is looked for again, so settling alone sets off no retry.
 */
const settle = () => vi.advanceTimersByTimeAsync(1000)

test('reads what is in sight, and again only what has changed there', async () => {
  const { store, detach } = start()
  await settle()
  expect(listed).toEqual(['', 'src'])
  expect(store.getSnapshot()).toMatchObject({ initialLoading: false, loadingPaths: new Set() })

  const before = store.getSnapshot().entries
  // All three reports fall into one flush: src is read once although it was named twice, and
  // src/app is left out because it was never opened and so has no entries.
  for (const folders of [['src'], ['src'], ['src/app']]) change(folders)
  await settle()
  expect(listed).toEqual(['', 'src', 'src'])
  expect(store.getSnapshot().entries).toBe(before)
  change(null)
  await settle()
  expect(listed).toHaveLength(5)

  // The flush timer is already running when the view leaves; it still fires, but finds no view and
  // reads nothing.
  change(['src'])
  detach()
  await settle()
  expect(listed).toHaveLength(5)
})

test('shows the way to a file', async () => {
  const { store } = start()
  await settle()
  await store.expandToPath('src/app/main.c')
  expect(store.getSnapshot().expanded).toEqual(new Set(['', 'src', 'src/app']))
  expect(listed).toEqual(['', 'src', 'src/app'])
})

test('a folder that fails is told apart from a project that does', async () => {
  const { store } = start()
  await settle()
  const [root] = [disk['']]
  disk = {}
  await store.refresh()
  expect(store.getSnapshot()).toMatchObject({ loadError: 'load-failed', closedPaths: new Set(['src']) })
  disk = { '': root ?? [] }
  await store.refresh()
  expect(store.getSnapshot().loadError).toBeNull()
})

test('a project that is back is shown and followed again by itself', async () => {
  const follow = vi.fn(() => () => {})
  const present = disk
  disk = {}
  const { store, detach } = start({ follow })
  await settle()
  expect(store.getSnapshot().loadError).toBe('load-failed')
  disk = present
  // The first failure armed a 3000 ms timer, so the retry falls within these five seconds. The
  // root's success then follows anew, which makes the second call, and reads src again.
  await vi.advanceTimersByTimeAsync(5000)
  expect(store.getSnapshot()).toMatchObject({ loadError: null, closedPaths: new Set() })
  expect([...store.getSnapshot().entries.keys()].sort()).toEqual(['', 'src'])
  expect(follow).toHaveBeenCalledTimes(2)

  disk = {}
  await store.refresh()
  detach()
  listed = []
  await vi.advanceTimersByTimeAsync(60_000)
  expect(listed).toEqual([])
})

test('who asks while a folder is read gets what was there afterwards', async () => {
  const answers: ((entries: readonly FolderEntry[]) => void)[] = []
  const { store } = start({
    listDir: () => new Promise((resolve) => answers.push(resolve)),
    expandedFolders: { read: () => [], keep: vi.fn() },
  })
  await vi.advanceTimersByTimeAsync(0)
  // The first read is still open here, so both calls only ask for one more read after it, which
  // gives two answers in total and not three.
  void store.refresh()
  void store.refresh()
  answers[0]?.([file('old')])
  await vi.advanceTimersByTimeAsync(0)
  answers[1]?.([file('new')])
  await settle()
  expect(answers).toHaveLength(2)
  expect(store.getSnapshot().entries.get('')).toEqual([file('new')])
})
