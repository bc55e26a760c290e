import type { Readable } from './useStore'

/** The common half of a store: one snapshot and the views that follow it. */
export class Store<Snapshot> implements Readable<Snapshot> {
  #snapshot: Snapshot
  readonly #listeners = new Set<() => void>()

  constructor(initial: Snapshot) {
    this.#snapshot = initial
  }

  readonly subscribe = (listener: () => void): (() => void) => {
    this.#listeners.add(listener)
    return () => this.#listeners.delete(listener)
  }

  readonly getSnapshot = (): Snapshot => this.#snapshot

  protected replace(next: Snapshot): void {
    if (Object.is(next, this.#snapshot)) return
    this.#snapshot = next
    for (const listener of [...this.#listeners]) listener()
  }
}
