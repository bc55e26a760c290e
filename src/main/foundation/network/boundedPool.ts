/** Keeps what was made for a key. When it is full, whatever was used longest ago is disposed of. */
export class BoundedPool<T> {
  readonly #entries = new Map<string, T>()
  readonly #limit: number
  readonly #dispose: (entry: T) => void

  constructor(limit: number, dispose: (entry: T) => void) {
    this.#limit = limit
    this.#dispose = dispose
  }

  get(key: string, create: () => T): T {
    const entry = this.#entries.get(key) ?? create()
    this.#entries.delete(key)
    this.#entries.set(key, entry)
    for (const [oldest, old] of this.#entries) {
      if (this.#entries.size <= this.#limit) break
      this.#entries.delete(oldest)
      this.#dispose(old)
    }
    return entry
  }

  destroy(): void {
    for (const entry of this.#entries.values()) this.#dispose(entry)
    this.#entries.clear()
  }
}
