/*
 * Starts the real host process and watches its windows from outside: how they open, close, hang
 * and come back, and with which code the process ends. Some tests use `startApp`, which gives a
 * ready page; others use `spawnHost` with `attachedPage`, where the browser may go and a new one
 * has to be found. Each test has its own home folder, and a restart is a second start on the same
 * one. The helpers at the end read `/proc` and the output of `ps`, so those tests need Linux.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import http from 'node:http'
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { attach, freshHome, type HostProcess, spawnHost, startApp, until } from './support/app'
import { startXServer } from './support/xServer'

test('the first start opens a calm window that can be used by keyboard', async () => {
  const app = await startApp()
  await app.page.getByRole('heading', { name: 'Set up your workbench' }).waitFor()
  // The keys begin where the first choice is made, and go on from there.
  const focused = app.page.getByRole('main').locator('button:focus, a:focus')
  await focused.waitFor()
  const first = await focused.textContent()
  await app.page.keyboard.press('Tab')
  // A locator is looked up anew at each use, so `focused` now means the element that Tab has
  // reached.
  expect(await focused.textContent()).not.toBe(first)
  await app.page
    .getByRole('link', { name: 'Settings' })
    .or(app.page.getByRole('button', { name: 'Settings' }))
    .first()
    .click()
  await app.page.getByRole('heading', { name: 'General' }).waitFor()
  expect(await app.quit()).toBe(0)
})

test('language, theme and the width of the panes are kept over a restart', async () => {
  const home = freshHome()
  const first = await startApp({ home })
  await first.page.getByRole('radio', { name: 'Dark' }).click()
  await first.page.getByRole('combobox', { name: 'Language' }).click()
  await first.page.getByRole('option', { name: '简体中文' }).click()
  await first.page.getByText('设置', { exact: true }).first().waitFor()
  const layout = await first.page.evaluate(async () => {
    const { layout } = (globalThis as unknown as { hostBridge: LayoutBridge }).hostBridge
    // The copy keeps the page's own layout object untouched until `set` is called. The two
    // fractions still add up to 1.
    const now = structuredClone(layout.get().layout)
    now.content.children[0].fraction = 0.7
    now.content.children[1].fraction = 0.3
    await layout.set(now)
    return now
  })
  // The first app must have ended before the next start: while it runs, a second start on the same
  // home only ends itself.
  await first.quit()

  const second = await startApp({ home })
  await second.page.getByText('设置', { exact: true }).first().waitFor()
  const kept = await second.page.evaluate(() => ({
    layout: (globalThis as unknown as { hostBridge: LayoutBridge }).hostBridge.layout.get().layout,
    background: getComputedStyle(document.body).backgroundColor,
    language: document.documentElement.lang,
  }))
  expect(kept.layout).toEqual(layout)
  expect(kept.language).toBe('zh-CN')
  // Adds up red, green and blue and leaves out a possible alpha value. `rgb(24, 24, 27)` gives 75
  // and passes; white gives 765.
  const brightness = (kept.background.match(/\d+/g) ?? []).slice(0, 3).reduce((sum, part) => sum + Number(part), 0)
  expect(brightness).toBeLessThan(200)
})

/**
 * Only the part of the bridge that the test above uses. `get` answers at once, while `set` returns
 * a promise, which has to be awaited before the app quits.
 */
interface LayoutBridge {
  // biome-ignore lint/suspicious/noExplicitAny: the test changes the tree as a page would
  readonly layout: { get(): { layout: any }; set(layout: unknown): Promise<unknown> }
}

/**
 * Writes the user's choice as a file, so it has to be called before the app starts on that home.
 * It makes the data folder itself if there is none.
 */
const storeCloseBehavior = (home: string, linuxCloseBehavior: string) => {
  fs.mkdirSync(path.join(home, 'data'), { recursive: true })
  fs.writeFileSync(path.join(home, 'data/window-behavior-settings.json'), JSON.stringify({ linuxCloseBehavior }))
}

