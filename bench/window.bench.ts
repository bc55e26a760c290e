/*
 * Measures the app from outside and, for starts and requests, sets it against the same browser
 * showing a bare page. The measurements run one after another, so none competes with the next for
 * the machine. They share one home folder and one bare page server, both made first; the sidebar
 * measurement makes homes of its own because it fills them with sessions. Each one starts its
 * programs, takes its figures, hands them to printFigure with a limit, and ends what it started.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { WebSocketServer } from 'ws'
import { closedEnvironment, freePort, launchHost, makeHome } from '../e2e/support/host'
import { findBrowser } from '../src/shell/findBrowser'
import { median, printFigure } from './support/figure'
import { addSessions } from './support/sessions'
import { APP_ADDRESS, attach, clickFirst, compareStarts, end, type Started, timeStart } from './support/start'

// How quickly the window answers, and what the host takes while nothing happens. Everything is measured from outside,
// with the same driver for the app and for the bare browser.

const ROUNDS = 7
const home = makeHome()
const program = (await findBrowser()) ?? ''
const bareAddress = await serveBarePage()

try {
  await measureStart()
  await measurePauses()
  await measureBridge()
  await measureSidebar()
  await measureIdleHost()
} finally {
  // Processes that are just ending can still write here, which makes a removal fail, so it is
  // tried again up to ten times.
  fs.rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}
// The bare page's server still listens and would keep the process alive. A measurement that throws
// never gets here, so a failed run does not end with 0.
process.exit(0)

/** What the app is compared with: a page with one button, and a server that sends back what its WebSocket says. */
async function serveBarePage(): Promise<string> {
  const server = http.createServer((_req, res) => {
    res.setHeader('content-type', 'text/html')
    res.end('<!doctype html><title>bare</title><button onclick="this.textContent = 1">go</button>')
  })
  // Sharing the HTTP server puts the socket on the page's own port, so the page can work out the
  // address from its origin.
  new WebSocketServer({ server }).on('connection', (socket) =>
    socket.on('message', (data) => socket.send(data.toString())),
  )
  // Port 0 lets the system choose a free one. It is known only after "listening"; before that,
  // address() gives null.
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
}

async function measureStart() {
  const clickInApp = (view: Page) => clickFirst(view, 'hostBridge.getFullscreenState()')
  const clickInBare = (view: Page) => clickFirst(view, 'document.querySelector("button").textContent')
  const [app, bare] = await compareStarts(
    ROUNDS,
    (round) => timeStart(() => launchHost(home), APP_ADDRESS, clickInApp, round),
    (round) => timeStart(() => startBrowser(bareAddress), bareAddress, clickInBare, round),
  )
  printFigure('second start until a click is answered, ms', app, bare, { times: 1.5 })
}

async function measurePauses() {
  const file = path.join(home, 'pauses')
  const script = path.resolve('bench/support/watchPauses.cjs')
  const pauses: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    // Node loads the script into the host ahead of the host's own code. The path is resolved
    // against the working directory, so the bench has to run from the project's root.
    const app = await launchHost(home, { env: { NODE_OPTIONS: `--require=${script}`, MARNU_PAUSES: file } })
    await wait(3_000)
    await app.quit()
    // The whole file is read as one number, and only after the host has quit. Anything else in it
    // would turn the figure into NaN.
    pauses.push(Number(fs.readFileSync(file, 'utf8')))
  }
  printFigure('start: longest pause of the event loop, ms', median(pauses), undefined, { atMost: 10 })
}

async function measureBridge() {
  const app = await launchHost(home)
  const bare = await startBrowser(bareAddress)
  const ours = await attach(app, APP_ADDRESS)
  const theirs = await attach(bare, bareAddress)
  await ours.page.getByRole('button').first().waitFor()
  const times: [number[], number[]] = [[], []]
  for (let round = 0; round < ROUNDS; round++) {
    // The requests go one after another, so the time is a sum of round trips: 250 ms for 1,000 of
    // them is printed as 0.25 ms each.
    times[0].push(
      await ours.page.evaluate<number>(`(async () => {
      const started = performance.now()
      for (let i = 0; i < 1000; i++) await hostBridge.getFullscreenState()
      return performance.now() - started
    })()`),
    )
    // The clock starts once the socket is open, so connecting is not counted. Setting onmessage
    // after send loses nothing: an answer is delivered only when the script gives way at the
    // await.
    times[1].push(
      await theirs.page.evaluate<number>(`(async () => {
      const socket = new WebSocket(location.origin.replace('http', 'ws'))
      await new Promise((resolve) => { socket.onopen = resolve })
      const started = performance.now()
      for (let i = 0; i < 1000; i++) {
        socket.send('{"id":' + i + ',"channel":"window:get-fullscreen-state","args":[]}')
        await new Promise((resolve) => { socket.onmessage = resolve })
      }
      const time = performance.now() - started
      socket.close()
      return time
    })()`),
    )
  }
  printFigure('bridge request, ms', median(times[0]) / 1000, median(times[1]) / 1000, { times: 2 })
  await Promise.all([end(app, ours.browser), end(bare, theirs.browser)])
}

