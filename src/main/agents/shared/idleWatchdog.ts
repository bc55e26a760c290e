export interface IdleWatchdogOptions {
  readonly budgetMs: number
  readonly sliceMs: number
  /** A slice that ends later than this was slept through, and its time doesn't count. */
  readonly suspendGapMs: number
  readonly onIdle: () => void
  readonly now?: () => number
}

/** Notices that nothing has come for too long. It waits in slices, so that a sleeping machine is no silent upstream. */
export class IdleWatchdog {
  readonly #options: IdleWatchdogOptions
  readonly #now: () => number
  #timer: NodeJS.Timeout | undefined
  #left = 0

  constructor(options: IdleWatchdogOptions) {
    this.#options = options
    this.#now = options.now ?? Date.now
  }

  /** Starts anew with the whole budget. */
  arm(): void {
    this.#left = this.#options.budgetMs
    this.#wait()
  }

  stop(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }

  #wait(): void {
    this.stop()
    const slice = Math.min(this.#left, this.#options.sliceMs)
    const startedAt = this.#now()
    this.#timer = setTimeout(() => {
      const elapsed = this.#now() - startedAt
      if (elapsed > slice + this.#options.suspendGapMs) return this.arm()
      this.#left -= slice
      if (this.#left > 0) this.#wait()
      else this.#options.onIdle()
    }, slice)
    this.#timer.unref()
  }
}
