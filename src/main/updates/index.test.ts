/*
 * Runs the whole update service against a test cloud, from the check for a version to the handover
 * to an updater process. `startInstalled` lays out an installation of version 1.0.0 in a temporary
 * home, publishes 2.0.0 and creates the service with a fake shell. The tests steer it by saying
 * whether the user is idle and by letting timers fire through `passTime`. The updater is a real
 * child process, so its effects have to be waited for.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { updateChannels } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startCloud, type TestCloud } from '../cloud/testing'
import { createFakeShell } from '../foundation/window/fakeShell.testing'
import { createUpdates, type Updates } from './index'
import { createUpdateSettings } from './updateSettings'

let home: string
let cloud: TestCloud
let updates: Updates | undefined
beforeEach(async () => {
  home = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'updates-home-')))
  cloud = await startCloud()
})
afterEach(async () => {
  // The service stops first, before its cloud and its files are taken away.
  updates?.dispose()
  await cloud.close()
  fs.rmSync(home, { recursive: true, force: true })
})

/** An installed app whose updater only says that it is ready, and notes that it may go on. */
async function startInstalled({ isIdle }: { readonly isIdle: () => boolean }) {
  // Release folder, `current` link and marker together make this an installation of the user's,
  // the kind that may be replaced without asking.
  const app = path.join(home, 'marnu/releases/1.0.0')
  const workers = path.join(home, 'workers')
  for (const folder of [app, workers]) fs.mkdirSync(folder, { recursive: true })
  fs.writeFileSync(path.join(app, 'Marnu'), '')
  fs.symlinkSync('releases/1.0.0', path.join(home, 'marnu/current'))
  fs.writeFileSync(path.join(home, 'marnu/.marnu-user-install'), 'marnu-user-install-v1:global')
  const file = path.join(home, 'marnu.deb')
  fs.writeFileSync(file, 'a package')
  const gone = path.join(home, 'gone')
  // It answers 'ready' to any message but 'go'. On 'go' it writes `gone` and exits, so that file
  // proves that the app let it proceed.
  fs.writeFileSync(
    path.join(workers, 'updater.js'),
    `process.on('message', (word) => {
      if (word !== 'go') return process.send({ kind: 'ready' })
      require('fs').writeFileSync(${JSON.stringify(gone)}, 'yes')
      process.exit()
    })`,
  )
  cloud.releases.publish({ version: '2.0.0', file })
  const desktop = createFakeShell()
  const { router, shell } = desktop
  const timers = new Set<() => void>()
  const [quit, onNotInstalled] = [vi.fn(), vi.fn()]
  const settings = createUpdateSettings(home)
  updates = await createUpdates({
    shell: {
      facts: { ...shell.facts, version: '1.0.0' },
      paths: { ...shell.paths, home, app, workers, temp: home },
      power: {
        idleState: async () => (isIdle() ? 'idle' : 'active'),
        // Long enough that `idleState` alone decides whether the user is away.
        idleSeconds: async () => 99_999,
        on: () => () => {},
        keepAwake: async () => null,
      },
    },
    ...{ router, fetch, settings, quit, onNotInstalled, userDataDir: home },
    base: cloud.releases.environment().TOVRA_UPDATES_URL ?? '',
    activity: {
      anySessionInTurn: () => false,
      listClaudeBackgroundSessions: () => [],
      anyBackgroundBashRunning: () => false,
      anyPiSubagentRunning: () => false,
      listOtherActivities: () => [],
      anySchedulerRunRunning: async () => false,
    },
    clock: {
      now: Date.now,
      // The delay is ignored. A timer fires at the next `passTime`, however many hours it was set
      // for.
      setTimer(run) {
        timers.add(run)
        return () => timers.delete(run)
      },
    },
  })
  const window = await shell.windows.open({ label: 'main', route: '/' })
  return {
    ...{ updates, quit, onNotInstalled, settings, gone },
    ask: async (channel: { readonly name: string }, ...args: unknown[]) =>
      router.dispatch({ kind: 'window', window }, channel.name, args),
    passTime() {
      // The timers are copied and cleared first, because a run may set a new one. That one has to
      // wait for the next call.
      const due = [...timers]
      timers.clear()
      for (const run of due) run()
    },
  }
}

