/*
 * Drives waitInSlices with fake timers and a clock that can jump ahead of them, the way a sleeping
 * machine would.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { systemClock } from './clock'
import { waitInSlices } from './slicedWait'

it('counts silence, and not the sleep of the machine', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const onElapsed = vi.fn()
  let slept = 0
  const clock = { ...systemClock, now: () => Date.now() + slept }
  const wait = (): (() => void) => waitInSlices(clock, 100_000, { onElapsed, onSuspended: wait })
  wait()
  vi.advanceTimersByTime(29_000)
  // The clock jumps an hour while the timers stand still. The wait starts over through
  // onSuspended, so 129 seconds of timers are not enough, but 130 are.
  slept = 3_600_000
  vi.advanceTimersByTime(100_000)
  expect(onElapsed).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1000)
  expect(onElapsed).toHaveBeenCalledOnce()
  // Starts a wait and cancels it at once, so the count must stay at one.
  wait()()
  vi.advanceTimersByTime(200_000)
  expect(onElapsed).toHaveBeenCalledOnce()
})
