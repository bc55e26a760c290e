/*
 * Drives `createGhostPanels` over a fake shell: requests go through the router's `dispatch`, and
 * pushes are read from `told` or from the fake windows. `open` stands for one start of the app and
 * returns handles for what happens outside, such as plug-ins changing, a runtime failing or a page
 * showing itself. Starts on the same fake shell share its `userData` folder, which is how a second
 * one finds the settings of the first.
 */
import { ghostPageChannels } from '@marnu/maker-shared/channels'
import type { GhostPages } from '@marnu/maker-shared/ghosts/pages'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AppWindow } from '../../../shell/types'
import { createFakeShell } from '../../foundation/window/fakeShell.testing'
import type { InstalledGhost } from '../types'
import { createGhostPanels } from '.'

let desktop: ReturnType<typeof createFakeShell>
beforeEach(() => {
  desktop = createFakeShell()
})
afterEach(() => desktop.dispose())

/**
 * One spy for the whole file: the count of three further down holds as long as the tests before it
 * cause no warning.
 */
const log = { debug() {}, info() {}, warn: vi.fn(), error() {}, fatal() {} }
/**
 * The space has to come out encoded, and the width cut to 480.
 */
const pane = { html: 'panel/a b.html', minWidth: 5_000 }
const notes = {
  ...{ key: '_root__notes', enabled: true },
  manifest: { id: 'notes', name: 'Notes', panel: pane, preview: { hosts: ['example.org'] } },
} as unknown as InstalledGhost
/**
 * Replaces the whole panel, so `minWidth` is gone unless it is given again.
 */
const withPanel = (panel: object): InstalledGhost => ({ ...notes, manifest: { ...notes.manifest, panel } as never })

async function open(ghosts: InstalledGhost[] = [notes]) {
  const { shell, router } = desktop
  // Reported as the focused window whatever else opens, so media and links land here.
  const main = await shell.windows.open({ label: 'main', route: '/' })
  const told: (readonly GhostPages[])[] = []
  const hearers: (() => void)[] = []
  let state: 'running' | 'fused' = 'running'
  // Does nothing until `createGhostPanels` has registered its listener.
  let onState = () => {}
  // A page gets 30 ms to show itself, so three failed attempts take about 90 ms instead of 45
  // seconds.
  const panels = createGhostPanels({
    shell: { ...shell, windows: { ...shell.windows, focused: () => main } },
    installed: {
      list: () => ghosts,
      find: (key) => ghosts.find((ghost) => ghost.key === key),
      onChanged(listener) {
        hearers.push(() => listener(ghosts))
        return () => {}
      },
    },
    sites: { originOf: () => 'http://ghost-1.localhost', mediaAt: async () => undefined },
    runtime: {
      stateOf: () => state,
      onStateChanged(listener) {
        onState = () => listener(notes.key, state)
        return () => {}
      },
      resetFuse: () => {},
      spawn: async () => ({ ok: true }),
    },
    owner: { isCurrent: () => true, push: (_channel, payload) => void told.push(payload as readonly GhostPages[]) },
    ...{ router, log, ownerDir: shell.paths.userData, backgroundColor: () => '#fff', openLimitMs: 30 },
  })
  const ask = async (name: string, ...args: unknown[]) =>
    router.dispatch({ kind: 'window', window: main as unknown as AppWindow }, `ghost-pages:${name}`, args)
  const shown = () => desktop.windows().filter(({ label }) => label === 'ghost-panel')
  return {
    ...{ panels, main, ask, told, shown },
    change(next: InstalledGhost[]) {
      // Changed in place, because `list` and `find` hold on to this very array.
      ghosts.splice(0, ghosts.length, ...next)
      for (const hear of hearers) hear()
    },
    fail() {
      state = 'fused'
      onState()
    },
    /** Its page shows itself. */
    async openWindow() {
      // Not awaited yet: the request ends only after the `ready` that is emitted below.
      const opening = ask('open-window', notes.key)
      await vi.waitFor(() => expect(shown()).not.toEqual([]))
      // One more turn lets `build` resume and listen; a `ready` emitted before that would be
      // missed.
      await Promise.resolve()
      shown()[0]?.emit('ready')
      await opening
    },
    panel: async () => ((await ask('list')) as GhostPages[])[0]?.panel,
  }
}

