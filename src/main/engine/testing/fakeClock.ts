import type { Clock } from '../../foundation/clock'

interface Timer {
  readonly at: number
  readonly run: () => void
}

/** Time that passes only when a test says so. */
export class FakeClock implements Clock {
  #now = 1_000_000
  #timers: Timer[] = []

  now(): number {
    return this.#now
  }

  setTimer(run: () => void, delayMs: number): () => void {
    const timer = { at: this.#now + delayMs, run }
    this.#timers.push(timer)
    return () => {
      this.#timers = this.#timers.filter((other) => other !== timer)
    }
  }

  /** Lets time pass; each timer fires when it is due. */
  async advance(ms: number): Promise<void> {
    await settled()
    const end = this.#now + ms
    for (let next = this.#next(end); next; next = this.#next(end)) {
      this.#now = Math.max(this.#now, next.at)
      await this.#fire(next)
    }
    this.#now = end
    await settled()
  }

  /** The machine sleeps: timers that were due meanwhile fire late, all at its end. */
  async sleep(ms: number): Promise<void> {
    await settled()
    this.#now += ms
    for (const timer of this.#timers.filter(({ at }) => at <= this.#now)) await this.#fire(timer)
  }

  #next(until: number): Timer | undefined {
    return this.#timers.filter(({ at }) => at <= until).sort((a, b) => a.at - b.at)[0]
  }

  async #fire(timer: Timer): Promise<void> {
    this.#timers = this.#timers.filter((other) => other !== timer)
    timer.run()
    await settled()
  }
}

/** Everything that only waits for promises has run. */
export function settled(): Promise<void> {
  return new Promise((resolve) => setImmediate(resolve))
}
