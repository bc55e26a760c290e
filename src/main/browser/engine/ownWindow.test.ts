/*
 * Runs the engine on a browser context that the test has launched itself, and checks which
 * downloads reach the people's folder. A small local server gives the page and its files. The
 * steps build on each other: the folder's contents grow from nothing to one file and then two.
 */
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { type BrowserContext, chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { browserProgram } from '../../../shell/findBrowser'
import { makeTestDir } from '../../foundation/testProcesses'
import { heldBackTexts } from '../guard'
import { watchTouches } from '../managed/touches'
import { createPageEngine } from '.'

// A browser with windows, in which people work as well.

const dir = makeTestDir()
const downloadsDir = path.join(dir, 'Downloads')
/**
 * Two paths answer with an attachment, and any other with a page whose single link leads to the
 * report.
 */
const site = http.createServer(({ url }, response) => {
  const name = { '/file': 'report.txt', '/unasked': 'unasked.txt' }[url ?? '']
  if (!name) return void response.setHeader('content-type', 'text/html').end('<a href="/file">Report</a>')
  response.setHeader('content-disposition', `attachment; filename="${name}"`).end('the report')
})
let address = ''
let context: BrowserContext
let engine: ReturnType<typeof createPageEngine>

beforeAll(async () => {
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
  context = await chromium.launchPersistentContext(path.join(dir, 'profile'), {
    executablePath: await browserProgram(process.env),
    chromiumSandbox: process.getuid?.() !== 0,
  })
  engine = createPageEngine({
    ...{ program: '', profileDir: path.join(dir, 'profile'), artifactsDir: path.join(dir, 'files'), downloadsDir },
    ...{ texts: heldBackTexts((key) => key), scripts: { beside: '', among: '' }, tell() {} },
    // With this the engine launches nothing itself, so the empty program above is never used.
    open: async () => context,
    onPage: (_, page, noteTouch) => void watchTouches(page, noteTouch),
  })
})
// Ending the engine also closes the context that it got through open.
afterAll(async () => {
  await engine.end()
  site.close()
})

test('what people save there lies in their downloads, and what agents fetch does not', async () => {
  const ask = (call: 'open' | 'run', input: object) => (engine[call] as (input: object) => Promise<unknown>)(input)
  await ask('open', { tabId: 'a', url: address, sessionId: 's' })
  await ask('run', { tabId: 'a', action: 'download', fields: { selector: 'a' } })
  const saved = () => (fs.existsSync(downloadsDir) ? fs.readdirSync(downloadsDir) : [])
  expect(saved()).toEqual([])

  // No tab of the engine belongs to this page, so its download is saved directly.
  const own = await context.newPage()
  await own.goto(address)
  await own.click('a')
  await expect.poll(saved, { timeout: 15_000 }).toEqual(['report.txt'])
  // Some time after the agent, the page begins by itself, and then the user clicks there.
  await new Promise((resolve) => setTimeout(resolve, 6_000))
  // The agent's tab shows the same address, so the page opened by hand has to be excluded.
  const shared = context.pages().find((page) => page !== own && page.url() === address)
  // This download starts without any input from people. The final list, which lacks unasked.txt,
  // proves that it wasn't copied.
  await Promise.all([shared?.waitForEvent('download'), shared?.evaluate(`location.assign('/unasked')`)])
  await shared?.click('a')
  // The name report.txt is taken by the first save, so the second copy gets a number.
  await expect.poll(saved, { timeout: 15_000 }).toEqual(['report (1).txt', 'report.txt'])
  expect(fs.readFileSync(path.join(downloadsDir, 'report (1).txt'), 'utf8')).toBe('the report')
})
