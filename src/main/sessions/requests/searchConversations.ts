import { AGENT_KINDS, toStoredAgentKind } from '@marnu/maker-shared/agentKinds'
import {
  ACTIVITY_SPAN_MS,
  ACTIVITY_SPANS,
  type ConversationSearchResult,
  SEARCH_ORDERS,
  SEARCHED_STATUSES,
  type SearchFilters,
  type SearchOrder,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { projectFolderOf } from '@marnu/maker-shared/managedWorktrees'
import { baseName } from '@marnu/maker-shared/paths'
import { projectIdentityOf, projectKeyComparisonKey } from '@marnu/maker-shared/projectKeys'
import type { SessionStatus } from '@marnu/maker-shared/sessionRecords'
import { foldCase, fuzzyTitleMatch, isWordBoundary } from '@marnu/maker-shared/textMatches'
import { requireBoolean, requireEnum, requireInteger, requireObject, requireString } from '../../foundation/arguments'
import type { OwnerWork } from '../../foundation/ownerWork'
import { type MessageSearchRequest, messageSearchStatement, sessionConditions } from '../../localDb'
import { MAX_TITLE_CHARS } from '../limits'
import { IS_LISTED } from '../rows/isListed'
import { selectSessionsByIds } from '../rows/sessionQueries'
import { mergeConversationSearchResults, type ProjectHit, type RankedHit, type TitleHit } from './rankConversations'

const DEFAULT_LIMIT = 24
const MAX_LIMIT = 100
/** A longer text finds no more than its beginning. */
const MAX_QUERY_CHARS = 256
/** Titles that hold the letters: first those that are the text, have words that begin with it, or hold it anywhere. */
const MAX_TITLES = 500
const MAX_FOLDERS = 100
/** Fewer letters begin the names of too many projects. */
const MIN_PROJECT_CHARS = 2
/** Sessions of projects that are called so. Whoever wants to see more narrows the search to the project. */
const MAX_OF_PROJECTS = 5
const CONTENT_PAGE_LIMIT = 200
const CONTENT_MAX_PAGES = 4

interface Search {
  readonly query: string
  readonly limit: number
  readonly sortBy: SearchOrder
  readonly filters: SearchFilters
  readonly statuses: readonly SessionStatus[]
}

/** The sessions that are searched, as the database knows them. */
type Scope = Required<Pick<MessageSearchRequest, 'sessionStatuses' | 'sessionCondition'>> &
  Pick<MessageSearchRequest, 'workingDirs' | 'agentKind' | 'activeSinceMs'>

/** Finds sessions by their titles and by what was said in them. All of the work is done where the database lives. */
export async function searchConversations(
  owner: OwnerWork,
  value: unknown,
  now = Date.now(),
): Promise<ConversationSearchResult> {
  const search = parseSearch(value)
  const { query, limit, sortBy } = search
  const scope = await scopeOf(owner, search, now)
  // Nothing would be found, but every message that holds the words looked at.
  if (scope.workingDirs?.length === 0) return { query, poolCapped: false, results: [] }
  const titles = await findTitles(owner, query, scope)
  const ofProjects = await findOfProjects(owner, query, scope)
  const { hits, poolCapped } = await collectContentHitsUntilUniqueSessions(owner, query, scope, 2 * limit)
  const ranked = mergeConversationSearchResults(titles, ofProjects, hits, limit, sortBy)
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
  const results = ranked.flatMap(({ sessionId, hits: ownHits, latestAt: _, ...match }) => {
    const session = sessions.get(sessionId)
    const contentHits = ownHits.map(({ id, sessionId: __, ...hit }) => ({ ...hit, snippet: passages.get(id) ?? '' }))
    return session ? [{ ...match, session, contentHits, contentHit: contentHits[0] ?? null }] : []
  })
  return { query, poolCapped, results }
}

export function parseSearch(value: unknown): Search {
  const given = requireObject(value, 'request')
  const { query, limit = DEFAULT_LIMIT, includeArchived = false, sortBy = 'relevance' } = given
  const text = typeof query === 'string' ? query.trim() : ''
  if (!text) throwIpcError('INVALID_PARAMS', 'query is required')
  const filters = parseFilters(given.filters)
  const status = filters.status ?? (requireBoolean(includeArchived, 'includeArchived') ? 'all' : 'active')
  return {
    query: text.slice(0, MAX_QUERY_CHARS),
    limit: requireInteger(limit, 'limit', { min: 1, max: MAX_LIMIT }),
    sortBy: requireEnum(sortBy, SEARCH_ORDERS, 'sortBy'),
    filters,
    statuses: status === 'all' ? ['active', 'archived'] : [status],
  }
}

function parseFilters(value: unknown): SearchFilters {
  if (value === undefined) return {}
  const { workingDirs, agentKind = 'all', status, lastActivity = 'all' } = requireObject(value, 'filters')
  if (workingDirs !== undefined && !(Array.isArray(workingDirs) && workingDirs.length <= MAX_FOLDERS)) {
    throwIpcError('INVALID_PARAMS', `filters.workingDirs must be a list of at most ${MAX_FOLDERS} folders`)
  }
  return {
    agentKind: requireEnum(agentKind, ['all', ...AGENT_KINDS], 'filters.agentKind'),
    lastActivity: requireEnum(lastActivity, ACTIVITY_SPANS, 'filters.lastActivity'),
    ...(status !== undefined && { status: requireEnum(status, SEARCHED_STATUSES, 'filters.status') }),
    ...(workingDirs && { workingDirs: workingDirs.map((folder: unknown) => requireString(folder, 'folder')) }),
  }
}

export async function scopeOf(owner: OwnerWork, { filters, statuses }: Search, now: number): Promise<Scope> {
  const { workingDirs, agentKind = 'all', lastActivity = 'all' } = filters
  return {
    sessionStatuses: statuses,
    sessionCondition: IS_LISTED,
    ...(agentKind !== 'all' && { agentKind: toStoredAgentKind(agentKind) }),
    ...(lastActivity !== 'all' && { activeSinceMs: now - ACTIVITY_SPAN_MS[lastActivity] }),
    ...(workingDirs && { workingDirs: await foldersOfProjects(owner, workingDirs) }),
  }
}

/** Where sessions of these projects work: in their folders, and in worktrees of them. */
async function foldersOfProjects(owner: OwnerWork, projects: readonly string[]): Promise<readonly string[]> {
  const wanted = new Set(projects.map(projectIdentityOf))
  const folders = await listProjectFolders(owner)
  return folders.filter((folder) => wanted.has(projectIdentityOf(projectFolderOf(folder))))
}

async function listProjectFolders({ db }: OwnerWork): Promise<readonly string[]> {
  const rows = await db.query<{ folder: string }>(
    "SELECT DISTINCT working_dir AS folder FROM sessions WHERE workspace_kind = 'project' AND working_dir <> ''",
  )
  return rows.map(({ folder }) => folder)
}

/** The latest sessions of the projects whose name begins so, or has a word that does. */
async function findOfProjects(owner: OwnerWork, query: string, scope: Scope): Promise<readonly ProjectHit[]> {
  // Within a project all would be found.
  if (query.length < MIN_PROJECT_CHARS || scope.workingDirs) return []
  const aliases = await owner.db.query<{ key: string; alias: string }>(
    'SELECT project_key AS key, alias FROM project_aliases',
  )
  const aliasOf = new Map(aliases.map(({ key, alias }) => [projectKeyComparisonKey(key), alias]))
  const wanted = foldCase(query)
  const workingDirs = (await listProjectFolders(owner)).filter((folder) => {
    const project = projectFolderOf(folder)
    const name = aliasOf.get(projectIdentityOf(project)) ?? baseName(project)
    const folded = foldCase(name)
    for (let at = folded.indexOf(wanted); at >= 0; at = folded.indexOf(wanted, at + 1)) {
      if (isWordBoundary(name, at)) return true
    }
    return false
  })
  if (!workingDirs.length) return []
  const { sql, params } = sessionConditions({ ...scope, workingDirs })
  return owner.db.query<ProjectHit>(
    `SELECT id AS sessionId, updated_at AS updatedAt FROM sessions WHERE ${sql} ORDER BY updated_at DESC LIMIT ?`,
    [...params, MAX_OF_PROJECTS],
  )
}

async function findTitles(owner: OwnerWork, query: string, scope: Scope): Promise<readonly TitleHit[]> {
  if (query.length > MAX_TITLE_CHARS) return []
  const { sql, params } = sessionConditions(scope)
  const literal = query.replace(/[\\%_]/g, '\\$&')
  const candidates = await owner.db.query<{ id: string; title: string; updatedAt: number }>(
    `SELECT id, title, updated_at AS updatedAt FROM sessions WHERE title LIKE ? ESCAPE '\\' AND ${sql}
     ORDER BY title LIKE ? ESCAPE '\\' DESC, ' ' || title LIKE ? ESCAPE '\\' DESC, title LIKE ? ESCAPE '\\' DESC,
       updated_at DESC
     LIMIT ?`,
    [scatteredPattern(query), ...params, literal, `% ${literal}%`, `%${literal}%`, MAX_TITLES],
  )
  return candidates.flatMap(({ id, title, updatedAt }) => {
    const match = fuzzyTitleMatch(title, query)
    return match && isReadableMatch(title, query, match.indices) ? [{ sessionId: id, updatedAt, ...match }] : []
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
  scope: Scope,
  targetUniqueSessions: number,
): Promise<{ readonly hits: readonly RankedHit[]; readonly poolCapped: boolean }> {
  const hits: RankedHit[] = []
  const found = new Set<string>()
  // A last word of which there is plenty needs no longer ones that begin with it.
  let isFinished = true
  let poolCapped = true
  for (let page = 0; poolCapped && page < CONTENT_MAX_PAGES && found.size < targetUniqueSessions; page++) {
    const read = (asFinished: boolean) => readContentPage(owner, query, scope, [...found], asFinished)
    let rows = await read(isFinished)
    if (isFinished && rows.length < CONTENT_PAGE_LIMIT) {
      isFinished = false
      rows = await read(isFinished)
    }
    hits.push(...rows)
    for (const { sessionId } of rows) found.add(sessionId)
    poolCapped = rows.length === CONTENT_PAGE_LIMIT
  }
  return { hits, poolCapped }
}

async function readContentPage(
  owner: OwnerWork,
  query: string,
  scope: Scope,
  excludedSessionIds: readonly string[],
  isFinished: boolean,
): Promise<readonly RankedHit[]> {
  const statement = messageSearchStatement({
    query,
    isFinished,
    poolLimit: CONTENT_PAGE_LIMIT,
    ...scope,
    excludeCleared: true,
    ...(excludedSessionIds.length && { excludedSessionIds }),
  })
  if (!statement) return []
  const rows = await owner.db.query<Omit<RankedHit, 'createdAt'> & { createdAt: number }>(
    `SELECT id, sessionId, clientId, role, createdAt, score FROM (${statement.sql})`,
    statement.params,
  )
  return rows.map((row) => ({ ...row, createdAt: new Date(row.createdAt).toISOString() }))
}

export async function readPassages(
  owner: OwnerWork,
  query: string,
  hits: readonly Pick<RankedHit, 'id'>[],
): Promise<Map<string, string>> {
  const rows = await owner.db.query<{ id: string; passage: string }>(
    `SELECT id, matching_passage(role, content, ?) AS passage
     FROM messages WHERE id IN (SELECT value FROM json_each(?))`,
    [query, JSON.stringify(hits.map(({ id }) => id))],
  )
  return new Map(rows.map(({ id, passage }) => [id, passage]))
}
