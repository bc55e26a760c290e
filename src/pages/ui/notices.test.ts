/*
 * Runs the shared notice store under fake timers, so that long waits pass at once. Both tests end
 * with an empty list, because the same store serves the next one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { notices } from './notices'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('what was held leaves in its time when the notice under the pointer is gone', () => {
  notices.error('first')
  const { dismiss } = notices.info('second')
  notices.hold()
  vi.advanceTimersByTime(60_000)
  expect(notices.getSnapshot()).toHaveLength(2)
  dismiss()
  // The exit takes 300 ms, and only then does the error get its full 9000 ms anew: still there at
  // 5000, gone by 9600.
  vi.advanceTimersByTime(5000)
  expect(notices.getSnapshot().map(({ text }) => text)).toEqual(['first'])
  vi.advanceTimersByTime(10_000)
  expect(notices.getSnapshot()).toEqual([])
})

test('what is read stays when the notice beside it goes, until the pointer leaves', () => {
  let isInUse = true
  notices.watch(() => isInUse)
  notices.error('first')
  const { dismiss } = notices.info('second')
  notices.hold()
  dismiss()
  // The error's restarted time runs out in here, but the window is in use, so it stays without a
  // timer until `release`.
  vi.advanceTimersByTime(60_000)
  expect(notices.getSnapshot().map(({ text }) => text)).toEqual(['first'])
  isInUse = false
  notices.release()
  vi.advanceTimersByTime(10_000)
  expect(notices.getSnapshot()).toEqual([])
})
