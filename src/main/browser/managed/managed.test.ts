/*
 * Runs the managed browser against a real browser program and small HTTP servers on the loopback
 * address, which play both web sites and proxies. `startManaged` wires the browser to helpers
 * built once for the whole run, and `serve` starts a server; both push their closer onto `open`,
 * which `afterEach` empties. Tests steer the network through the shared `proxy` variable, which
 * `resolveProxy` reads at the time of each call. Some checks read `/proc`, so these need Linux.
 */
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { recordOf, recordsIn } from '@marnu/maker-shared/records'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { browserProgram } from '../../../shell/findBrowser'
import { startHelper } from '../../../shell/helpers'
import type { Helper, ShellBridge, ShellDialogs, ShellOpener, ShellPaths, ShellWindows } from '../../../shell/types'
import { buildTestWorkers, makeTestDir } from '../../foundation/testProcesses'
import { silentLogger } from '../../sessions/records.testing'
import { createManagedBrowser } from '.'

// Some start a browser twice, beside other tests that do the same.
vi.setConfig({ testTimeout: 120_000, hookTimeout: 60_000 })

let workersDir: string
let dir: string
let proxy: string | null
/**
 * Closers of whatever a test has started, in the order of starting.
 */
const open: (() => unknown)[] = []
/**
 * Grows over all tests and is never emptied, so the helper of the running test is the last one.
 */
const helpers: Helper[] = []
/**
 * Request URLs that `page` has answered, also kept across tests. A server sees a path such as
 * "/mine" when asked directly, but the full URL when it is asked as a proxy.
 */
const visited: (string | undefined)[] = []

beforeAll(async () => {
  workersDir = makeTestDir()
  await buildTestWorkers(workersDir, 'webBrowser')
})
// Each test gets a fresh directory, so no profile, download or note of an earlier browser carries
// over.
beforeEach(() => {
  dir = makeTestDir()
  proxy = null
})
afterEach(async () => {
  // Last started goes first: a browser is disposed before the server that its pages came from.
  // `splice(0)` empties the list at once, so no closer runs again after the next test.
  for (const close of open.splice(0).reverse()) await close()
})

function startManaged(env: Readonly<Record<string, string>> = {}) {
  const browser = createManagedBrowser({
    shell: {
      startHelper(script, options) {
        // The real helper, started from the workers built in `beforeAll`. It is kept so that a
        // test can send it a message past the browser's own calls.
        const helper = startHelper(workersDir, script, options)
        helpers.push(helper)
        return helper
      },
      // Reads `process.env` at the time of the call and not the `env` given to `startManaged`, so
      // a test that wants another program has to change `process.env` itself.
      browserProgram: () => browserProgram(process.env),
      bridge: {} as ShellBridge,
      opener: { trashItem: (file) => fs.promises.rename(file, `${dir}/trash`) } as ShellOpener,
      ...{
        paths: { app: dir, downloads: dir } as ShellPaths,
        dialogs: {} as ShellDialogs,
        windows: {} as ShellWindows,
      },
    },
    projects: { workingDirOf: async () => null, isPathAllowed: () => true, attachedDir: () => '' },
    dir,
    logins: { launch: () => Promise.reject(new Error('not here')) },
    usesCopiedLogins: () => false,
    findDefaultBrowser: async () => undefined,
    // Loopback addresses go direct, everything else through the present value of `proxy`. A test
    // may therefore change the proxy while its browser runs.
    resolveProxy: async (url) => (url.includes('127.0.0.1') ? null : proxy),
    env: { ...process.env, TOVRA_BROWSER_HEADLESS: '1', ...env },
    platform: process.platform,
    // Texts come out as their keys, which frees the tests from any language.
    t: (key) => key,
    log: silentLogger,
    onChange: () => {},
  })
  open.push(browser.dispose)
  return browser
}

async function serve(answer: http.RequestListener): Promise<string> {
  const server = http.createServer(answer)
  // Port 0 lets the system choose a free one, so tests that run side by side don't collide.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  open.push(() => server.close())
  // Without a scheme, so that callers can put it into a site's URL or behind the user and password
  // of a proxy's URL.
  return `127.0.0.1:${(server.address() as AddressInfo).port}`
}

