import type { SessionClock } from './clock'
import { TURN_STALL_SLICE_MS, TURN_STALL_SUSPEND_GAP_MS } from './limits'

interface SlicedWait {
  onElapsed(): void
  /** A slice fired far too late: the machine slept. `repeat` waits that slice again. */
  onSuspended(slice: { readonly sliceMs: number; readonly elapsedMs: number }, repeat: () => void): void
}

/** Waits in short slices, so that time the machine spent asleep is not counted. The answer cancels the wait. */
export function waitInSlices(clock: SessionClock, totalMs: number, wait: SlicedWait): () => void {
  let remainingMs = totalMs
  let cancel = () => {}
  const startSlice = () => {
    const sliceMs = Math.min(remainingMs, TURN_STALL_SLICE_MS)
    const startedAt = clock.now()
    cancel = clock.setTimer(() => {
      const elapsedMs = clock.now() - startedAt
      if (elapsedMs > sliceMs + TURN_STALL_SUSPEND_GAP_MS) return wait.onSuspended({ sliceMs, elapsedMs }, startSlice)
      // A clock that was set back would otherwise prolong the wait for ever.
      remainingMs -= Math.max(elapsedMs, sliceMs)
      if (remainingMs > 0) startSlice()
      else wait.onElapsed()
    }, sliceMs)
  }
  startSlice()
  return () => cancel()
}
