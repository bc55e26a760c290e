import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { afterAll, afterEach } from 'vitest'
import { type AppOptions, attachToApp, type HostProcess, launchHost, makeHome, type RunningApp } from './host'
import { endLeftovers } from './leftovers'
import { keepPictures } from './pictures'

interface SharedAppOptions extends Pick<AppOptions, 'env'> {
  /** What its user has in the home folder. */
  readonly prepare?: (home: string) => void
}

/**
 * One app for all tests of a file that restart nothing: a start takes longer than most tests. Each test opens sessions
 * of its own; what still works afterwards is stopped.
 */
export function sharedApp({ prepare, ...options }: SharedAppOptions = {}): () => Promise<RunningApp> {
  const home = makeHome()
  prepare?.(home)
  let host: HostProcess | undefined
  let app: Promise<RunningApp> | undefined

  afterEach(async (context) => {
    const started = await app?.catch(() => undefined)
    if (!started) return
    await keepPictures(context, started.pages())
    await started.page.evaluate(async () => {
      const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      const running = (await maker.listActive()).filter((session) => session.isTurnRunning)
      await Promise.all(running.map(({ sessionId }) => maker.stopTurn(sessionId)))
    })
  })
  afterAll(async () => {
    await host?.quit()
    await endLeftovers(home)
    fs.rmSync(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 })
  })

  return () => {
    app ??= launchHost(home, options).then((started) => {
      host = started
      return attachToApp(started)
    })
    return app
  }
}

/** For tests of the whole window and its list: one window, no session, and nothing that its page remembers. */
export async function likeNew({ page, pages }: RunningApp): Promise<void> {
  for (const other of pages()) if (other !== page) await other.close()
  await page.evaluate(async () => {
    const { sessions } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.localDb
    for (const status of ['active', 'archived'] as const) {
      const left = await sessions.list({ limit: 100, status })
      await Promise.all(left.map(({ id }) => sessions.setStatus(id, 'deleted')))
    }
    localStorage.clear()
    location.hash = '#/cc-agent/new'
  })
  await page.reload()
}

/** A folder for one test, so that none finds the files of another. */
export function ownFolder(app: RunningApp, name = 'project'): string {
  const parent = fs.mkdtempSync(path.join(app.home, 'work-'))
  const folder = path.join(parent, name)
  fs.mkdirSync(folder)
  return folder
}
