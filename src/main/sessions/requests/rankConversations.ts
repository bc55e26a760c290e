import type { ContentHit, ConversationMatch, SearchOrder } from '@marnu/maker-shared/channels'
import type { TextMatch } from '@marnu/maker-shared/textMatches'

/** Of one session. */
const MAX_CONTENT_HITS = 3

export interface TitleHit extends TextMatch {
  readonly sessionId: string
  readonly updatedAt: number
}

/** One whose project is called as the search says. */
export type ProjectHit = Pick<TitleHit, 'sessionId' | 'updatedAt'>

/** Without its passage, which is only read for those that are shown. */
export type RankedHit = Omit<ContentHit, 'snippet'> & { readonly id: string; readonly sessionId: string }

export type RankedConversation = Omit<ConversationMatch, 'session' | 'contentHit' | 'contentHits'> & {
  readonly sessionId: string
  readonly hits: readonly RankedHit[]
  /** When what was found was said, or the session changed last. */
  readonly latestAt: number
}

/**
 * One list of all kinds of hits, the best first. Titles come before projects and these before messages, and a session that is
 * found by its title and its messages before all. Each list is in its own order, which decides between equals. The newest first is an order of its own.
 */
export function mergeConversationSearchResults(
  titleHits: readonly TitleHit[],
  projectHits: readonly ProjectHit[],
  contentHits: readonly RankedHit[],
  limit: number,
  sortBy: SearchOrder = 'relevance',
): readonly RankedConversation[] {
  const found = new Map<string, RankedConversation>()
  for (const [place, { sessionId, updatedAt, score, indices }] of titleHits.entries()) {
    const rankScore = 2_000_000 + score * 100 - place
    const title = { titleMatchIndices: indices, titleScore: score }
    found.set(sessionId, { sessionId, matchKind: 'title', ...title, hits: [], rankScore, latestAt: updatedAt })
  }
  for (const [place, { sessionId, updatedAt }] of projectHits.entries()) {
    if (found.has(sessionId)) continue
    const title = { titleMatchIndices: [], titleScore: null }
    const rankScore = 1_900_000 - place
    found.set(sessionId, { sessionId, matchKind: 'project', ...title, hits: [], rankScore, latestAt: updatedAt })
  }
  for (const [place, hit] of contentHits.entries()) {
    found.set(hit.sessionId, addContentHit(found.get(hit.sessionId), hit, place))
  }
  const isBefore = {
    relevance: (a: RankedConversation, b: RankedConversation) => b.rankScore - a.rankScore,
    newest: (a: RankedConversation, b: RankedConversation) => b.latestAt - a.latestAt,
  }[sortBy]
  return [...found.values()].sort(isBefore).slice(0, limit)
}

function addContentHit(known: RankedConversation | undefined, hit: RankedHit, place: number): RankedConversation {
  const { sessionId, score } = hit
  const saidAt = Date.parse(hit.createdAt)
  if (!known) {
    const rankScore = 1_000_000 + score * 10 - place
    const title = { titleMatchIndices: [], titleScore: null }
    return { sessionId, matchKind: 'content', ...title, hits: [hit], rankScore, latestAt: saidAt }
  }
  const hits = [...known.hits, hit].sort((a, b) => b.score - a.score).slice(0, MAX_CONTENT_HITS)
  const latestAt = Math.max(known.latestAt, saidAt)
  if (known.titleScore === null) return { ...known, hits, latestAt }
  return { ...known, hits, matchKind: 'both', rankScore: known.rankScore + 50_000 + score * 10, latestAt }
}
