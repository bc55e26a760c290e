/** Messages in one page of history. */
export const HISTORY_PAGE = 100

/** What stays of a conversation that nobody looks at. */
export const KEPT_MESSAGES = 200

/** As far up the place of the reader is kept, too. */
export const KEPT_FOR_READER = 1000

/** So many conversations keep everything that was loaded, the latest seen first. */
export const FULL_SESSIONS = 5

/** As long as their texts are no longer than this altogether. */
export const FULL_CHARS = 20_000_000

/** So many keep at least their end; the others load anew. */
export const LOADED_SESSIONS = 20

/** After older messages could not be read. */
export const RETRY_MS = 2000
