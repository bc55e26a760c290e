/*
 * Tests when createEngagement reports and how decorateAddress places the id in a link. Fake timers
 * drive the clock, and each simulated window collects what it says in a list, so the tests compare
 * both the reports and their order.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createEngagement } from './engagement'
import { decorateAddress } from './ruvex/linker'

const MINUTE = 60_000
/**
 * Built from local parts, as the reported days are local dates too; month 2 is March.
 */
const noon = new Date(2026, 2, 9, 12).getTime()

beforeEach(() => void vi.useFakeTimers({ now: noon }))
afterEach(() => void vi.useRealTimers())

/** The windows of one app: they share storage and lock. */
function startWindows(count: number, locks?: Pick<LockManager, 'request'>) {
  // Created once per call, outside the loop, so all windows see the same shared time while their
  // lists and listeners stay separate.
  const stored = new Map<string, string>()
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  }
  return Array.from({ length: count }, () => {
    const said: string[] = []
    // Does nothing until the engagement starts watching, and again after it stops.
    let onUse = (_isAtWork: boolean) => {}
    const engagement = createEngagement({
      start: () => ({
        optInTracking: () => said.push('in'),
        optOutTracking: () => said.push('out'),
        pvEvent: ({ '#tag': tag }) => said.push(tag),
        userEvent: (_tag, date) => said.push(date),
      }),
      readUserId: () => 'ada',
      watchUse(listener) {
        onUse = listener
        return () => {
          onUse = () => {}
        }
      },
      log: { info() {}, warn() {}, error() {} },
      locks,
      storage,
      now: Date.now,
    })
    return { said, permit: engagement.applyAnalyticsPermission, use: (isAtWork = true) => onUse(isAtWork) }
  })
}

/**
 * Runs the work at once and excludes nobody; the windows here take turns anyway.
 */
const locks = { request: async (_name: string, work: () => unknown) => work() } as unknown as LockManager

test.each([
  ['with a lock', locks],
  ['without one', undefined],
  ['with one that fails', { request: async () => Promise.reject(new Error('no')) } as unknown as LockManager],
])('one window speaks for all within an interval, %s', async (_, given) => {
  const [first, second] = startWindows(2, given)
  for (const window of [first, second]) window?.permit(true)
  // The start at 12:00 blocks further reports until 12:30, so the clock moves on to 12:31.
  await vi.advanceTimersByTimeAsync(31 * MINUTE)
  for (const window of [first, second, first]) {
    window?.use()
    await vi.advanceTimersByTimeAsync(MINUTE)
  }
  expect(first?.said).toEqual(['app_start', '2026-03-09', 'app_engaged'])
  // At 12:32 the second window finds the shared time 12:31, stays silent and waits until 13:01.
  expect(second?.said).toEqual(['app_start', '2026-03-09'])
  // The second one goes by the time of the first.
  await vi.advanceTimersByTimeAsync(28 * MINUTE)
  // It is 13:02 now, past that limit.
  second?.use()
  // The lock answers through promises, so pending work has to run before the list is read.
  await vi.advanceTimersByTimeAsync(0)
  expect(second?.said.at(-1)).toBe('app_engaged')
})

test('a new day counts, though the last report was a moment ago', async () => {
  vi.setSystemTime(new Date(2026, 2, 9, 23, 50))
  const [window] = startWindows(1, locks)
  window?.permit(true)
  await vi.advanceTimersByTimeAsync(11 * MINUTE)
  // At 00:01 the interval from 23:50 still runs until 00:20, and merely looking at the window
  // doesn't override it.
  window?.use(false)
  expect(window?.said).toHaveLength(2)
  window?.use()
  await vi.advanceTimersByTimeAsync(0)
  expect(window?.said).toEqual(['app_start', '2026-03-09', 'app_engaged', '2026-03-10'])
})

test('nothing is said while the user does not want it', async () => {
  const [window] = startWindows(1, locks)
  window?.permit(false)
  window?.use()
  expect(window?.said).toEqual([])
  window?.permit(true)
  window?.permit(false)
  // Two days pass, so the user is reported again under a new date once permission returns.
  await vi.advanceTimersByTimeAsync(48 * 60 * MINUTE)
  window?.use()
  window?.permit(true)
  expect(window?.said).toEqual(['app_start', '2026-03-09', 'out', 'in', 'app_start', '2026-03-11'])
})

// An id already present is cut together with the parameters after it, which is why e=f disappears
// in the third case.
test.each([
  ['https://marnu.example/a', false, 'https://marnu.example/a?ruvex_id=1'],
  ['https://marnu.example/a?b=c#d', false, 'https://marnu.example/a?b=c&ruvex_id=1#d'],
  ['https://marnu.example/a?b=c&ruvex_id=0&e=f#d', false, 'https://marnu.example/a?b=c&ruvex_id=1#d'],
  ['https://marnu.example/?b=c#/d', true, 'https://marnu.example/?b=c#/d?ruvex_id=1'],
  ['https://marnu.example/#/d?e=f', true, 'https://marnu.example/#/d?e=f&ruvex_id=1'],
])('adds the id to %s', (address, isAfterHash, expected) => {
  expect(decorateAddress(address, isAfterHash, '1')).toBe(expected)
})
