/**
 * For what is asked with every key: one question at a time is on its way, and those that come meanwhile give way to the
 * latest. So no answer comes after a newer one.
 */
export class LatestQuestion<Question extends object> {
  readonly #ask: (question: Question) => Promise<void>
  #latest: Question | null = null
  #asked: Question | null = null
  #isAsking = false
  #answered = Promise.resolve()

  /** `ask` deals with the answer, and with a failure. */
  constructor(ask: (question: Question) => Promise<void>) {
    this.#ask = ask
  }

  get latest(): Question | null {
    return this.#latest
  }

  /** Resolves once the latest question is answered; null takes back what nobody wants to know any more. */
  put(question: Question | null): Promise<void> {
    this.#latest = question
    if (!this.#isAsking) this.#answered = this.#askForLatest()
    return this.#answered
  }

  async #askForLatest(): Promise<void> {
    this.#isAsking = true
    while (this.#latest && this.#latest !== this.#asked) {
      this.#asked = this.#latest
      await this.#ask(this.#asked)
    }
    this.#isAsking = false
  }
}
