/*
 * Tests both ends of folder watching. The first test uses the real watcher on a temporary
 * directory and waits for reports of single folders, of too many folders and of a failure. The
 * second drives the client with fake helpers and a fake clock, so that exits, restart delays and
 * the limit on restarts can be played through without waiting.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import * as watcher from '@parcel/watcher'
import { afterEach, expect, test, vi } from 'vitest'
import type { Helper } from '../../../../shell/types'
import { createFolderWatches } from './folderWatches'
import { createWatcherHostClient } from './watcherHostClient'
import type { WatcherReport } from './watcherProtocol'

const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() }
afterEach(() => vi.useRealTimers())

test('tells the folders in which something has changed, and no end of them as one', async () => {
  // The temporary directory can lie behind a symbolic link, as on macOS, and the reports are
  // compared with the real path.
  const root = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'marnu-watch-')))
  // So many folders changing together should bring a report with null in place of names.
  const many = Array.from({ length: 400 }, (_, index) => path.join(root, `many/${index}`))
  for (const folder of [path.join(root, 'sub'), ...many]) fs.mkdirSync(folder, { recursive: true })
  const reports: WatcherReport[] = []
  const ask = createFolderWatches(watcher.subscribe, (report) => reports.push(report))
  ask({ kind: 'watch', root })
  await vi.waitFor(() => expect(reports).toContainEqual({ kind: 'watching', root }))
  fs.writeFileSync(path.join(root, 'a'), '')
  fs.writeFileSync(path.join(root, 'sub/b'), '')
  // Flattens the reports into one list: '' is the root itself, and '*' stands for a report whose
  // `folders` is null.
  const folders = () => reports.flatMap((report) => (report.kind === 'changed' ? (report.folders ?? ['*']) : []))
  await vi.waitFor(() => expect(folders()).toEqual(expect.arrayContaining(['', 'sub'])), 5000)
  for (const folder of many) fs.writeFileSync(path.join(folder, 'file'), '')
  await vi.waitFor(() => expect(folders()).toContain('*'), 5000)
  ask({ kind: 'unwatch', root })
  ask({ kind: 'watch', root: path.join(root, 'missing') })
  await vi.waitFor(() => expect(reports.at(-1)).toMatchObject({ kind: 'failed' }))
  fs.rmSync(root, { recursive: true, force: true })
})

test('a lost helper is started again, and what changed meanwhile is unknown', async () => {
  vi.useFakeTimers()
  // Each start adds a fake, so the index tells which run of the helper is meant and the length
  // tells how often one was started.
  const helpers: { sent: unknown[]; report(message: unknown): void; exit(): void; isKilled: boolean }[] = []
  const start = (): Helper => {
    const listeners: Record<string, (value: unknown) => void> = {}
    const fake = {
      sent: [] as unknown[],
      isKilled: false,
      report: (message: unknown) => listeners.message?.(message),
      exit: () => listeners.exit?.(1),
    }
    helpers.push(fake)
    return {
      pid: 1,
      send: (message) => void fake.sent.push(message),
      on: (event: string, listener: never) => {
        // Keeps one listener per event, which is enough because `connect` registers one for
        // `message` and one for `exit`.
        listeners[event] = listener
        return () => {}
      },
      kill: () => {
        fake.isKilled = true
      },
    }
  }
  const client = createWatcherHostClient(start, log as never)
  const changed = vi.fn()
  const watch = client.watch('/x', changed)
  helpers[0]?.report({ kind: 'watching', root: '/x' })
  expect(await watch.isWatched).toBe(true)
  helpers[0]?.report({ kind: 'changed', root: '/x', folders: ['a'] })
  expect(changed).toHaveBeenLastCalledWith(['a'])

  helpers[0]?.exit()
  // Long enough for the first restart delay; the new helper must then be asked for the root
  // without another call to `watch`.
  vi.advanceTimersByTime(1000)
  expect(helpers[1]?.sent).toEqual([{ kind: 'watch', root: '/x' }])
  expect(changed).toHaveBeenLastCalledWith(null)
  // The first four rounds leave about nine seconds each for a restart. Later rounds move the clock
  // by 1 ms, so an exit from a helper that is already lost is ignored by the client and not
  // counted.
  for (let exits = 0; exits < 20; exits++) {
    helpers.at(-1)?.exit()
    vi.advanceTimersByTime(1)
    if (exits < 4) vi.advanceTimersByTime(9_000)
  }
  const count = helpers.length
  expect(count).toBeLessThan(8)
  // Whoever was told that changes are followed hears of them still, only later.
  changed.mockClear()
  // Lets the long wait after too many exits pass, which must bring exactly one more helper.
  vi.advanceTimersByTime(60_000)
  expect(helpers).toHaveLength(count + 1)
  expect(changed).toHaveBeenCalledWith(null)

  // Stopping `/y` leaves `/x` watched, so the helper is killed only by the second `stop`.
  const other = client.watch('/y', changed)
  other.stop()
  watch.stop()
  expect(helpers.at(-1)?.isKilled).toBe(true)
})
