import type { ContentHit, ConversationMatch } from '@marnu/maker-shared/channels'
import type { TextMatch } from '@marnu/maker-shared/textMatches'

/** Of one session. */
const MAX_CONTENT_HITS = 3

export interface TitleHit extends TextMatch {
  readonly sessionId: string
}

/** Without its passage, which is only read for those that are shown. */
export type RankedHit = Omit<ContentHit, 'snippet'> & { readonly id: string; readonly sessionId: string }

export type RankedConversation = Omit<ConversationMatch, 'session' | 'contentHit' | 'contentHits'> & {
  readonly sessionId: string
  readonly hits: readonly RankedHit[]
}

/**
 * One list of both kinds of hits, the best first. Titles come before messages, and a session that is found by both before
 * all. Each list is in its own order, which decides between equals.
 */
export function mergeConversationSearchResults(
  titleHits: readonly TitleHit[],
  contentHits: readonly RankedHit[],
  limit: number,
): readonly RankedConversation[] {
  const found = new Map<string, RankedConversation>()
  for (const [place, { sessionId, score, indices }] of titleHits.entries()) {
    const rankScore = 2_000_000 + score * 100 - place
    const title = { titleMatchIndices: indices, titleScore: score }
    found.set(sessionId, { sessionId, matchKind: 'title', ...title, hits: [], rankScore })
  }
  for (const [place, hit] of contentHits.entries()) {
    found.set(hit.sessionId, addContentHit(found.get(hit.sessionId), hit, place))
  }
  return [...found.values()].sort((a, b) => b.rankScore - a.rankScore).slice(0, limit)
}

function addContentHit(known: RankedConversation | undefined, hit: RankedHit, place: number): RankedConversation {
  const { sessionId, score } = hit
  if (!known) {
    const rankScore = 1_000_000 + score * 10 - place
    return { sessionId, matchKind: 'content', titleMatchIndices: [], titleScore: null, hits: [hit], rankScore }
  }
  const hits = [...known.hits, hit].sort((a, b) => b.score - a.score).slice(0, MAX_CONTENT_HITS)
  if (known.titleScore === null) return { ...known, hits }
  return { ...known, hits, matchKind: 'both', rankScore: known.rankScore + 50_000 + score * 10 }
}
