import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import net from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'
import { afterEach } from 'vitest'

const root = path.resolve(import.meta.dirname, '../..')
const pageOrigin = 'http://app.marnu.localhost'

export interface AppOptions {
  /** Keeps the data of an earlier start. */
  readonly home?: string
  readonly args?: readonly string[]
  readonly env?: Readonly<Record<string, string>>
  /** A script that starts the app in another way. */
  readonly script?: string
}

export interface RunningApp {
  readonly home: string
  readonly dataDir: string
  readonly host: ChildProcess
  /** The main window's page. */
  readonly page: Page
  readonly browser: Browser
  /** What the host has written to its standard streams. */
  output(): string
  pages(): Page[]
  /** Waits for a new app page, for example after the window was built anew. */
  nextPage(): Promise<Page>
  /** Ends the app the way the system does, and waits for it. */
  quit(): Promise<number | null>
  /** Ends only the host, at once, as a crash would. */
  kill(): Promise<void>
}

const running = new Set<{ stop(): Promise<void> }>()
const homes = new Set<string>()

afterEach(async ({ task }) => {
  if (task.result?.state === 'fail') await keepPictures(task.name)
  pictures.clear()
  await Promise.all([...running].map((app) => app.stop()))
  for (const home of homes) fs.rmSync(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 })
  homes.clear()
})

/** The pages of running apps, for a look at them when a test fails. */
const pictures = new Set<() => Page[]>()

async function keepPictures(name: string): Promise<void> {
  const folder = path.join(os.tmpdir(), 'marnu-e2e-failures')
  fs.mkdirSync(folder, { recursive: true })
  for (const [index, page] of [...pictures].flatMap((pagesOf) => pagesOf()).entries()) {
    const file = path.join(folder, `${name.replace(/\W+/g, '-')}-${index}.png`)
    await page.screenshot({ path: file, timeout: 5_000 }).catch(() => {}) // the page may be gone
    process.stdout.write(`The window looked like this: ${file}\n`)
  }
}

/** A fresh home folder that is removed after the test. */
export function freshHome(): string {
  const home = fs.mkdtempSync(path.join(os.homedir(), '.marnu-e2e-')) // Codex refuses a home below the temporary folder
  homes.add(home)
  return home
}

/** Nothing of the shell that runs the tests reaches the app or its agents, and nothing leaves the machine. */
export function closedEnvironment(home: string): Record<string, string> {
  return {
    HOME: home,
    PATH: `${path.dirname(process.execPath)}:/usr/bin:/bin`,
    LANG: 'en_US.UTF-8',
    DISPLAY: process.env.DISPLAY ?? '',
    ...(process.env.XAUTHORITY ? { XAUTHORITY: process.env.XAUTHORITY } : {}),
    HTTP_PROXY: 'http://127.0.0.1:9',
    HTTPS_PROXY: 'http://127.0.0.1:9',
    NO_PROXY: '127.0.0.1,localhost',
    TOVRA_USER_DATA_DIR: path.join(home, 'data'),
  }
}

/** Starts the built app as a user would and attaches to its first window. */
export async function startApp(options: AppOptions = {}): Promise<RunningApp> {
  const home = options.home ?? freshHome()
  const app = await spawnHost(home, options)
  const browser = await attach(app)
  const appPages = () =>
    browser
      .contexts()
      .flatMap((context) => context.pages())
      .filter((page) => page.url().startsWith(pageOrigin))
  const page = await until('the first window', async () => appPages()[0], 30_000, app.output)
  page.setDefaultTimeout(15_000)
  pictures.add(appPages)
  return {
    home,
    dataDir: path.join(home, 'data'),
    host: app.host,
    page,
    browser,
    output: app.output,
    pages: appPages,
    nextPage: () => {
      const known = new Set(appPages())
      return until(
        'another window',
        async () => appPages().find((candidate) => !known.has(candidate)),
        20_000,
        app.output,
      )
    },
    quit: async () => {
      app.host.kill('SIGTERM')
      return app.ended
    },
    kill: async () => {
      app.host.kill('SIGKILL')
      await app.ended
    },
  }
}

export interface HostProcess {
  readonly host: ChildProcess
  readonly debugPort: number
  readonly ended: Promise<number | null>
  output(): string
}

/** Starts the built app without waiting for anything. */
export async function spawnHost(home: string, { args = [], env = {}, script }: AppOptions = {}): Promise<HostProcess> {
  const debugPort = await freePort()
  const entry = script ? ['--input-type=module', '--eval', script] : [path.join(root, 'dist/main/start.js')]
  const host = spawn(process.execPath, ['--enable-source-maps', ...entry, ...args], {
    cwd: home,
    env: { ...closedEnvironment(home), TOVRA_SHELL_DEBUG_PORT: String(debugPort), ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  host.stdout.on('data', (text) => (output += text))
  host.stderr.on('data', (text) => (output += text))
  const ended = new Promise<number | null>((resolve) => host.on('exit', (code) => resolve(code)))
  const stopped = {
    async stop() {
      running.delete(stopped)
      if (host.exitCode === null && host.signalCode === null) host.kill('SIGTERM')
      const timer = setTimeout(() => host.kill('SIGKILL'), 10_000)
      await ended
      clearTimeout(timer)
    },
  }
  running.add(stopped)
  return { host, debugPort, ended, output: () => output }
}

/** Attaches to the windows of an app. */
export async function attach(app: HostProcess): Promise<Browser> {
  return until(
    'the browser',
    () => {
      if (app.host.exitCode !== null) throw new Error(`the app ended with code ${app.host.exitCode}\n${app.output()}`)
      return chromium.connectOverCDP(`http://127.0.0.1:${app.debugPort}`, { timeout: 5_000 }).catch(() => undefined)
    },
    30_000,
    app.output,
  )
}

/** Asks again and again until there is an answer. */
export async function until<T>(
  what: string,
  ask: () => Promise<T | undefined | false | null>,
  limitMs = 15_000,
  explain: () => string = () => '',
): Promise<T> {
  const deadline = Date.now() + limitMs
  while (Date.now() < deadline) {
    const answer = await ask()
    if (answer) return answer
    await new Promise((resolve) => setTimeout(resolve, 50))
  }
  throw new Error(`waited ${limitMs} ms for ${what} in vain\n${explain()}`)
}

/** A port that was free a moment ago. */
async function freePort(): Promise<number> {
  const probe = net.createServer().listen(0, '127.0.0.1')
  await once(probe, 'listening')
  const { port } = probe.address() as net.AddressInfo
  probe.close()
  return port
}
