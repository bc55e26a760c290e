/** Keeps what was used last. */
export class ReviewLruCache<Key, Value> {
  readonly #entries = new Map<Key, Value>()
  readonly #limit: number

  constructor(limit: number) {
    this.#limit = limit
  }

  get size(): number {
    return this.#entries.size
  }

  get(key: Key): Value | undefined {
    const value = this.#entries.get(key)
    // Setting it again makes it the newest entry. A stored undefined looks like a missing key and
    // is not moved.
    if (value !== undefined) this.set(key, value)
    return value
  }

  set(key: Key, value: Value): void {
    // A Map leaves an existing key in its old place, so it must go before it can stand last.
    this.#entries.delete(key)
    this.#entries.set(key, value)
    // Keys come in order of insertion, the longest unused first.
    for (const oldest of this.#entries.keys()) {
      if (this.#entries.size <= this.#limit) return
      this.#entries.delete(oldest)
    }
  }
}