test('closing the window quits the app when the user chose that', async () => {
  const home = freshHome()
  storeCloseBehavior(home, 'quit')
  const app = await startApp({ home })
  // The listener is set before the window closes, since an exit that came first would never be
  // heard.
  const ended = new Promise((resolve) => app.host.on('exit', resolve))
  await app.page.close()
  expect(await ended).toBe(0)
})

test('closing the window keeps the app running when the user chose that', async () => {
  const home = freshHome()
  storeCloseBehavior(home, 'minimize')
  const app = await spawnHost(home)
  const before = await attachedPage(app)
  // The place has to be on disk before the window closes, because the new window is opened from
  // it.
  await goToSettings(home, before.page)
  await before.page.close()
  // Without this wait, the next `attachedPage` could still reach the browser that is about to go.
  await before.gone
  const after = await attachedPage(app)
  // Node leaves `exitCode` at null while a process runs, so this shows that the host outlived its
  // window.
  expect(app.host.exitCode).toBeNull()
  expect(after.page.url()).toContain('#/settings?tab=general')
})

test('the first close asks, and the answer is kept', async () => {
  const app = await spawnHost(freshHome())
  const before = await attachedPage(app)
  await before.page.close()
  await before.gone
  // The windows of the app itself have `#/` in their address. The question comes in a window
  // without it, so the default filter would never find it.
  const box = await attachedPage(app, (url) => !url.includes('#/'))
  await box.page.getByRole('button', { name: 'Quit' }).click()
  expect(await app.ended).toBe(0)
})

test('a second start brings the first window forward and ends itself', async () => {
  const home = freshHome()
  const first = await startApp({ home })
  const second = await spawnHost(home)
  expect(await second.ended).toBe(0)
  expect(first.host.exitCode).toBeNull()
  expect(first.pages()).toHaveLength(1)
})

test('of several starts at the same moment one opens the window, and the others end', async () => {
  const home = freshHome()
  const starts = await Promise.all([1, 2, 3].map(() => spawnHost(home)))
  // A start that still runs counts as null. Of the three codes two have to become 0, and the one
  // left at null is the owner of the window.
  const codes = () => starts.map(({ host }) => host.exitCode).sort()
  await until('the end of the others', async () => codes().filter((code) => code === 0).length === 2)
  const owner = starts.find(({ host }) => host.exitCode === null)
  if (!owner) throw new Error('no start has stayed')
  const { page } = await attachedPage(owner)
  await page.getByRole('heading', { name: 'Set up your workbench' }).waitFor()
})

test('an app whose display is gone ends, and a start without one says what is missing', async () => {
  // The test has a display of its own, since it is killed below and other tests must not lose
  // theirs.
  const { server: screen, display } = await startXServer()
  const env = { DISPLAY: display }
  const home = freshHome()
  const app = await startApp({ home, env })
  screen.kill()
  expect(await app.ended).toBe(0)
  expect(app.output()).toContain('its windows can no longer be shown')
  // `env` still names the display that is gone. A start that finds none ends with 1, while the app
  // that lost its display ended in order with 0.
  const next = await spawnHost(home, { env })
  expect(await next.ended).toBe(1)
  expect(next.output()).toContain('there is no display on which a window could open')
})

test('a page that hangs can be loaded anew, in the language chosen since its start', async () => {
  const app = await startApp()
  await app.page.getByRole('combobox', { name: 'Language' }).click()
  await app.page.getByRole('option', { name: '简体中文' }).click()
  await app.page.getByRole('heading', { name: '设置你的工作台' }).waitFor()
  // The promise isn't awaited, as the loop blocks the page for good. The empty `catch` takes the
  // rejection that comes when the page goes, which would otherwise fail the run as unhandled.
  app.page.evaluate('for (;;);').catch(() => {}) // it never answers
  // The question is a page of its own beside the one that hangs. The long limit leaves time for
  // the hang to be noticed first.
  const box = await until(
    'the question',
    async () => app.pages().find((page) => page.url().includes('/dialog/')),
    40_000,
  )
  await box.getByRole('button', { name: '重新加载' }).click()
  // A driver that has seen the crash, or comes in its middle, doesn't see the page again.
  await until('the page to be back', async () => {
    const pages = (await attach(app)).contexts().flatMap((context) => context.pages())
    // `isVisible` answers at once instead of waiting, so each round looks at all pages and the
    // next one attaches afresh.
    const heading = pages.map((page) => page.getByRole('heading', { name: '设置你的工作台' }).isVisible())
    return (await Promise.all(heading)).includes(true)
  })
})

