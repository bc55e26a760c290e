/** The service takes 5 MB at once. */
export const MAX_BATCH_BYTES = 3 * 1024 * 1024
/** For what stands around the records of a batch. */
export const ENVELOPE_RESERVE_BYTES = 16 * 1024
/** Between two records, and whatever the service adds to one. */
export const RECORD_OVERHEAD_BYTES = 64
export const MAX_BATCH_RECORDS = 2000

/** The newest ones are sent. */
export const MAX_RECORDS = 10_000
export const MAX_RECORD_CHARS = 2000

export const POST_TIMEOUT_MS = 20_000

/** So much of the log before a moment tells how it came to it. */
export const BEFORE_MS = 60 * 60 * 1000
export const BEFORE_MANUAL_MS = 24 * 60 * 60 * 1000
export const AFTER_MS = 60 * 1000

/** The start has better things to do. */
export const BACKFILL_DELAY_MS = 30_000

/** As long as logs are kept. */
export const MARKER_LIFE_MS = 14 * 86_400_000
export const MAX_MARKERS = 20
