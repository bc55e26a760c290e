/** In UTF-16 code units. */
export const TEXT_LIMITS = { activitySummary: 500, lastToolName: 120, id: 200, prompt: 100_000 } as const

/** Entries that a run keeps of its activity, the newest ones. */
export const MAX_ACTIVITY = 200

/** Names by which a run can be found. */
export const MAX_INDEXED_ALIAS_COUNT = 32

export const RUN_PAGE = 50

/** News of a subagent that works are written together. A crash costs at most these. */
export const STORE_MS = 1000
