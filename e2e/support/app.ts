import fs from 'node:fs'
import { afterEach } from 'vitest'
import { type AppOptions, attachToApp, type HostProcess, launchHost, makeHome, type RunningApp } from './host'
import { endLeftovers } from './leftovers'
import { keepPictures } from './pictures'

export { attach, closedEnvironment, type HostProcess, type RunningApp, until } from './host'

// What a test has started ends with it, and what it has written is removed.
const running = new Set<HostProcess>()
const windows = new Set<RunningApp>()
const homes = new Set<string>()

afterEach(async (context) => {
  await keepPictures(
    context,
    [...windows].flatMap((app) => app.pages()),
  )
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
