import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createFakeShell } from './fakeShell.testing'
import { createQuit } from './quit'
import { createQuitWatchdog, type WatchdogProcess } from './quitWatchdog'

let desktop: ReturnType<typeof createFakeShell>
const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn(), fatal: vi.fn() }

beforeEach(() => {
  vi.clearAllMocks()
  vi.useFakeTimers()
  desktop = createFakeShell()
})
afterEach(() => {
  vi.useRealTimers()
  desktop.dispose()
})

test('a hanging and a failing step hold up neither the quit nor the steps that come last', async () => {
  const quit = createQuit({ shell: desktop.shell, t: desktop.texts.t, log })
  const order: string[] = []
  quit.onQuit('database', () => void order.push('database'), { last: true })
  quit.onQuit('hangs', () => new Promise(() => {}))
  quit.onQuit('fails', () => Promise.reject(new Error('no')))
  quit.onQuit('fine', () => void order.push('fine'))
  const stop = quit.onQuit('left', () => void order.push('left'))
  stop()
  const ended = desktop.beforeQuit()
  expect(quit.beginShutdown(1, 'again')).toBe(quit.beginShutdown(2, 'and again'))
  await vi.advanceTimersByTimeAsync(10_000)
  await ended
  expect(order).toEqual(['fine', 'database'])
  expect(log.warn).toHaveBeenCalledWith('quit steps did not end in time: hangs')
  expect(log.info).toHaveBeenCalledWith('beginShutdown timeoutMs=10000 reason=app-quit')
  expect(log.info).toHaveBeenCalledTimes(2)
})

test('the tray asks before it quits only while an agent works', async () => {
  const quit = createQuit({ shell: desktop.shell, t: desktop.texts.t, log })
  let isWorking = true
  quit.addActivity('turns', () => isWorking)
  const declined = quit.quitFromTray()
  expect(desktop.boxes).toHaveLength(1)
  desktop.boxes[0]?.answer(0)
  await declined
  expect(desktop.quits()).toBe(0)
  isWorking = false
  await quit.quitFromTray()
  expect(desktop.quits()).toBe(1)
})

test('the watchdog gives up after its attempts, and never runs off Windows', () => {
  const start = vi.fn((): WatchdogProcess => {
    throw new Error('no process')
  })
  const options = { tempDir: desktop.shell.paths.temp, log, start }
  createQuitWatchdog({ ...options, platform: 'linux' }).arm(1000)
  expect(start).not.toHaveBeenCalled()
  createQuitWatchdog({ ...options, platform: 'win32' }).arm(1000)
  expect(start).toHaveBeenCalledTimes(3)
  expect(log.warn).toHaveBeenCalledTimes(2)
  expect(log.error).toHaveBeenCalledTimes(1)
})