test('Ctrl+C in a terminal, which arrives more than once, lets the app quit in order', async () => {
  const app = await startApp()
  await app.page.getByRole('heading', { name: 'Set up your workbench' }).waitFor()
  // The pauses add up: the signals come at about 0, 5 and 25 milliseconds, so the later ones can
  // meet a quit that has already begun.
  for (const pause of [0, 5, 20]) {
    await new Promise((resolve) => setTimeout(resolve, pause))
    app.host.kill('SIGINT')
  }
  expect(await app.ended).toBe(0)
})

test('a killed browser comes back where it was', async () => {
  const home = freshHome()
  const app = await spawnHost(home)
  const before = await attachedPage(app)
  await goToSettings(home, before.page)
  // Only the browser dies here; the host stays and has to open a new one.
  process.kill(browserOf(home), 'SIGKILL')
  await before.gone
  const after = await attachedPage(app)
  expect(after.page.url()).toContain('#/settings?tab=general')
  await after.page.getByRole('heading', { name: 'General' }).waitFor()
})

test('a killed host leaves nothing behind that hinders the next start', async () => {
  const home = freshHome()
  const first = await startApp({ home })
  await first.kill()
  const second = await startApp({ home })
  await second.page.getByRole('heading', { name: 'Set up your workbench' }).waitFor()
})

test('a browser that no longer answers can not hold up the quit', async () => {
  const home = freshHome()
  const app = await startApp({ home })
  const browser = browserOf(home)
  // A stopped process still exists but handles nothing, so a request to close gets no answer from
  // it.
  process.kill(browser, 'SIGSTOP')
  const started = Date.now()
  expect(await app.quit()).toBe(0)
  expect(Date.now() - started).toBeLessThan(20_000)
  // Signal 0 sends nothing and only asks whether the process exists. It throws when there is none,
  // so the quit must have ended the stopped browser too.
  expect(() => process.kill(browser, 0)).toThrow()
})

test('nobody but the window gets anything from the port of the host', async () => {
  const home = freshHome()
  const app = await startApp({ home })
  const port = portOf(app.host.pid ?? 0)
  // `http.request` sends path and headers as they stand. A URL parser would first fold
  // `/../../package.json` into `/package.json`, and a browser wouldn't let a page set the `host`
  // header.
  const attempts: readonly [string, http.RequestOptions][] = [
    ['no cookie', { path: '/', headers: { host: 'app.marnu.localhost' } }],
    ['another host', { path: '/', headers: { host: `127.0.0.1:${port}` } }],
    [
      'a made-up cookie',
      { path: '/', headers: { host: 'app.marnu.localhost', cookie: 'marnu=1; session=1; access=1' } },
    ],
    [
      'a forged call',
      {
        method: 'POST',
        path: '/bridge/sync',
        headers: { host: 'app.marnu.localhost', origin: 'http://evil.localhost' },
      },
    ],
    ['a path outside', { path: '/../../package.json', headers: { host: 'app.marnu.localhost' } }],
  ]
  for (const [what, options] of attempts) {
    const status = await new Promise((resolve, reject) => {
      // `resume` lets the unread body flow away, so that the connection doesn't stay open with it.
      http
        .request({ port, host: '127.0.0.1', ...options }, (res) => resolve(res.resume().statusCode))
        .on('error', reject)
        .end()
    })
    // Each refusal from 400 upwards will do; what counts is that no attempt is served or
    // redirected.
    expect(status, what).toSatisfy((code: number) => code >= 400)
  }
})

test('a settings file that was cut in half costs no start', async () => {
  const home = freshHome()
  const first = await startApp({ home })
  await first.page.getByRole('radio', { name: 'Dark' }).click()
  await first.quit()
  // The app has quit, so nothing writes these files again before the next start. Of 101 bytes 50
  // are left, which cuts the JSON off in its middle. Files in subfolders stay whole.
  for (const name of fs.readdirSync(first.dataDir).filter((file) => file.endsWith('.json'))) {
    const file = path.join(first.dataDir, name)
    fs.truncateSync(file, Math.floor(fs.statSync(file).size / 2))
  }
  const second = await startApp({ home })
  await second.page.getByRole('heading', { name: 'Set up your workbench' }).waitFor()
})