const page =
  (title: string): http.RequestListener =>
  ({ url }, response) => {
    visited.push(url)
    response.setHeader('content-type', 'text/html').end(`<title>${title}</title><h1>${title}</h1>`)
  }

test('each session has its own tabs, with short names, in one browser that opens no port', async () => {
  const site = await serve(page('Hello'))
  const browser = startManaged()
  const opened = await browser.call({ action: 'open', url: `http://${site}/`, label: 'docs' }, { sessionId: 'a' })
  expect(opened).toMatchObject({
    ok: true,
    data: { tabId: 't1', label: 'docs', suggestedTargetId: 'docs', title: 'Hello' },
  })
  const read = await browser.call({ action: 'snapshot', targetId: 'docs' }, { sessionId: 'a' })
  expect(read).toMatchObject({ ok: true, data: { snapshot: expect.stringContaining('heading "Hello"') } })
  expect(await browser.call({ action: 'tabs' }, { sessionId: 'b' })).toMatchObject({ data: { tabs: [] } })
  // "t1" is a valid name in session a, but names are looked up per session, so b gets the same 404
  // as for a tab that doesn't exist.
  expect(await browser.call({ action: 'snapshot', targetId: 't1' }, { sessionId: 'b' })).toMatchObject({
    ok: false,
    status: 404,
  })
  const { data } = await browser.call({ action: 'status' }, { sessionId: 'a' })
  // The kernel's view of the command line: what any program that may read `/proc` would see of the
  // browser's arguments.
  const command = fs.readFileSync(`/proc/${(data as { pid: number }).pid}/cmdline`, 'utf8')
  expect(command).toContain('--remote-debugging-pipe')
  expect(command).not.toContain('--remote-debugging-port')

  expect(await browser.call({ action: 'stop' }, { sessionId: 'a' })).toMatchObject({ data: { stopped: true } })
  // By the time `stop` answers, the process has to be gone already, not just asked to end.
  expect(fs.existsSync(`/proc/${(data as { pid: number }).pid}`)).toBe(false)
  expect(await browser.call({ action: 'tabs' }, { sessionId: 'a' })).toMatchObject({ data: { tabs: [] } })
  const again = await browser.call({ action: 'open', url: `http://${site}/` }, { sessionId: 'a' })
  // The restart has closed t1, but the session's registry outlives the browser and its counter
  // goes on, so the next tab is t2.
  expect(again).toMatchObject({ ok: true, data: { tabId: 't2' } })
})

test('a tab stays with its session while an agent clicks there, whatever its page does about it', async () => {
  const site = await serve((_, response) => {
    response.setHeader('content-type', 'text/html')
    // The backticks belong to the page's own script: inside this plain string `${i}` stays as it
    // is and is filled in by the browser. One click thus asks for 1000 windows.
    response.end('<button onclick="for (let i = 0; i < 1000; i++) window.open(`/${i}`)">Go</button>')
  })
  const browser = startManaged()
  const call = (action: string, more: object = {}) => browser.call({ action, ...more }, { sessionId: 'a' })
  await call('open', { url: `http://${site}/` })
  const click = { targetId: 't1', request: { kind: 'click', selector: 'button' } }
  expect(await call('act', click)).toMatchObject({ ok: true })
  // The second click only works if the first one has left t1 with its session.
  expect(await call('act', click)).toMatchObject({ ok: true })
  // One tab to begin with and at most one more for each of the two clicks makes three, hence the
  // limit below.
  const tabs = recordsIn(recordOf(recordOf(await call('tabs')).data).tabs)
  expect(tabs[0]).toMatchObject({ tabId: 't1' })
  // Each click opens one page at most.
  expect(tabs.length).toBeLessThan(4)
})

