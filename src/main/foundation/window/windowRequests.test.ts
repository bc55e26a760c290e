/*
 * Checks the requests for layout, shortcuts, menu language and network faults against a fake
 * desktop. Each test registers what it needs on the desktop's router, asks as the main window, and
 * then compares answers or the messages pushed to that window. A fresh desktop with one open
 * window is made before each test, so pushes and stored files don't carry over.
 */
import { createDefaultLayout, insertRootSplitPane } from '@marnu/maker-shared/workspaceLayout'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { AppWindow } from '../../../shell/types'
import { registerAppShortcutRequests } from './appShortcutRequests'
import { createFakeShell } from './fakeShell.testing'
import { registerLayoutRequests } from './layoutRequests'
import { broadcastTransientNetworkErrorTip, createNetworkFailureTip, registerMenuRequests } from './menuRequests'

let desktop: ReturnType<typeof createFakeShell>
let window: AppWindow

beforeEach(async () => {
  desktop = createFakeShell()
  window = await desktop.shell.windows.open({ label: 'main', route: '/' })
})
afterEach(() => desktop.dispose())

const ask = async (channel: string, ...args: unknown[]) =>
  desktop.router.dispatch({ kind: 'window', window }, channel, args)
/**
 * Reads the first window, which is the main one opened before each test.
 */
const pushes = () => desktop.windows()[0]?.pushed

test('the layout survives a restart, a bad one changes nothing, a reset keeps ghosts', async () => {
  const options = { router: desktop.router, userDataDir: desktop.shell.paths.userData }
  const first = registerLayoutRequests(options)
  const { layout } = insertRootSplitPane(createDefaultLayout(), { id: 'mine', panelKind: 'ghost:notes' })
  await ask('layout:set', layout)
  await expect(ask('layout:set', { ...layout, float: 1 })).rejects.toThrow('[INVALID_PARAMS] invalid layout: float')
  // The first registration gives way before the second takes the same channels; the second can
  // know the layout only from what was stored in the user data folder.
  first.dispose()
  registerLayoutRequests(options)
  // The refused layout with float 1 came after the good one, so this also shows that it replaced
  // nothing.
  expect(await ask('layout:get')).toEqual({ layout })
  expect(JSON.stringify(await ask('layout:reset'))).toContain('"ghost-notes"')
})

test('bindings are judged, kept, told to the pages and given back', async () => {
  // The platform is fixed, so the default bindings don't depend on the machine that runs the test.
  const options = { router: desktop.router, userDataDir: desktop.shell.paths.userData, platform: 'linux' } as const
  const shortcuts = registerAppShortcutRequests(options)
  const free = { code: 'KeyJ', ctrl: true, meta: false, alt: false, shift: false }
  const overrides = { 'new-maker': free }
  expect(await ask('app-shortcuts:set', 'new-maker', free)).toEqual({ overrides })
  expect(pushes()).toEqual([['app-shortcuts:changed', { overrides }]])
  expect(shortcuts.getEffectiveCombos('new-maker')).toEqual([free])
  await expect(ask('app-shortcuts:set', 'nothing', free)).rejects.toThrow('unknown app shortcut id: nothing')

  // The default of the first is taken now, so it can't come back on its own.
  await ask('app-shortcuts:set', 'toggle-sidebar', { code: 'KeyN', ctrl: true })
  await expect(ask('app-shortcuts:reset', 'new-maker')).rejects.toThrow('conflicts')
  expect(await ask('app-shortcuts:reset')).toEqual({ overrides: {} })
})

test('a page sets the language of the native surfaces; no language means that of the system', async () => {
  registerMenuRequests({ router: desktop.router, texts: desktop.texts, systemLocale: 'ko', quit: () => {} })
  expect(await ask('app-menu:set-locale', 'ja')).toEqual({ ok: true })
  expect(desktop.texts.getResolvedMainLocale()).toBe('ja')
  // A value that is no language still gets ok, and the language falls back to the 'ko' given as
  // the system's.
  expect(await ask('app-menu:set-locale', 5)).toEqual({ ok: true })
  expect(desktop.texts.getResolvedMainLocale()).toBe('ko')
})

test('a network fault is told without what is not sure', () => {
  // The port isn't a number and is left out, while code and address stay. With null there is no
  // code to tell, so 'UNKNOWN' takes its place.
  broadcastTransientNetworkErrorTip(desktop.router, { code: 'ECONNRESET', address: '1.2.3.4', port: 'x' })
  broadcastTransientNetworkErrorTip(desktop.router, null)
  expect(pushes()).toEqual([
    ['system:transient-network-error', { code: 'ECONNRESET', address: '1.2.3.4' }],
    ['system:transient-network-error', { code: 'UNKNOWN' }],
  ])
})

test('of many failures of the network the windows hear one a minute, and of other faults none', () => {
  // The clock is handed in, so the minute passes without waiting.
  let time = 0
  const tip = createNetworkFailureTip(desktop.router, () => time)
  tip(new Error('no such model'))
  // The failure at 0 is told, those at 10 and 59,999 fall within its minute, and the one at 60,000
  // is told again: two pushes.
  for (const at of [0, 10, 59_999, 60_000]) {
    time = at
    tip({ code: 'ENOTFOUND', at })
  }
  expect(pushes()).toHaveLength(2)
})
