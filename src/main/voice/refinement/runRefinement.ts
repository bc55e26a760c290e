import type { TidiedWords } from '@marnu/maker-shared/voice/runs'
import { continueText } from '../joinWords'

export interface RunRefinementOptions {
  /** `before`: what stands in front of it, tidied already. Fails when nobody can. */
  readonly refine: (heard: string, before: string, signal: AbortSignal) => Promise<string>
  readonly onTidied: (words: TidiedWords) => void
}

/** So much is tidied for good once a pause follows. What is shorter can still change by what is said after it. */
const SETTLED_CHARS = 600
const NOTHING: TidiedWords = { heard: '', text: '' }

/** Has what is said in a run tidied while the speaker pauses, so that little is left to do at the end. */
export class RunRefinement {
  readonly #options: RunRefinementOptions
  #settled = NOTHING
  #latest = NOTHING
  #underway: { readonly heard: string; readonly end: AbortController; readonly done: Promise<void> } | undefined

  constructor(options: RunRefinementOptions) {
    this.#options = options
  }

  /** Resolves when this text is tidied, or never will be. The last text that is asked for counts. */
  tidy(heard: string): Promise<void> {
    if (this.#underway?.heard === heard) return this.#underway.done
    this.#underway?.end.abort()
    if (heard === this.#latest.heard) return Promise.resolve()
    const end = new AbortController()
    this.#underway = { heard, end, done: this.#refine(heard, end.signal) }
    return this.#underway.done
  }

  /** This stands for what was heard up to there, and is tidied no more. */
  keep(words: TidiedWords): void {
    this.#settled = words
    // Its answer would be about more than that.
    this.#underway?.end.abort()
    this.#underway = undefined
  }

  cancel(): void {
    this.#underway?.end.abort()
  }

  async #refine(heard: string, signal: AbortSignal): Promise<void> {
    const settled = heard.startsWith(this.#settled.heard) ? this.#settled : NOTHING
    const rest = heard.slice(settled.heard.length).trim()
    // Why it stays as it is stands in the log.
    const text = rest ? await this.#options.refine(rest, settled.text, signal).catch(() => undefined) : rest
    if (text === undefined || signal.aborted) return
    this.#latest = { heard, text: continueText(settled.text, text) }
    if (rest.length >= SETTLED_CHARS) this.#settled = this.#latest
    this.#options.onTidied(this.#latest)
  }
}
