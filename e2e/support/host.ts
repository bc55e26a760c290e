import { type ChildProcess, spawn } from 'node:child_process'
import crypto from 'node:crypto'
import { once } from 'node:events'
import fs from 'node:fs'
import net from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { type Browser, chromium, type Page } from 'playwright-core'

// Starts the built app from outside, for tests and for measurements.

const pageOrigin = 'http://app.marnu.localhost'

export interface AppOptions {
  /** Keeps the data of an earlier start. */
  readonly home?: string
  readonly args?: readonly string[]
  readonly env?: Readonly<Record<string, string>>
  /** A program, with its arguments, that starts the app. */
  readonly through?: readonly string[]
}

export interface HostProcess {
  readonly home: string
  readonly host: ChildProcess
  readonly debugPort: number
  readonly ended: Promise<number | null>
  /** What the host has written to its standard streams. */
  output(): string
  /** Ends the app the way the system does, and waits for it. */
  quit(): Promise<number | null>
  /** Ends only the host, at once, as a crash would. */
  kill(): Promise<void>
}

export interface RunningApp extends HostProcess {
  readonly dataDir: string
  /** The main window's page. */
  readonly page: Page
  readonly browser: Browser
  pages(): Page[]
}

/** How the homes of a run begin, by the process that has started its tests. Codex refuses one below the temporary folder. */
export const homesOf = (runner: number): string => path.join(os.homedir(), `.marnu-e2e-${runner}-`)

/** The app asks no model by itself there: scripted models are asked what the test says, and nothing else. */
export function makeHome(): string {
  const home = fs.mkdtempSync(homesOf(process.ppid))
  fs.mkdirSync(path.join(home, 'data'))
  fs.writeFileSync(path.join(home, 'data/auxiliary-model-settings.json'), '{"models":[]}')
  return home
}

/** Where the app finds programs: those of the test first. Dialogs of the desktop are out of reach, since nobody would answer. */
export const pathWith = (...folders: readonly string[]): string =>
  [path.join(import.meta.dirname, 'noDialogs'), ...folders, path.dirname(process.execPath), '/usr/bin', '/bin'].join(
    ':',
  )

/** Nothing of the shell that runs the tests reaches the app or its agents, and nothing leaves the machine. */
export function closedEnvironment(home: string): Record<string, string> {
  return {
    HOME: home,
    PATH: pathWith(),
    LANG: 'en_US.UTF-8',
    DISPLAY: ownDisplay(),
    ...(process.env.XAUTHORITY ? { XAUTHORITY: process.env.XAUTHORITY } : {}),
    HTTP_PROXY: 'http://127.0.0.1:9',
    HTTPS_PROXY: 'http://127.0.0.1:9',
    NO_PROXY: '127.0.0.1,localhost',
    TOVRA_USER_DATA_DIR: path.join(home, 'data'),
  }
}

/** Tests that run side by side have a display each, when there are several. */
function ownDisplay(): string {
  const displays = process.env.MARNU_DISPLAYS?.split(' ') ?? []
  return displays[(Number(process.env.VITEST_POOL_ID ?? 1) - 1) % displays.length] ?? process.env.DISPLAY ?? ''
}

/** Starts the built app without waiting for anything. */
export async function launchHost(
  home: string,
  { args = [], env = {}, through = [] }: AppOptions = {},
): Promise<HostProcess> {
  const debugPort = await freePort()
  const command = [...through, process.execPath, path.join(projectRoot(), 'dist/main/start.js'), ...args]
  const host = spawn(command[0] ?? '', command.slice(1), {
    cwd: home,
    env: { ...closedEnvironment(home), TOVRA_SHELL_DEBUG_PORT: String(debugPort), ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let output = ''
  host.stdout.on('data', (text) => (output += text))
  host.stderr.on('data', (text) => (output += text))
  const ended = new Promise<number | null>((resolve) => {
    host.on('exit', (code) => {
      // Its last words may arrive after its end, but a program that it leaves behind can hold the stream open.
      host.on('close', () => resolve(code))
      setTimeout(() => resolve(code), 1000)
    })
  })
  return {
    home,
    host,
    debugPort,
    ended,
    output: () => output,
    quit() {
      host.kill('SIGTERM')
      return ended
    },
    async kill() {
      host.kill('SIGKILL')
      await ended
    },
  }
}

/** Attaches to the windows of an app and waits for the first one. */
export async function attachToApp(app: HostProcess): Promise<RunningApp> {
  const browser = await attach(app)
  const pages = () =>
    browser
      .contexts()
      .flatMap((context) => context.pages())
      .filter((page) => page.url().startsWith(pageOrigin))
  const page = await until('the first window', async () => pages()[0], 30_000, app.output)
  page.setDefaultTimeout(25_000)
  return { ...app, dataDir: path.join(app.home, 'data'), page, browser, pages }
}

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
  limitMs = 25_000,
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

/** Asks again and again until nothing moves any more. */
export async function settled(what: string, ask: () => Promise<number>): Promise<number> {
  let last = await ask()
  await until(what, async () => {
    const before = last
    last = await ask()
    return last === before
  })
  return last
}

/** A port that is free, below those that the system gives to whoever asks for any: the app itself is one of them. */
export async function freePort(): Promise<number> {
  const probe = net.createServer().listen(crypto.randomInt(10_000, 32_000), '127.0.0.1')
  const isFree = await once(probe, 'listening').then(
    () => true,
    () => false,
  )
  const { port } = (probe.address() ?? {}) as Partial<net.AddressInfo>
  probe.close()
  return isFree && port ? port : freePort()
}

/** Tests run from their source, measurements from `dist/bench`. */
function projectRoot(): string {
  let folder = import.meta.dirname
  while (!fs.existsSync(path.join(folder, 'package-lock.json'))) folder = path.dirname(folder)
  return folder
}
