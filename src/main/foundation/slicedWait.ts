import type { Clock } from './clock'

const SLICE_MS = 30_000
/** A slice that ends later than this was slept through. */
const SUSPEND_GAP_MS = 15_000

interface SlicedWait {
  onElapsed(): void
  /** A slice fired far too late: the machine slept. `repeat` waits that slice again. */
  onSuspended(slice: { readonly sliceMs: number; readonly elapsedMs: number }, repeat: () => void): void
}

/** Waits in short slices, so that time the machine spent asleep is not counted. The answer cancels the wait. */
export function waitInSlices(clock: Clock, totalMs: number, wait: SlicedWait): () => void {
  let remainingMs = totalMs
  let cancel = () => {}
  const startSlice = () => {
    const sliceMs = Math.min(remainingMs, SLICE_MS)
    const startedAt = clock.now()
    cancel = clock.setTimer(() => {
      const elapsedMs = clock.now() - startedAt
      if (elapsedMs > sliceMs + SUSPEND_GAP_MS) return wait.onSuspended({ sliceMs, elapsedMs }, startSlice)
      // A clock that was set back would otherwise prolong the wait for ever.
      remainingMs -= Math.max(elapsedMs, sliceMs)
      if (remainingMs > 0) startSlice()
      else wait.onElapsed()
    }, sliceMs)
  }
  startSlice()
  return () => cancel()
}
