import type { AgentKind } from '../agentKinds'
import type { SessionRow } from '../sessionRecords'
import { forDevices, request } from './define'

export const SEARCH_ORDERS = ['relevance', 'newest'] as const
export type SearchOrder = (typeof SEARCH_ORDERS)[number]

export const SEARCHED_STATUSES = ['all', 'active', 'archived'] as const
export type SearchedStatus = (typeof SEARCHED_STATUSES)[number]

/** How long ago something may have happened last in a session. */
export const ACTIVITY_SPANS = ['all', 'day', 'week', 'month', 'year'] as const
export type ActivitySpan = (typeof ACTIVITY_SPANS)[number]

const DAY_MS = 24 * 60 * 60_000
export const ACTIVITY_SPAN_MS: Readonly<Record<ActivitySpan, number>> = {
  all: Number.POSITIVE_INFINITY,
  day: DAY_MS,
  week: 7 * DAY_MS,
  month: 30 * DAY_MS,
  year: 365 * DAY_MS,
}

/** Which sessions are searched; what is missing narrows nothing. */
export interface SearchFilters {
  /** Folders of projects. Sessions in worktrees of a project belong to it. */
  readonly workingDirs?: readonly string[]
  readonly agentKind?: AgentKind | 'all'
  readonly status?: SearchedStatus
  readonly lastActivity?: ActivitySpan
}

export interface ConversationSearchRequest {
  readonly query: string
  /** Sessions in the answer, 24 unless given. */
  readonly limit?: number
  /** Counts where the filters name no status. */
  readonly includeArchived?: boolean
  readonly sortBy?: SearchOrder
  readonly filters?: SearchFilters
}

/** A message that was found. */
export interface ContentHit {
  readonly clientId: string
  readonly role: string
  /** The passage that matches. */
  readonly snippet: string
  readonly createdAt: string
  /** Higher is better. */
  readonly score: number
}

/**
 * A session that was found by its title, by its messages, or by both, because its project is called so, or because somebody
 * said something like it.
 */
export interface ConversationMatch {
  readonly session: SessionRow
  readonly matchKind: 'title' | 'content' | 'both' | 'project' | 'meaning'
  readonly titleMatchIndices: readonly number[]
  readonly titleScore: number | null
  readonly contentHit: ContentHit | null
  /** The best ones, the best first. */
  readonly contentHits: readonly ContentHit[]
  /** Higher is better, also between the answers of several computers. */
  readonly rankScore: number
}

export interface ConversationSearchResult {
  readonly query: string
  /** True when there were more matching messages than a search looks at. */
  readonly poolCapped: boolean
  readonly results: readonly ConversationMatch[]
}

/** A message of one conversation that holds the text, and how often. */
export interface FoundMessage {
  readonly clientId: string
  readonly count: number
}

export interface FindRequest {
  readonly query: string
  /** Looks through what this subagent has said, and not through the conversation itself. */
  readonly parentToolUseId?: string
}

/** Search through all that was said. */
export const conversationSearchChannels = {
  localDb: {
    conversations: {
      search: request<(request: ConversationSearchRequest) => ConversationSearchResult>(
        'local-db:conversations:search',
        forDevices,
      ),
      /** Where one conversation holds a text, oldest first. */
      find: request<(sessionId: string, request: FindRequest) => readonly FoundMessage[]>(
        'local-db:conversations:find',
        forDevices,
      ),
    },
  },
}
