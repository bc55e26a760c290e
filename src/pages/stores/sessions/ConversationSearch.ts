import type {
  ConversationMatch,
  ConversationSearchRequest,
  ConversationSearchResult,
  SearchFilters,
  SearchOrder,
} from '@marnu/maker-shared/channels'
import { Store } from '../../ui/Store'
import { LatestQuestion } from '../LatestQuestion'

export interface ConversationSearchState {
  /** What the results are for; empty before the first answer. */
  readonly query: string
  readonly results: readonly ConversationMatch[]
  readonly failure?: unknown
}

/** Which sessions are looked through, and what stands first. */
export interface SearchScope {
  readonly filters: SearchFilters
  readonly sortBy: SearchOrder
}

export const WHOLE_SCOPE: SearchScope = { filters: {}, sortBy: 'relevance' }

const nothing: ConversationSearchState = { query: '', results: [] }

/** Searches while the user types. */
export class ConversationSearch extends Store<ConversationSearchState> {
  readonly #question: LatestQuestion<{ readonly query: string; readonly scope: SearchScope }>

  constructor(ask: (request: ConversationSearchRequest) => Promise<ConversationSearchResult>) {
    super(nothing)
    this.#question = new LatestQuestion(async ({ query, scope }) => {
      const state = await ask({ query, includeArchived: true, ...scope }).then(
        ({ results }) => ({ query, results }),
        (failure: unknown) => ({ query, results: [], failure }),
      )
      if (this.#question.latest) this.replace(state)
    })
  }

  /** Resolves once the results are those of what was typed last. */
  readonly search = (typed: string, scope: SearchScope = WHOLE_SCOPE): Promise<void> => {
    const query = typed.trim()
    const { latest } = this.#question
    if (!query) this.replace(nothing)
    const isSame = latest !== null && latest.query === query && latest.scope === scope
    return this.#question.put(isSame ? latest : query ? { query, scope } : null)
  }
}
