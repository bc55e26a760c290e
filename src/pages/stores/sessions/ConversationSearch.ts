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
  /** More sessions match. The next ones can be shown, or there are too many. */
  readonly rest?: 'next' | 'too-many'
  readonly failure?: unknown
}

/** Which sessions are looked through, and what stands first. */
export interface SearchScope {
  readonly filters: SearchFilters
  readonly sortBy: SearchOrder
}

export const WHOLE_SCOPE: SearchScope = { filters: {}, sortBy: 'relevance' }

interface Question {
  readonly query: string
  readonly scope: SearchScope
  readonly count: number
}

const FIRST_COUNT = 24
/** Nobody reads on to the end of more, and the host answers no more than one beyond it. */
const MAX_COUNT = 99
const nothing: ConversationSearchState = { query: '', results: [] }

/** Searches while the user types. */
export class ConversationSearch extends Store<ConversationSearchState> {
  readonly #question: LatestQuestion<Question>

  constructor(ask: (request: ConversationSearchRequest) => Promise<ConversationSearchResult>) {
    super(nothing)
    this.#question = new LatestQuestion(async ({ query, scope, count }) => {
      // One more tells whether there are others.
      const state = await ask({ query, includeArchived: true, ...scope, limit: count + 1 }).then(
        ({ results }): ConversationSearchState => ({
          query,
          results: results.slice(0, count),
          ...(results.length > count && { rest: count < MAX_COUNT ? 'next' : 'too-many' }),
        }),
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
    return this.#question.put(isSame ? latest : query ? { query, scope, count: FIRST_COUNT } : null)
  }

  readonly showNext = (): void => {
    const { latest } = this.#question
    if (latest) void this.#question.put({ ...latest, count: MAX_COUNT })
  }
}
