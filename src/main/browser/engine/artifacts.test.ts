/*
 * Checks with a made-up page and download that a file reaches both the agent's store and the
 * user's folder, and that waiting for a file limits only its beginning. The page is a bare event
 * emitter, so each test decides when a download starts; the fake download copies one file on disk
 * after adjustable delays. Each test works in a fresh folder.
 */
import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { beforeEach, expect, test } from 'vitest'
import { makeTestDir } from '../../foundation/testProcesses'
import { keepDownload } from '../view/downloads'
import { Artifacts } from './artifacts'

let folder: string
beforeEach(() => {
  folder = makeTestDir()
})

/** A file of a page, which takes its time to come. */
function startDownload({ ms = 0, pathMs = 0 }) {
  const copy = path.join(folder, 'copy-of-the-browser')
  fs.writeFileSync(copy, 'the report')
  return {
    url: () => 'http://a.test/report',
    suggestedFilename: () => 'report.txt',
    async saveAs(target: string) {
      await wait(ms)
      fs.copyFileSync(copy, target)
    },
    async path() {
      await wait(pathMs)
      return copy
    },
    delete: async () => fs.rmSync(copy),
    failure: async () => null,
  } as never
}

test('a file that both the user and the agent get is there for both', async () => {
  const page = new EventEmitter() as EventEmitter & Page
  const artifacts = new Artifacts(path.join(folder, 'process-1'))
  artifacts.watch(page, 's')
  const told: unknown[] = []
  const downloads = path.join(folder, 'Downloads')
  const kept = new Promise<void>((resolve) => {
    page.on('download', (download) => resolve(keepDownload(download, downloads, (news) => told.push(news))))
  })
  // Only `path()` is slow here; Artifacts takes its copy through `saveAs`, which has no added
  // delay.
  page.emit('download', startDownload({ pathMs: 100 }))
  await kept
  expect(told.at(-1)).toMatchObject({ state: 'done' })
  expect(fs.readFileSync(path.join(downloads, 'report.txt'), 'utf8')).toBe('the report')
  // 10 is the length of "the report" in bytes.
  await expect.poll(() => artifacts.list('s')).toMatchObject([{ bytes: 10 }])
  await expect.poll(() => fs.existsSync(path.join(folder, 'copy-of-the-browser'))).toBe(false)
})

test('a file has to begin in time, and may then take longer', async () => {
  const page = new EventEmitter() as EventEmitter & Page
  const artifacts = new Artifacts(path.join(folder, 'process-1'))
  artifacts.watch(page, 's')
  // The order has to stand before the event, as it hears only later downloads. The file begins at
  // once but takes 200 ms, four times the limit of 50.
  const order = artifacts.expect(page, 50)
  page.emit('download', startDownload({ ms: 200 }))
  expect(await order.file).toMatchObject({ suggestedFilename: 'report.txt' })
  await expect(artifacts.expect(page, 50).file).rejects.toThrow('Timeout waiting for download')
})