test('the password of the proxy goes to the proxy alone', async () => {
  // Holds the decoded password: "p%40ss" in the proxy's URL has to arrive as "p@ss".
  const wanted = `Basic ${Buffer.from('ada:p@ss').toString('base64')}`
  const heard: (string | undefined)[] = []
  const address = await serve((request, response) => {
    if (request.headers['proxy-authorization'] !== wanted) {
      return void response.writeHead(407, { 'proxy-authenticate': 'Basic realm="proxy"' }).end()
    }
    // Reached only with the right proxy password. `authorization` is the header meant for sites,
    // so it should be undefined in every request noted here.
    heard.push(request.headers.authorization)
    // The site behind the proxy asks for a password of its own. `answerProxy` gives credentials
    // only where the source is the proxy, so this question must get none.
    if (request.url?.endsWith('/private')) {
      return void response.writeHead(401, { 'www-authenticate': 'Basic realm="site"' }).end('<title>Who?</title>')
    }
    return page('Through')(request, response)
  })
  proxy = `http://ada:p%40ss@${address}`
  const browser = startManaged()
  const opened = await browser.call({ action: 'open', url: 'http://site.test/' }, { sessionId: 'a' })
  expect(opened).toMatchObject({ ok: true, data: { title: 'Through' } })
  await browser.call({ action: 'navigate', targetId: 't1', url: 'http://site.test/private' }, { sessionId: 'a' })
  // Makes sure that both pages came through; with nothing heard, the next check would pass without
  // proving anything.
  expect(heard.length).toBeGreaterThan(1)
  expect(heard.filter(Boolean)).toEqual([])
  const { data } = await browser.call({ action: 'status' }, { sessionId: 'a' })
  expect(fs.readFileSync(`/proc/${(data as { pid: number }).pid}/cmdline`, 'utf8')).not.toContain('p@ss')
})

test('behind a proxy, a page of this computer shuts no other one out', async () => {
  // The two titles tell who answered: "Project" is the site asked directly, "Through" is the
  // proxy. Names under `.test` are reserved and lead nowhere, so the second page can come from the
  // proxy alone.
  const site = await serve(page('Project'))
  proxy = `http://${await serve(page('Through'))}`
  const browser = startManaged()
  const open = (url: string) => browser.call({ action: 'open', url }, { sessionId: 'a' })
  expect(await open(`http://${site}/`)).toMatchObject({ ok: true, data: { title: 'Project' } })
  expect(await open('http://site.test/')).toMatchObject({ ok: true, data: { title: 'Through' } })
})

test('a browser in which the user has a page goes on as it is', async () => {
  const site = await serve(page('Hello'))
  const browser = startManaged()
  const call = (action: string, more: object = {}) => browser.call({ action, ...more }, { sessionId: 'a' })
  await call('open', { url: `http://${site}/` })
  const before = await call('status')
  // No agent knows of it.
  helpers.at(-1)?.send({ id: 0, call: 'open', input: { tabId: 'mine', url: `http://${site}/mine`, sessionId: '' } })
  // The message to the helper has no awaited answer, so the request at the server is the sign that
  // the page is there.
  await expect.poll(() => visited, { timeout: 15_000 }).toContain('/mine')
  // Now no agent has a tab, and the proxy changes as well. Both could be grounds for a new
  // browser, if the user's page didn't count.
  await call('close', { targetId: 't1' })
  proxy = `http://${site}`
  // The earlier status includes the pid, so a match means the same process.
  expect(await call('start')).toMatchObject({ ok: true, data: recordOf(recordOf(before).data) })
})

