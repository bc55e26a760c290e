/** Time for whatever waits or supervises. */
export interface Clock {
  now(): number
  /** Runs once after the delay and never keeps the process alive. The answer cancels it. */
  setTimer(run: () => void, delayMs: number): () => void
}

/** For how long something takes: the user or the network can set the computer's clock meanwhile. */
export const steadyNow = (): number => Math.round(performance.now())

export const systemClock: Clock = {
  now: Date.now,
  setTimer(run, delayMs) {
    const timer = setTimeout(run, delayMs).unref()
    return () => clearTimeout(timer)
  },
}