test('windows hear where the pages of plug-ins are, and when something about them has changed', async () => {
  const { ask, told, change, fail } = await open()
  const url = 'http://ghost-1.localhost/panel/a%20b.html'
  expect(await ask('list')).toEqual([
    {
      ...{ key: notes.key, name: 'Notes', hasFailed: false },
      panel: { url, place: 'pane', minWidth: 480, isInWindow: false },
    },
  ])
  // The second failure gives the same list, so only one push is expected.
  fail()
  fail()
  expect(told.map(([first]) => first?.hasFailed)).toEqual([true])
  change([withPanel({ html: 'p.html', position: 'tab' })])
  expect(told.at(-1)?.[0]?.panel?.place).toBe('tab')
  await expect(ask('open-window', notes.key)).rejects.toThrow('no panel')
})

test('a panel moves to a window, comes back with the next start, and returns to the main window', async () => {
  const first = await open()
  await first.openWindow()
  expect(first.shown()[0]?.place).toBe('/?ghostPanelWindow=_root__notes#/ghost-panel')
  expect((await first.panel())?.isInWindow).toBe(true)
  // The window is already there, so this request focuses it and builds no second one.
  await first.ask('open-window', notes.key)
  expect(first.shown().map(({ focused }) => focused)).toEqual([1])
  // Closing through `dispose` leaves `lastOpen` set, which the second start relies on.
  await first.panels.dispose()
  expect(first.shown()).toEqual([])

  const second = await open()
  // Awaited only after `ready`, as `reopen` waits for the page.
  const reopened = second.panels.reopen()
  await vi.waitFor(() => expect(second.shown()).toHaveLength(1))
  second.shown()[0]?.emit('ready')
  await reopened
  // The one focus is `reopen` giving it back to the window that had it before.
  expect(second.main).toMatchObject({ focused: 1 })
  // Closed by the user, it waits for the next click.
  second.shown()[0]?.end(true)
  // Closing by hand clears only `lastOpen`; the panel's place is still a window.
  expect((await second.panel())?.isInWindow).toBe(true)
  await second.openWindow()
  await second.ask('close-window', notes.key)
  expect([second.shown(), (await second.panel())?.isInWindow]).toEqual([[], false])
  expect(JSON.stringify(desktop.windows().map(({ pushed }) => pushed))).toContain('panel-returned')
  await second.panels.dispose()
})

test('a window that stays empty is replaced, but not for ever', async () => {
  const { ask, shown, panel } = await open()
  // No `ready` is emitted, so every attempt runs out of time: three warnings, then the error.
  // `detached` is never written, as `openPanel` fails before that.
  await expect(ask('open-window', notes.key)).rejects.toThrow('stays empty')
  expect(log.warn).toHaveBeenCalledTimes(3)
  expect([shown(), (await panel())?.isInWindow]).toEqual([[], false])
})

test('the window goes with the panel', async () => {
  // Removed, switched off, and turned into a tab: the three ways to lose the right to a window.
  for (const next of [[], [{ ...notes, enabled: false }], [withPanel({ html: 'p.html', position: 'tab' })]]) {
    const { openWindow, change, shown, panels } = await open()
    await openWindow()
    change(next)
    // Checked without waiting, since `reconcile` asks for the close within the listener itself.
    expect(shown()).toEqual([])
    await panels.dispose()
    desktop.dispose()
    // A new shell for each round, so that no stored window carries over to the next.
    desktop = createFakeShell()
  }
})

test('a link is followed unasked only to the sites that the plug-in has named', async () => {
  const { panels, main } = await open()
  panels.openLink(notes, 'https://example.org/a')
  panels.openLink(notes, 'https://evil.example/')
  const pushed = (main as unknown as { pushed: [string, { isNamed: boolean }][] }).pushed
  const links = pushed.filter(([channel]) => channel === ghostPageChannels.ghostPages.onOpenLink.name)
  // Both links arrive; only `isNamed` tells them apart.
  expect(links.map(([, link]) => link.isNamed)).toEqual([true, false])
})
