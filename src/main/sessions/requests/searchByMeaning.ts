/*
 * Answers a search by likeness of meaning instead of by letters. The raw request is parsed and
 * scoped just as for the word search, the embedder finds messages with a likeness for each, and
 * then passages and session rows are read for those hits. Results keep the order of the hits, and
 * the likeness serves both as the score of the message and as the rank.
 */
import type { ConversationMatch } from '@marnu/maker-shared/channels'
import { type ChatHistoryEmbedder, MAX_FOUND_SESSIONS } from '../../embeddings'
import type { OwnerWork } from '../../foundation/ownerWork'
import { selectSessionsByIds } from '../rows/sessionQueries'
import { parseSearch, readPassages, scopeOf } from './searchConversations'

/** Sessions in which somebody said something like it, in other words. */
export async function searchByMeaning(
  owner: OwnerWork,
  embedder: Pick<ChatHistoryEmbedder, 'find'>,
  request: unknown,
): Promise<readonly ConversationMatch[]> {
  const search = parseSearch(request)
  const scope = await scopeOf(owner, search, Date.now())
  const hits = await embedder.find(search.query, scope, Math.min(search.limit, MAX_FOUND_SESSIONS))
  const passages = await readPassages(owner, search.query, hits)
  const rows = await selectSessionsByIds(
    owner.db,
    hits.map(({ sessionId }) => sessionId),
  )
  const sessions = new Map(rows.map((row) => [row.id, row]))
  return hits.flatMap(({ id, sessionId, clientId, role, createdAt, likeness }) => {
    const session = sessions.get(sessionId)
    // A hit whose session has no row is dropped, so there can be fewer results than hits.
    if (!session) return []
    const snippet = passages.get(id) ?? ''
    const hit = { clientId, role, snippet, createdAt: new Date(createdAt).toISOString(), score: likeness }
    return {
      session,
      matchKind: 'meaning',
      titleMatchIndices: [],
      titleScore: null,
      contentHit: hit,
      contentHits: [hit],
      rankScore: likeness,
    }
  })
}
