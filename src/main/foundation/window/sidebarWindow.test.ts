/*
 * Drives the sidebar window and the usage window through the router, as pages would, on a fake
 * desktop made anew for each test. A helper opens the main window, registers both parts and hands
 * out ways to ask, to read the state and to report the main window as ready. The tests follow
 * commands through queueing and delivery, the return of the sidebar after a restart, and the tie
 * of the usage window to the main one.
 */
import type { SidebarWindowState } from '@marnu/maker-shared/channels'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { AppWindow } from '../../../shell/types'
import { createFakeShell } from './fakeShell.testing'
import { createSidebarWindow } from './sidebarWindow'
import { createUsageWindow } from './usageWindow'

let desktop: ReturnType<typeof createFakeShell>
beforeEach(() => {
  desktop = createFakeShell()
})
afterEach(() => desktop.dispose())

async function start() {
  const { shell, router } = desktop
  const main = await shell.windows.open({ label: 'main', route: '/' })
  // Listeners are only collected here, so a test decides by becomeReady when the main window
  // counts as ready; until then no sidebar is restored.
  const ready: ((window: AppWindow) => void)[] = []
  const mainWindow = {
    current: () => main,
    backgroundColor: () => '#1f1f1e',
    onReady(listener: (window: AppWindow) => void) {
      ready.push(listener)
      return () => {}
    },
  }
  const stops = [createSidebarWindow({ shell, router, mainWindow }), createUsageWindow({ shell, router, mainWindow })]
  const ask = async (window: AppWindow, name: string, ...args: unknown[]) =>
    router.dispatch({ kind: 'window', window }, name, args)
  return {
    main,
    ask: (name: string, ...args: unknown[]) => ask(main, `maker:rsb-window:${name}`, ...args),
    askFrom: ask,
    state: () => router.dispatch({ kind: 'window', window: main }, 'maker:rsb-window:get-state', []),
    becomeReady: () => ready.map((listener) => listener(main)),
    stop: () => stops.map((part) => part.dispose()),
  }
}
const labelled = (label: string) => desktop.windows().find((window) => window.label === label)

test('the sidebar moves to a window, gets what was asked for meanwhile, and comes back', async () => {
  const { ask, askFrom, state } = await start()
  const command = { type: 'open-file-browser', sessionId: 's', absPath: '/a.ts', line: null }
  expect(await ask('route-command', command)).toBe('attached')
  await ask('set-context', { sessionId: 's' })
  await ask('set-detached', true)
  expect(state()).toEqual({ detached: true, open: true, hostSessionId: 's' } satisfies SidebarWindowState)

  const window = labelled('sidebar')
  if (!window) throw new Error('no window')
  const commands = () => window.pushed.filter(([channel]) => channel === 'maker:rsb-window:command').length
  // The window exists, but its page hasn't reported presentation-ready, so the command waits and
  // nothing is pushed.
  expect([await ask('route-command', command), commands()]).toEqual(['queued', 0])
  await askFrom(window as unknown as AppWindow, 'maker:rsb-window:presentation-ready')
  // The entries are evaluated from left to right: the waiting command was delivered by the report
  // (1), the next goes straight through ('routed'), which makes 2.
  expect([commands(), await ask('route-command', command), commands()]).toEqual([1, 'routed', 2])

  // The user may close it: what is asked for opens it again.
  window.end(true)
  expect(state()).toMatchObject({ detached: true, open: false })
  // Closing made the earlier readiness void, so the command is queued again although the former
  // page had once been ready.
  expect(await ask('route-command', command)).toBe('queued')
  expect(state()).toMatchObject({ open: true })
  await ask('set-detached', false)
  expect(state()).toMatchObject({ detached: false, open: false })
  expect(labelled('sidebar')).toBeUndefined()
})

test('it is there again with the next start, unless the user had closed it', async () => {
  for (const closes of [true, false]) {
    const first = await start()
    await first.ask('set-detached', true)
    if (closes) labelled('sidebar')?.end(true)
    // Quitting has to begin before the windows end: a close during a quit leaves lastOpen as it
    // was, while one before it sets lastOpen to false.
    desktop.shell.lifecycle.quit()
    for (const window of desktop.windows()) window.end(false)
    first.stop()

    const second = await start()
    second.becomeReady()
    // The ready listener doesn't wait for the window to open, hence the polling. The detached
    // setting survives in both rounds; only the window itself depends on how it was closed.
    await expect.poll(() => labelled('sidebar') !== undefined).toBe(!closes)
    expect(second.state()).toMatchObject({ detached: true })
    second.stop()
  }
})

test('the window of usage belongs to the main one', async () => {
  const { main, askFrom } = await start()
  const other = await desktop.shell.windows.open({ label: 'secondary', route: '/' })
  await askFrom(other, 'resource-usage-window:open')
  expect(labelled('resource-usage')).toBeUndefined()
  await askFrom(main, 'resource-usage-window:open')
  // The second request finds the window and focuses it, so one remains.
  await askFrom(main, 'resource-usage-window:open')
  expect(desktop.windows().filter(({ label }) => label === 'resource-usage')).toHaveLength(1)
  // Minimising is noticed by a timer that looks once in 1000 ms; 3000 ms leave room for more than
  // one look.
  await main.minimize()
  await expect.poll(() => labelled('resource-usage'), { timeout: 3000 }).toBeUndefined()
})
