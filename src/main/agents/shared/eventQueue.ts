/** Hands items from callbacks to their one reader, in order. After `end` the reader still gets what was pushed before. */
export class EventQueue<T> implements AsyncIterable<T> {
  /**
   * Items wait here only while no reader does, so this list and `#reader` are never both filled.
   */
  #items: T[] = []
  #reader: ((result: IteratorResult<T, undefined>) => void) | undefined
  #hasEnded = false

  push(item: T): void {
    if (this.#hasEnded) return
    const reader = this.#reader
    if (!reader) return void this.#items.push(item)
    // Cleared before the call: a second push would otherwise go to a promise already settled and
    // be lost.
    this.#reader = undefined
    reader({ done: false, value: item })
  }

  end(): void {
    this.#hasEnded = true
    this.#reader?.({ done: true, value: undefined })
    this.#reader = undefined
  }

  [Symbol.asyncIterator](): AsyncIterator<T, undefined> {
    return {
      next: () => {
        if (this.#items.length) return Promise.resolve({ done: false, value: this.#items.shift() as T })
        if (this.#hasEnded) return Promise.resolve({ done: true, value: undefined })
        return new Promise((resolve) => {
          // Only one `next` may wait at a time; another would take its place and leave the first
          // unsettled.
          this.#reader = resolve
        })
      },
      // A reader that breaks off its loop comes here; later pushes are dropped.
      return: () => {
        this.#items = []
        this.end()
        return Promise.resolve({ done: true, value: undefined })
      },
    }
  }
}
