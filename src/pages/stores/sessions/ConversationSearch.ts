import type {
  ConversationMatch,
  ConversationSearchRequest,
  ConversationSearchResult,
} from '@marnu/maker-shared/channels'
import { Store } from '../../ui/Store'

export interface ConversationSearchState {
  /** What the results are for; empty before the first answer. */
  readonly query: string
  readonly results: readonly ConversationMatch[]
  readonly failure?: unknown
}

const nothing: ConversationSearchState = { query: '', results: [] }

/** Searches while the user types. One question at a time is on its way; those typed meanwhile give way to the latest. */
export class ConversationSearch extends Store<ConversationSearchState> {
  readonly #ask: (request: ConversationSearchRequest) => Promise<ConversationSearchResult>
  #wanted = ''
  #isAsking = false
  #asking = Promise.resolve()

  constructor(ask: (request: ConversationSearchRequest) => Promise<ConversationSearchResult>) {
    super(nothing)
    this.#ask = ask
  }

  /** Resolves once the results are those of what was typed last. */
  readonly search = (typed: string): Promise<void> => {
    this.#wanted = typed.trim()
    if (!this.#wanted) this.replace(nothing)
    if (!this.#isAsking) this.#asking = this.#askForLatest()
    return this.#asking
  }

  async #askForLatest(): Promise<void> {
    this.#isAsking = true
    while (this.#wanted && this.#wanted !== this.getSnapshot().query) {
      const query = this.#wanted
      const state = await this.#ask({ query, includeArchived: true }).then(
        ({ results }) => ({ query, results }),
        (failure: unknown) => ({ query, results: [], failure }),
      )
      if (this.#wanted) this.replace(state)
    }
    this.#isAsking = false
  }
}