test('a data folder that can not be written ends in one clear sentence', async () => {
  const home = freshHome()
  // Mode 0o500 lets the owner list and enter the folder but create nothing in it.
  fs.chmodSync(path.join(home, 'data'), 0o500)
  // Permissions hold for root, too, without these.
  const rights = '-dac_override,-dac_read_search'
  // Root passes over file modes through these two capabilities, so the host is started through
  // `setpriv` without them. Any other user needs no such detour.
  const through = process.getuid?.() === 0 ? ['setpriv', `--inh-caps=${rights}`, `--bounding-set=${rights}`] : []
  const app = await spawnHost(home, { through })
  expect(await app.ended).toBe(1)
  expect(app.output()).toMatch(/data folder .*data/)
})

/** The next window opens the place that the host has written down last. */
async function goToSettings(home: string, page: Page): Promise<void> {
  await page.evaluate(() => {
    location.hash = '#/settings?tab=general'
  })
  const place = path.join(home, 'data/main-window.json')
  // The host writes the file in its own time. Whoever closes or kills the window right after the
  // change of hash could come before that.
  await until('the place to be written down', async () => {
    return fs.existsSync(place) && fs.readFileSync(place, 'utf8').includes('tab=general')
  })
}

/** The main process of the browser that shows the windows of this app. */
function browserOf(home: string): number {
  // The helper processes of Chromium carry a `--type=` argument and the main one doesn't, which
  // tells them apart under the same data folder. `ps` pads its numbers on the left, hence the
  // `trim`: `  4321 /opt/browser` gives 4321. Without a match the result is NaN.
  const lines = execFileSync('ps', ['-eo', 'pid,args'], { encoding: 'utf8' }).split('\n')
  const line = lines.find((entry) => entry.includes(`--user-data-dir=${home}`) && !entry.includes('--type='))
  return Number(line?.trim().split(' ')[0])
}

/**
 * Finds the port from outside, in two steps: the open files of the process give the numbers of its
 * sockets, and the kernel's table of TCP sockets tells which of these listens. The table covers
 * IPv4 only, and the result is 0 if no socket matches.
 */
function portOf(pid: number): number {
  const sockets = new Set(
    fs.readdirSync(`/proc/${pid}/fd`).flatMap((fd) => {
      try {
        // A link reads like `socket:[12345]`, of which the number is kept. Other files give an
        // empty list, which `flatMap` drops.
        return fs.readlinkSync(`/proc/${pid}/fd/${fd}`).match(/socket:\[(\d+)\]/)?.[1] ?? []
      } catch {
        return [] // closed meanwhile
      }
    }),
  )
  // In a row, field 1 is the local address, field 3 the state, where `0A` means listening, and
  // field 9 the socket number. The port is written in hex: `0100007F:1F90` gives 8080.
  const listening = fs
    .readFileSync('/proc/net/tcp', 'utf8')
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    .find((fields) => fields[3] === '0A' && sockets.has(fields[9] ?? ''))
  return Number.parseInt(listening?.[1]?.split(':')[1] ?? '0', 16)
}

/**
 * Connects to the browser that runs now and waits for a page that `wanted` accepts. `gone`
 * resolves when this connection ends. It is made before the caller closes or kills anything, so a
 * quick end isn't missed; a new browser needs a new call.
 */
async function attachedPage(app: HostProcess, wanted = (url: string) => url.includes('#/')) {
  const browser = await attach(app)
  const page = await until(
    'a page',
    async () =>
      browser
        .contexts()
        .flatMap((context) => context.pages())
        .find((one) => one.url().startsWith('http://app.marnu') && wanted(one.url())),
    20_000,
    app.output,
  )
  return { page, gone: new Promise<void>((resolve) => browser.on('disconnected', () => resolve())) }
}
