import { steadyNow } from '../../foundation/clock'

/** A rough measure for all languages. */
const BYTES_PER_TOKEN = 4
const SAMPLE_MS = 500
const MAX_SAMPLES = 10

/** How much an agent has written in a turn, and how fast it writes just now. */
export class TokenSpeedMeter {
  readonly #now: () => number
  /** Of answers that are complete. */
  #counted = 0
  /** Of the one that streams; its end tells the exact number. */
  #guessed = 0
  #samples: { readonly at: number; readonly tokens: number }[] = []

  constructor(now: () => number = steadyNow) {
    this.#now = now
  }

  get outputTokens(): number {
    return Math.round(this.#counted + this.#guessed)
  }

  /** Tokens per second over the last few seconds; 0 while nothing is written. */
  get tokenSpeed(): number {
    const [first, last] = [this.#samples[0], this.#samples.at(-1)]
    if (!first || !last || first === last) return 0
    return Math.round(((last.tokens - first.tokens) * 1000) / (last.at - first.at))
  }

  /** True when there is something new to show. */
  add(text: string): boolean {
    this.#guessed += Buffer.byteLength(text) / BYTES_PER_TOKEN
    const at = this.#now()
    const last = this.#samples.at(-1)
    if (last && at - last.at < SAMPLE_MS) return false
    this.#samples = [...this.#samples, { at, tokens: this.#guessed }].slice(-MAX_SAMPLES)
    return last !== undefined
  }

  /** The answer begins. What was written of one that broke off counts no more. */
  begin(): void {
    this.#guessed = 0
    this.#samples = []
  }

  /** The answer is complete. */
  finish(outputTokens = this.#guessed): void {
    this.#counted += outputTokens
    this.begin()
  }
}