test('a version that is ready is installed by itself once the user wants that and has gone', async () => {
  let isIdle = true
  const { updates: all, quit, gone, ask, passTime } = await startInstalled({ isIdle: () => isIdle })
  await all.start()
  passTime()
  // The user is idle, but restarting by itself isn't turned on yet, so the version just stays
  // ready.
  expect(await ask(updateChannels.getUpdateStatus)).toEqual({ status: 'ready', version: '2.0.0' })
  // The user must be back before the setting changes, since changing it makes the service decide
  // at once.
  isIdle = false
  expect(await ask(updateChannels.setAutoUpdateSettings, { autoRelaunchOnIdle: true })).toEqual({
    ...{ autoRelaunchOnIdle: true, isPossible: true },
  })
  // The handler doesn't wait for that decision, so it gets a moment of real time before the check
  // that nothing happened.
  await new Promise((resolve) => setTimeout(resolve, 50))
  expect(quit).not.toHaveBeenCalled()
  isIdle = true
  await vi.waitFor(
    () => {
      // A new look is set only when the last one has ended, so time has to pass repeatedly until
      // one gets through.
      passTime()
      expect(quit).toHaveBeenCalledTimes(1)
    },
    { timeout: 20_000 },
  )
  await vi.waitFor(() => expect(fs.existsSync(gone)).toBe(true), { timeout: 10_000 })
})

test('who comes back while the version is unpacked finds the app as it was, and hears of a restart that failed', async () => {
  // The first answer lets the restart begin, and the second, asked once the version is unpacked,
  // calls it off. After that the list is empty and the user counts as idle.
  const idle = [true, false]
  const app = await startInstalled({ isIdle: () => idle.shift() ?? true })
  app.settings.auto.writePatch({ autoRelaunchOnIdle: true })
  fs.mkdirSync(path.join(home, 'updates'))
  const report = '2027-01-01T10:00:00.000Z 2.0.0 not installed: the disk is full\n'
  fs.writeFileSync(path.join(home, 'updates/updater.log'), report)
  await app.updates.start()
  // Only the words after "not installed: " are passed on.
  expect(app.onNotInstalled.mock.calls).toEqual([['the disk is full']])
  // Both answers were used up, so the second question was really asked, and neither the app nor
  // the updater went on.
  expect([idle.length, app.quit.mock.calls.length, fs.existsSync(app.gone)]).toEqual([0, 0, false])
  expect(app.updates.readyVersion()).toBe('2.0.0')
  app.passTime()
  await vi.waitFor(() => expect(fs.existsSync(app.gone)).toBe(true), { timeout: 10_000 })
  expect(app.quit).toHaveBeenCalledTimes(1)
})

test('settings that make no sense are refused, and another channel throws away what was ready', async () => {
  const { updates: all, settings, ask } = await startInstalled({ isIdle: () => false })
  await all.start()
  for (const [channel, change, message] of [
    [updateChannels.setAutoUpdateSettings, undefined, 'auto update settings payload required'],
    [updateChannels.setAutoUpdateSettings, { autoRelaunchOnIdle: 1 }, 'autoRelaunchOnIdle required (boolean)'],
    [updateChannels.setUpdateChannelSettings, [], 'update channel settings payload required'],
    [updateChannels.setUpdateChannelSettings, {}, 'enableBeta required (boolean)'],
  ] as const) {
    await expect(ask(channel, change)).rejects.toThrow(message)
  }
  // Beta was off already. Choosing that still counts as a choice, but the channel is the same, so
  // the ready version is kept.
  expect(await ask(updateChannels.setUpdateChannelSettings, { enableBeta: false })).toEqual({
    ...{ enableBeta: false, isCustomized: true },
  })
  expect(all.readyVersion()).toBe('2.0.0')
  // The user's choice wins until it is reset below.
  expect(await all.enableUncustomizedBetaChannel()).toBe(false)
  await ask(updateChannels.resetUpdateChannelSettings)
  expect(all.readyVersion()).toBe('2.0.0')
  expect(await all.enableUncustomizedBetaChannel()).toBe(true)
  expect(all.readyVersion()).toBeNull()
  // Beta is on, yet not recorded as something the user chose.
  expect(settings.channel.read()).toEqual({ enableBeta: true, isCustomized: false })

  // The setting can't be saved now, so the channel must stay as it is.
  vi.spyOn(fs, 'writeFileSync').mockImplementation(() => {
    throw new Error('the disk is full')
  })
  await expect(ask(updateChannels.setUpdateChannelSettings, { enableBeta: false })).rejects.toThrow(
    'failed to write update channel settings',
  )
  // Beta remains in force, and 2.0.0 has to become ready again on it.
  vi.restoreAllMocks()
  // Nothing is held back by the choice that failed.
  await vi.waitFor(() => expect(all.readyVersion()).toBe('2.0.0'), { timeout: 10_000 })
})
