/** More files than this help nobody who looks for one by its name. */
export const MAX_LISTED_FILES = 50_000
export const LISTING_TIME_LIMIT_MS = 8000
export const LISTING_FRESH_MS = 3000
export const MAX_KNOWN_LISTINGS = 8
/** Repositories within repositories are listed down to here. */
export const MAX_REPOSITORY_DEPTH = 3

export const MAX_CANDIDATES = 10
export const MAX_REFERENCES_AT_ONCE = 1000
export const CACHE_CAP = 2000
export const CACHE_TTL_MS = 10_000
/** Agents name files that they write a moment later. */
export const MISSING_TTL_MS = 2000
