const MB = 1024 * 1024

/** Of one request, however many statements it has. */
export const STATEMENT_LIMIT_MS = 15_000
/** Of work on a whole database. */
export const WHOLE_LIMIT_MS = 5 * 60_000
/** The process ends when no request comes for this time. */
export const DATABASE_IDLE_MS = 60_000
export const MAX_WAITING_REQUESTS = 200
export const MAX_OPEN_DATABASES = 16
export const MAX_STATEMENTS = 10_000
export const MAX_ROWS = 20_000
/** Of all that an answer holds, roughly. */
export const MAX_ANSWER_CHARS = 8 * MB
/** What SQLite takes for sorting and the like. */
export const MAX_SQLITE_HEAP_BYTES = 256 * MB
export const HEAP_MB = { old: 512, young: 16 }