/** Whoever has many sessions waits no longer for the list than somebody with few. */
async function measureSidebar() {
  const few = await readSidebar(50)
  const many = await readSidebar(5000)
  printFigure('list of 5,000 sessions after a reload, ms, against one of 50', many.opened, few.opened, { times: 1.5 })
  printFigure('list of 5,000 sessions: longest task while it scrolls, ms', many.longestTask, few.longestTask, {
    atMost: 50,
  })
}

async function readSidebar(count: number): Promise<{ readonly opened: number; readonly longestTask: number }> {
  const own = makeHome()
  const first = await launchHost(own)
  // The app runs once on the new home and has ended before sessions are written into its database
  // file, so no host works on it meanwhile.
  await end(first, (await attach(first, APP_ADDRESS)).browser)
  addSessions(path.join(own, 'data/marnu-local.db'), count)

  const app = await launchHost(own)
  const { browser, page } = await attach(app, APP_ADDRESS)
  const opened: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    await page.reload()
    await page.getByRole('treeitem').first().waitFor()
    // The page's clock starts anew with each reload, so its reading at this moment is the time
    // from the reload to the first visible row.
    opened.push(await page.evaluate<number>('performance.now()'))
  }
  // The rest of the list has come by then.
  await wait(3_000)
  // The browser reports a task as long from 50 ms on. The leading 0 keeps Math.max from giving
  // -Infinity when there was none, so 0 means that nothing took that long. Entries arrive later
  // than the tasks they describe, hence the last half second of waiting.
  const longestTask = await page.evaluate<number>(`(async () => {
    const tasks = [0]
    new PerformanceObserver((list) => tasks.push(...list.getEntries().map(({ duration }) => duration)))
      .observe({ type: 'longtask' })
    const list = document.querySelector('[role=tree]')
    // As fast as a wheel can be turned.
    for (let step = 0; step < 300; step++) {
      list.scrollTop += 120
      await new Promise(requestAnimationFrame)
    }
    await new Promise((resolve) => setTimeout(resolve, 500))
    return Math.max(...tasks)
  })()`)
  await end(app, browser)
  fs.rmSync(own, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
  return { opened: median(opened), longestTask }
}

async function measureIdleHost() {
  const app = await launchHost(home)
  await wait(60_000)
  const memory = fs.readFileSync(`/proc/${app.host.pid}/smaps_rollup`, 'utf8')
  // Adds up the private pages, clean and dirty, and leaves out those shared with other processes.
  // With 2,048 kB clean and 100,352 kB dirty the sum is 102,400 kB, printed as 100 MB.
  const privateKb = [...memory.matchAll(/^Private_\w+:\s+(\d+) kB/gm)].reduce((sum, match) => sum + Number(match[1]), 0)
  printFigure('private memory of the host after 60 s, MB', privateKb / 1024, undefined, { atMost: 150 })
  // Counts how often the host's main thread has gone to sleep by itself; other threads have their
  // own entries under task. The ^ keeps the nonvoluntary line from matching. From 1,000 to 1,030
  // within 20 s is 1.5 a second.
  const wakeUps = () =>
    Number(
      /^voluntary_ctxt_switches:\s+(\d+)/m.exec(
        fs.readFileSync(`/proc/${app.host.pid}/task/${app.host.pid}/status`, 'utf8'),
      )?.[1],
    )
  const before = wakeUps()
  await wait(20_000)
  printFigure('wake-ups of the idle host a second', (wakeUps() - before) / 20, undefined, { atMost: 2 })
  await app.quit()
}

/** The same browser without the app. */
async function startBrowser(address: string): Promise<Started> {
  const debugPort = await freePort()
  const flags = ['--no-first-run', '--disable-background-networking', '--disable-component-update', '--disable-sync']
  // Chromium refuses to run as root with its sandbox on. Where the platform has no getuid, the
  // flag stays away.
  const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  // A profile of its own keeps the browser from handing the address to one that is already
  // running. It lies in the shared home and goes with it.
  const profile = `--user-data-dir=${path.join(home, 'bare')}`
  const args = [profile, `--remote-debugging-port=${debugPort}`, ...flags, ...sandbox, `--app=${address}`]
  const browser = spawn(program, args, { stdio: 'ignore', env: closedEnvironment(home) })
  // Listening begins right after the spawn, so an exit before quit() is not missed. The code is
  // null when a signal ended the browser.
  const ended = new Promise<number | null>((resolve) => browser.on('exit', resolve))
  return {
    debugPort,
    quit() {
      browser.kill('SIGTERM')
      return ended
    },
  }
}
