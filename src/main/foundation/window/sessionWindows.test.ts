import { sessionChannels } from '@marnu/maker-shared/channels'
import { afterEach, expect, test } from 'vitest'
import { createFakeShell } from './fakeShell.testing'
import { closeSessionWindows, registerSessionWindows } from './sessionWindows'

const desktop = createFakeShell()
afterEach(desktop.dispose)

test('a session opens near the pointer in one window of its own, but not where a window of the app lies', async () => {
  const { shell, router } = desktop
  registerSessionWindows({ shell, router, backgroundColor: () => '#1f1f1e' })
  const main = await shell.windows.open({ label: 'main', route: '/#/cc-agent/s1' })
  const { openSessionInNewWindow, openSessionInNewWindowIfDroppedOutside } = sessionChannels.maker
  const workArea = { x: 0, y: 0, width: 2000, height: 1000 }
  const ask = (channel: { readonly name: string }, id: string, x: number) =>
    router.dispatch({ kind: 'window', window: main }, channel.name, [id, { x, y: 100, workArea }])

  expect(await ask(openSessionInNewWindowIfDroppedOutside, 's1', 300)).toBe(false)
  expect(desktop.windows()).toHaveLength(1)
  expect(await ask(openSessionInNewWindowIfDroppedOutside, 's1', 1900)).toBe(true)
  const second = desktop.windows()[1]
  expect(second?.options).toMatchObject({
    route: '/?secondaryWindow=1&bootSession=s1#/cc-agent/boot',
    bounds: { x: 1100, y: 80, width: 900, height: 760 },
  })

  await ask(openSessionInNewWindow, 's1', 0)
  expect([desktop.windows().length, second?.focused]).toEqual([2, 1])
  // It has gone on to another session since.
  if (second) second.place = '/?secondaryWindow=1&bootSession=s1#/cc-agent/s2'
  await ask(openSessionInNewWindow, 's2', 0)
  await ask(openSessionInNewWindow, 's1', 0)
  expect([desktop.windows().length, second?.focused]).toEqual([3, 2])
  closeSessionWindows(shell.windows)
  expect(desktop.windows().map(({ label }) => label)).toEqual(['main'])
})
