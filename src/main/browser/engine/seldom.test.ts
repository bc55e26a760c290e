/*
 * Runs `seldom` on a fake clock, one millisecond for each number told.
 */
import { expect, test, vi } from 'vitest'
import { seldom } from './seldom'

test('a page that never stops telling is heard a few times, and its last word always', () => {
  vi.useFakeTimers()
  const heard: number[] = []
  const tell = seldom<number>(300, (news) => heard.push(news))
  for (let count = 0; count < 1000; count++) {
    tell(count)
    vi.advanceTimersByTime(1)
  }
  // Four so far: 0 at once, then 299, 599 and 899 as the pauses end.
  expect(heard.length).toBeLessThan(6)
  vi.advanceTimersByTime(1000)
  vi.useRealTimers()
  expect([heard[0], heard.at(-1)]).toEqual([0, 999])
})
