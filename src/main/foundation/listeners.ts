import type { Unsubscribe } from '../../shell/types'
import type { Logger } from './types'

/** Listeners that are called in order; one that throws stops neither the others nor the caller. */
export class Listeners<Args extends readonly unknown[]> {
  readonly #listeners = new Set<(...args: Args) => void>()
  readonly #logger: Logger
  readonly #name: string

  constructor(name: string, logger: Logger) {
    this.#name = name
    this.#logger = logger
  }

  add(listener: (...args: Args) => void): Unsubscribe {
    // A wrapper of its own, so that a listener added twice is also removed twice.
    const entry = (...args: Args) => listener(...args)
    this.#listeners.add(entry)
    return () => void this.#listeners.delete(entry)
  }

  call(...args: Args): void {
    for (const listener of [...this.#listeners]) {
      try {
        listener(...args)
      } catch (error) {
        this.#logger.error(`${this.#name} listener threw`, { error })
      }
    }
  }

  clear(): void {
    this.#listeners.clear()
  }
}
