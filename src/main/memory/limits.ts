import { MEMORY_TEXT_LIMITS } from '@marnu/maker-shared/channels'

export const MEMORY_LIMITS = {
  maxSlugLen: 64,
  maxTitleLen: MEMORY_TEXT_LIMITS.title,
  maxDescriptionLen: MEMORY_TEXT_LIMITS.description,
  /** From here on the agent is told that the note is long. */
  maxShardBytes: 6 * 1024,
  /** Room for a text of the longest kind in any language. */
  hardShardBytes: 40 * 1024,
  maxIndexBytes: 24 * 1024,
} as const

export const MAX_SHARDS = 500
export const MAX_SCOPES = 500
/** Notes that become one. */
export const MAX_MERGED = 10

/** Of a folder's way to its repository. */
export const CACHE_TTL_MS = 5 * 60_000

// What each conversation is told of the notes when it begins.
export const PROFILE_PER_SHARD_CHAR_CAP = 1200
export const PROFILE_TOTAL_CHAR_BUDGET = 8000
export const MAX_LISTED_CHARS = 4000
