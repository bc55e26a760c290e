import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { afterEach } from 'vitest'
import { type AppOptions, attachToApp, type HostProcess, launchHost, makeHome, type RunningApp } from './host'
import { endLeftovers } from './leftovers'

export { attach, closedEnvironment, type HostProcess, type RunningApp, until } from './host'

// What a test has started ends with it, and what it has written is removed.
const running = new Set<HostProcess>()
const windows = new Set<RunningApp>()
const homes = new Set<string>()

afterEach(async ({ task }) => {
  if (task.result?.state === 'fail') await keepPictures(task.name)
  await Promise.all([...running].map(end))
  await Promise.all([...homes].map((home) => endLeftovers(home)))
  for (const home of homes) fs.rmSync(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 })
  for (const set of [running, windows, homes]) set.clear()
})

/** A fresh home folder that is removed after the test. */
export function freshHome(): string {
  const home = makeHome()
  homes.add(home)
  return home
}

/** Starts the built app as a user would and attaches to its first window. */
export async function startApp(options: AppOptions = {}): Promise<RunningApp> {
  const app = await attachToApp(await spawnHost(options.home ?? freshHome(), options))
  windows.add(app)
  return app
}

/** Starts the built app without waiting for a window. */
export async function spawnHost(home: string, options: AppOptions = {}): Promise<HostProcess> {
  const app = await launchHost(home, options)
  running.add(app)
  return app
}

async function end(app: HostProcess): Promise<void> {
  const timer = setTimeout(() => app.host.kill('SIGKILL'), 10_000)
  if (app.host.exitCode === null && app.host.signalCode === null) await app.quit()
  clearTimeout(timer)
}

/** For a look at the windows of a failed test. */
async function keepPictures(name: string): Promise<void> {
  const folder = path.join(os.tmpdir(), 'marnu-e2e-failures')
  fs.mkdirSync(folder, { recursive: true })
  for (const [index, page] of [...windows].flatMap((app) => app.pages()).entries()) {
    const file = path.join(folder, `${name.replace(/\W+/g, '-')}-${index}.png`)
    await page.screenshot({ path: file, timeout: 5_000 }).catch(() => {}) // the page may be gone
    process.stdout.write(`The window looked like this: ${file}\n`)
  }
}
