import type { ConversationSearchRequest, ConversationSearchResult } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { DESKTOP_TASK_LIST_SESSION_SOURCES } from '@marnu/maker-shared/sessionSources'
import { foldCase, fuzzyTitleMatch, isWordBoundary } from '@marnu/maker-shared/textMatches'
import { requireBoolean, requireInteger, requireObject } from '../../foundation/arguments'
import type { OwnerWork } from '../../foundation/ownerWork'
import { messageSearchStatement } from '../../localDb'
import { MAX_TITLE_CHARS } from '../limits'
import { selectSessionsByIds } from '../rows/sessionQueries'
import { mergeConversationSearchResults, type RankedHit, type TitleHit } from './rankConversations'

const DEFAULT_LIMIT = 24
const MAX_LIMIT = 100
/** A longer text finds no more than its beginning. */
const MAX_QUERY_CHARS = 256
/** The newest titles that hold the letters. */
const MAX_TITLES = 500
const CONTENT_PAGE_LIMIT = 200
const CONTENT_MAX_PAGES = 4

/** Finds sessions by their titles and by what was said in them. All of the work is done where the database lives. */
export async function searchConversations(owner: OwnerWork, value: unknown): Promise<ConversationSearchResult> {
  const { query, limit, includeArchived } = parseSearch(value)
  const statuses = includeArchived ? ['active', 'archived'] : ['active']
  const titles = await findTitles(owner, query, statuses)
  const { hits, poolCapped } = await collectContentHitsUntilUniqueSessions(owner, query, statuses, 2 * limit)
  const ranked = mergeConversationSearchResults(titles, hits, limit)
  const passages = await readPassages(
    owner,
    query,
    ranked.flatMap((match) => match.hits),
  )
  const rows = await selectSessionsByIds(
    owner.db,
    ranked.map(({ sessionId }) => sessionId),
  )
  const sessions = new Map(rows.map((row) => [row.id, row]))
  const results = ranked.flatMap(({ sessionId, hits: ownHits, ...match }) => {
    const session = sessions.get(sessionId)
    const contentHits = ownHits.map(({ id, sessionId: _, ...hit }) => ({ ...hit, snippet: passages.get(id) ?? '' }))
    return session ? [{ ...match, session, contentHits, contentHit: contentHits[0] ?? null }] : []
  })
  return { query, poolCapped, results }
}

function parseSearch(value: unknown): Required<ConversationSearchRequest> {
  const { query, limit = DEFAULT_LIMIT, includeArchived = false } = requireObject(value, 'request')
  const text = typeof query === 'string' ? query.trim() : ''
  if (!text) throwIpcError('INVALID_PARAMS', 'query is required')
  return {
    query: text.slice(0, MAX_QUERY_CHARS),
    limit: requireInteger(limit, 'limit', { min: 1, max: MAX_LIMIT }),
    includeArchived: requireBoolean(includeArchived, 'includeArchived'),
  }
}

async function findTitles(owner: OwnerWork, query: string, statuses: readonly string[]): Promise<readonly TitleHit[]> {
  if (query.length > MAX_TITLE_CHARS) return []
  const candidates = await owner.db.query<{ id: string; title: string }>(
    `SELECT id, title FROM sessions
     WHERE title LIKE ? ESCAPE '\\' AND status IN (SELECT value FROM json_each(?))
       AND source IN (SELECT value FROM json_each(?)) AND hidden_at IS NULL AND orca_role IS NOT 'worker'
     ORDER BY updated_at DESC LIMIT ?`,
    [scatteredPattern(query), JSON.stringify(statuses), JSON.stringify(DESKTOP_TASK_LIST_SESSION_SOURCES), MAX_TITLES],
  )
  return candidates.flatMap(({ id, title }) => {
    const match = fuzzyTitleMatch(title, query)
    return match && isReadableMatch(title, query, match.indices) ? [{ sessionId: id, ...match }] : []
  })
}

/** The letters in their order. LIKE knows the small and large form of Latin letters only, so others are left open. */
function scatteredPattern(query: string): string {
  const letters = [...query].filter((letter) => letter <= '\x7f' || letter.toLowerCase() === letter.toUpperCase())
  return `%${letters.map((letter) => `${letter.replace(/[\\%_]/, '\\$&')}%`).join('')}`
}

/** The text itself, or beginnings of words. Letters picked from all over a long title mean nothing to its reader. */
function isReadableMatch(title: string, query: string, indices: readonly number[]): boolean {
  if (foldCase(title).includes(foldCase(query))) return true
  return indices.every((index, place) => index - 1 === indices[place - 1] || isWordBoundary(title, index))
}

/**
 * The best messages, from so many sessions if there are that many. A search looks at the newest matches only, so each
 * page leaves out the sessions that have been found: one that is full of the word can't hide the others.
 */
async function collectContentHitsUntilUniqueSessions(
  owner: OwnerWork,
  query: string,
  statuses: readonly string[],
  targetUniqueSessions: number,
): Promise<{ readonly hits: readonly RankedHit[]; readonly poolCapped: boolean }> {
  const hits: RankedHit[] = []
  const found = new Set<string>()
  let poolCapped = true
  for (let page = 0; poolCapped && page < CONTENT_MAX_PAGES && found.size < targetUniqueSessions; page++) {
    const statement = messageSearchStatement({
      query,
      poolLimit: CONTENT_PAGE_LIMIT,
      sessionStatuses: statuses,
      sessionSources: DESKTOP_TASK_LIST_SESSION_SOURCES,
      excludeCleared: true,
      excludeHidden: true,
      ...(found.size && { excludedSessionIds: [...found] }),
    })
    if (!statement) return { hits, poolCapped: false }
    const rows = await owner.db.query<Omit<RankedHit, 'createdAt'> & { createdAt: number }>(
      `SELECT id, sessionId, clientId, role, createdAt, score FROM (${statement.sql})`,
      statement.params,
    )
    hits.push(...rows.map((row) => ({ ...row, createdAt: new Date(row.createdAt).toISOString() })))
    for (const { sessionId } of rows) found.add(sessionId)
    poolCapped = rows.length === CONTENT_PAGE_LIMIT
  }
  return { hits, poolCapped }
}

async function readPassages(owner: OwnerWork, query: string, hits: readonly RankedHit[]): Promise<Map<string, string>> {
  const rows = await owner.db.query<{ id: string; passage: string }>(
    `SELECT id, matching_passage(role, content, ?) AS passage
     FROM messages WHERE id IN (SELECT value FROM json_each(?))`,
    [query, JSON.stringify(hits.map(({ id }) => id))],
  )
  return new Map(rows.map(({ id, passage }) => [id, passage]))
}
