/** Time for everything that supervises a session. */
export interface SessionClock {
  now(): number
  /** Runs once after the delay and never keeps the process alive. The answer cancels it. */
  setTimer(run: () => void, delayMs: number): () => void
}

export const systemClock: SessionClock = {
  now: Date.now,
  setTimer(run, delayMs) {
    const timer = setTimeout(run, delayMs).unref()
    return () => clearTimeout(timer)
  },
}