test('whoever looks for what is wrong sees it, and starts nothing by that', async () => {
  const site = await serve((request, response) => {
    // Cuts the connection without an answer, which the browser counts as a failed request and not
    // as an error status.
    if (request.url === '/lost') return void response.destroy()
    response
      .setHeader('content-type', 'text/html')
      .end(`<img src="/lost"><script>onload = () => alert('Sure?')</script>`)
  })
  const browser = startManaged()
  const call = (action: string, more: object = {}) => browser.call({ action, ...more }, { sessionId: 'a' })
  // Asked before anything is open: `isRunning` stays false, so looking alone has started no
  // browser.
  expect(await call('doctor')).toMatchObject({ ok: true, data: { backend: 'external', isRunning: false, tabs: [] } })
  await call('open', { url: `http://${site}/` })
  const look = async () => recordOf(recordOf(await call('doctor')).data)
  // The failed image and the dialog may come after `open` has answered, so this asks again until
  // both show up.
  await expect.poll(look, { timeout: 15_000 }).toMatchObject({
    isRunning: true,
    tabs: [
      {
        ...{ tabId: 't1', isOpen: true, dialogs: { pending: [{ message: 'Sure?' }] } },
        network: { failed: 1, lastFailures: [{ url: `http://${site}/lost` }] },
      },
    ],
    recentActivity: expect.arrayContaining([expect.objectContaining({ action: 'open', ok: true })]),
  })
  const other = await browser.call({ action: 'doctor' }, { sessionId: 'b' })
  expect(other).toMatchObject({ data: { tabs: [], recentActivity: [] } })
})

test('a proxy that refuses its password is asked no further, and the settings can say so', async () => {
  let asked = 0
  const address = await serve((request, response) => {
    // Counts requests for this site only, since a browser may ask the proxy for addresses of its
    // own accord.
    if (request.url?.includes('site.test')) asked++
    response.writeHead(407, { 'proxy-authenticate': 'Basic realm="proxy"' }).end()
  })
  proxy = `http://ada:old@${address}`
  const browser = startManaged()
  expect(await browser.call({ action: 'open', url: 'http://site.test/' }, { sessionId: 'a' })).toMatchObject({
    ok: false,
  })
  expect(browser.state().isProxyRefusing).toBe(true)
  // One request goes out without the password and once more with it; at the second question
  // `answerProxy` cancels. That makes two, and the limit leaves room for little more than another
  // try.
  expect(asked).toBeLessThan(5)
})

test('a browser that does not start says why, and rests after three tries', async () => {
  // Stands in for a browser that complains on stderr and exits with code 3. It needs the
  // executable mode to be run at all.
  const program = path.join(dir, 'broken')
  fs.writeFileSync(program, '#!/bin/sh\necho "Missing X server or $DISPLAY" >&2; exit 3\n', { mode: 0o755 })
  // These values are spread last in `startManaged`, so "0" replaces the headless "1" that the
  // other tests run with.
  const browser = startManaged({ TOVRA_BROWSER_HEADLESS: '0', DISPLAY: ':987' })
  const { TOVRA_SHELL_BROWSER } = process.env
  process.env.TOVRA_SHELL_BROWSER = program
  try {
    const start = () => browser.call({ action: 'start' }, { sessionId: 'a' })
    expect(await start()).toMatchObject({ ok: false, message: expect.stringContaining('Hint: There is no display.') })
    // Together with the first try these make three failures; the fourth call has to be turned away
    // with the time left to wait.
    await start()
    await start()
    expect(await start()).toMatchObject({
      ok: false,
      message: expect.stringMatching(/cooling down after 3 .* Retry in \d+s/),
    })
  } finally {
    // Assigning undefined to an entry of `process.env` would store the text "undefined", so a
    // variable that wasn't set has to be deleted.
    if (TOVRA_SHELL_BROWSER === undefined) delete process.env.TOVRA_SHELL_BROWSER
    else process.env.TOVRA_SHELL_BROWSER = TOVRA_SHELL_BROWSER
  }
})

test('a browser whose process is killed leaves nothing behind, and the next wish starts another', async () => {
  const site = await serve(page('Hello'))
  const browser = startManaged()
  expect(await browser.call({ action: 'open', url: `http://${site}/` }, { sessionId: 'a' })).toMatchObject({ ok: true })
  const { data } = await browser.call({ action: 'status' }, { sessionId: 'a' })
  // SIGKILL can't be caught, so the browser gets no chance to clean up or to say goodbye.
  process.kill((data as { pid: number }).pid, 'SIGKILL')
  // The end is noticed a little later. Opening before that could still meet the dead browser; the
  // test's own timeout bounds the loop.
  while (browser.state().isRunning) await wait(50)
  expect(await browser.call({ action: 'open', url: `http://${site}/` }, { sessionId: 'a' })).toMatchObject({ ok: true })
})
