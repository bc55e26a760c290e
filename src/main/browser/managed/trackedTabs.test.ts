/*
 * Checks which tabs are closed for resting too long or being too many, first on plain objects and
 * then on a tracker with a mocked close and a clock that the test moves by hand. The sweep is
 * called directly, so nothing waits for the real timer.
 */
import { expect, test, vi } from 'vitest'
import { silentLogger } from '../../sessions/records.testing'
import { createTrackedTabs, selectTrackedTabsToClose } from './trackedTabs'

const MINUTE = 60_000

test('the idle tab goes first, then the oldest of those that are too many', () => {
  const tabs = [5, 3, 11, 2, 4].map((age) => ({ age, lastUsedAt: -age * MINUTE, trackedAt: 0 }))
  const close = (limits: { idleMs: number; maxTabsPerSession: number }) =>
    selectTrackedTabsToClose(tabs, { now: 0, ...limits }).map(({ age }) => age)
  expect(close({ idleMs: 10 * MINUTE, maxTabsPerSession: 2 })).toEqual([11, 5, 4])
  expect(close({ idleMs: 0, maxTabsPerSession: 0 })).toEqual([])
})

test('what the user has touched, or an agent still uses, stays open', async () => {
  let now = 0
  const close = vi.fn(async () => {})
  const tracked = createTrackedTabs({ close, log: silentLogger, now: () => now })
  for (const id of ['forgotten', 'touched', 'clicked', 'busy']) tracked.opened('s', id)
  now += MINUTE
  tracked.touched('touched')
  await tracked.whileUsed('clicked', async () => tracked.touched('clicked'))
  // The work has just ended at the same clock time, so this still counts as the echo of the
  // agent's click and the tab stays tracked.
  tracked.touched('clicked')
  let end = () => {}
  const work = tracked.whileUsed('busy', () => new Promise<void>((resolve) => (end = resolve)))
  now += 120 * MINUTE
  await tracked.sweep()
  expect(close.mock.calls).toEqual([
    ['s', 'forgotten'],
    ['s', 'clicked'],
  ])
  end()
  await work
  tracked.dispose()
})
