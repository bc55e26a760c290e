/*
 * Lets a real page engine and a simulated user share one page, to see that the engine's navigation
 * waits for the typing to end. Keys pressed through `page.keyboard` go past the engine and so
 * count as the user's, while those sent with `engine.run` are the agent's. `watchTouches` reports
 * both kinds, and `noteTouch` passes on those that are meant.
 */
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type BrowserContext, chromium, type Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { browserProgram } from '../../../shell/findBrowser'
import { makeTestDir } from '../../foundation/testProcesses'
import { createPageEngine } from '../engine'
import { heldBackTexts } from '../guard'
import { watchTouches } from './touches'

let context: BrowserContext
beforeAll(async () => {
  const executablePath = await browserProgram(process.env)
  context = await chromium.launchPersistentContext(makeTestDir(), { executablePath, args: ['--no-sandbox'] })
})
afterAll(() => context.close())

test('an agent takes no page away on which somebody types in the window of the browser', async () => {
  let page: Page | undefined
  let touches = 0
  const dir = makeTestDir()
  const engine = createPageEngine({
    ...{ program: '', profileDir: path.join(dir, 'profile'), downloadsDir: dir, artifactsDir: path.join(dir, 'files') },
    ...{ texts: heldBackTexts((key) => key), scripts: { beside: '', among: '' }, tell: () => {} },
    // The engine gets the context that is already running, so the empty program above is never
    // started.
    open: async () => context,
    onPage(_, opened, noteTouch) {
      page = opened
      const onTouched = (isMeant: boolean) => {
        // Counts every touch, also the agent's own echo; only meant ones go to the engine.
        touches++
        if (isMeant) noteTouch()
      }
      void watchTouches(opened, onTouched)
    },
  })
  const tab = { tabId: 'a', sessionId: 's', url: 'data:text/html,<title>Form</title><input autofocus>' }
  await engine.open(tab as never)
  // What the agent does itself keeps it from nothing.
  const press = { kind: 'press', selector: 'input', key: 'a' }
  await engine.run({ tabId: 'a', action: 'act', fields: { request: press } } as never)
  await expect.poll(() => touches, { timeout: 15_000 }).toBeGreaterThan(0)
  await engine.rest({ tabIds: ['a'] } as never)
  // What comes right behind a deed counts as its echo.
  await wait(1000)

  // 25 keys with 200 ms after each take at least five seconds, long enough for the navigation to
  // begin in the middle.
  let left = 25
  const typing = async () => {
    for (; left > 0; left--) {
      await page?.keyboard.press('b')
      await wait(200)
    }
  }
  // Not awaited here: the typing has to go on while the engine is asked to navigate.
  const typed = typing()
  typed.catch(() => {}) // the page went too early
  const before = touches
  // Waits for at least two new touches, so the user is surely at work before the agent wants to
  // leave.
  await expect.poll(() => touches, { timeout: 15_000 }).toBeGreaterThan(before + 1)
  await engine.navigate({ tabId: 'a', url: 'data:text/html,<title>Other</title>' } as never)
  // `left` reaches 0 only after the last key and its pause, so the navigation can't have finished
  // before the typing.
  expect(left).toBe(0)
  await typed
  engine.dispose()
})
