interface Thought {
  readonly id: string
  readonly text: string
}

/** The last thought of an answer that isn't complete. Where the answer breaks off, the next thought goes on in its place. */
export class LastThought {
  #thought: Thought | undefined
  #isBrokenOff = false

  note(thought: Thought): void {
    this.#thought = thought
    this.#isBrokenOff = false
  }

  noteRetry(): void {
    this.#isBrokenOff = true
  }

  get brokenOff(): Thought | undefined {
    return this.#isBrokenOff ? this.#thought : undefined
  }

  forget(): void {
    this.#thought = undefined
  }
}
