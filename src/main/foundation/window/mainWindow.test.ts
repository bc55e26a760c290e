import fs from 'node:fs'
import path from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createSmallSettings } from '../settings'
import { createFakeShell } from './fakeShell.testing'
import { createMainWindow } from './mainWindow'
import { createQuit } from './quit'

let desktop: ReturnType<typeof createFakeShell>

beforeEach(() => {
  vi.useFakeTimers()
  desktop = createFakeShell()
})
afterEach(() => {
  vi.useRealTimers()
  desktop.dispose()
})

async function start() {
  const { shell, router, texts } = desktop
  const settings = createSmallSettings({ userDataDir: shell.paths.userData, ownerDir: () => null }).windowBehavior
  const quit = createQuit({ shell, t: texts.t })
  const main = createMainWindow({ shell, router, texts, settings, quit, theme: { backgroundColor: () => '#fff' } })
  await main.open()
  return { main, settings, quit }
}

function onlyWindow() {
  const [window, ...others] = desktop.windows()
  if (!window || others.length) throw new Error(`${desktop.windows().length} windows`)
  return window
}

const settle = () => vi.advanceTimersByTimeAsync(0)

test('a closed window comes back minimised at its last page, and forward at the next start', async () => {
  const { settings } = await start()
  settings.writePatch({ linuxCloseBehavior: 'minimize' })
  const first = onlyWindow()
  first.place = '/#/cc-agent/abc'
  first.end(true)
  await settle()
  expect(onlyWindow().options).toMatchObject({
    route: '/#/cc-agent/abc',
    minimized: true,
    bounds: { x: 5, y: 6, width: 1200, height: 800 },
  })
  expect(desktop.boxes).toHaveLength(0)
  desktop.startAgain()
  await settle()
  expect(onlyWindow()).toMatchObject({ minimized: false, focused: 1 })
  expect(desktop.quits()).toBe(0)
})

test('the first close asks once, and the answer is kept', async () => {
  const { settings } = await start()
  onlyWindow().end(true)
  await settle()
  expect(desktop.boxes).toHaveLength(1)
  desktop.boxes[0]?.answer(1)
  await settle()
  expect(settings.read().linuxCloseBehavior).toBe('quit')
  expect(desktop.quits()).toBe(1)
})

test('a close that quits asks while an agent works, and the window comes back when the user stays', async () => {
  const { settings, quit } = await start()
  settings.writePatch({ linuxCloseBehavior: 'quit' })
  let isWorking = true
  quit.addActivity('turns', () => isWorking)
  onlyWindow().end(true)
  await settle()
  desktop.boxes[0]?.answer(0)
  await settle()
  expect(desktop.quits()).toBe(0)
  expect(onlyWindow()).toMatchObject({ minimized: false, focused: 1 })
  isWorking = false
  onlyWindow().end(true)
  await settle()
  expect(desktop.quits()).toBe(1)
})

test('the place is kept as soon as the window shows it, but neither one that hangs nor the sign-in', async () => {
  const { shell } = desktop
  const kept = () => JSON.parse(fs.readFileSync(path.join(shell.paths.userData, 'main-window.json'), 'utf8')).route
  await start()
  const window = onlyWindow()
  window.place = '/#/cc-agent/abc'
  window.emit('navigated')
  await vi.advanceTimersByTimeAsync(500)
  expect(kept()).toBe('/#/cc-agent/abc')
  window.emit('unresponsive')
  expect(kept() ?? '/').toBe('/')
  window.emit('responsive')
  expect(kept()).toBe('/#/cc-agent/abc')
  window.place = '/#/sign-in'
  window.emit('blur')
  expect(kept()).toBe('/#/cc-agent/abc')
})

test('another window may answer first, and the box appears when that window goes without an answer', async () => {
  const { settings } = await start()
  const other = await desktop.shell.windows.open({ label: 'secondary', route: '/' })
  const call = (name: string, ...args: unknown[]) =>
    desktop.router.dispatch({ kind: 'window', window: other }, name, args)
  desktop.windows()[0]?.end(true)
  expect(desktop.windows()[0]?.pushed.at(-1)?.[0]).toBe('window-behavior:linux-close-behavior-requested')
  call('window-behavior:linux-close-behavior-shown')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(desktop.boxes).toHaveLength(0)

  onlyWindow().end(true)
  await settle()
  expect(desktop.boxes).toHaveLength(1)
  settings.writePatch({ linuxCloseBehavior: 'minimize' }) // the settings of another process, say
  desktop.boxes[0]?.answer(1)
  await settle()
  expect(settings.read().linuxCloseBehavior).toBe('minimize')
  expect(desktop.quits()).toBe(0)
})

test('an answer in a page moves the closed window to the background', async () => {
  await start()
  const other = await desktop.shell.windows.open({ label: 'secondary', route: '/' })
  desktop.windows()[0]?.end(true)
  desktop.router.dispatch({ kind: 'window', window: other }, 'window-behavior:set-linux-close-behavior', ['minimize'])
  await vi.advanceTimersByTimeAsync(60_000)
  expect(desktop.windows().map((window) => window.minimized)).toEqual([false, true])
  expect(desktop.boxes).toHaveLength(0)
})

test('a command waits for the page and reaches it once', async () => {
  const { main } = await start()
  const window = onlyWindow()
  await window.minimize()
  await main.dispatchMenuCommand('toggle-sidebar', { activateWindow: false })
  expect(window).toMatchObject({ minimized: true, pushed: [] })
  window.emit('ready')
  window.emit('ready')
  expect(window.pushed).toEqual([['app-menu:command', 'toggle-sidebar']])
  await main.dispatchMenuCommand('open-settings')
  expect(window).toMatchObject({ minimized: false, pushed: [{}, ['app-menu:command', 'open-settings']] })
})

test('a closing app asks nothing and opens nothing', async () => {
  await start()
  desktop.shell.lifecycle.quit()
  onlyWindow().end(true)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(desktop.windows()).toEqual([])
  expect(desktop.boxes).toEqual([])
})
