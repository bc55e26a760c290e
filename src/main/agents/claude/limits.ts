/** After an input was taken back, the result of what ran meanwhile comes within this time. */
export const CANCELLED_RESULT_LIMIT_MS = 300
/** How long a process that is to end may take to leave its work. */
export const CLOSING_INTERRUPT_LIMIT_MS = 1000
/** How long a process may take until it answers requests. */
export const START_LIMIT_MS = 30_000
/** How long a process may take to end once its input has ended. */
export const EXIT_LIMIT_MS = 3000
/** So much of what a process printed as errors is kept to explain its end. */
export const MAX_ERROR_OUTPUT = 2000
/** Larger pictures are read by the agent itself, which scales them. */
export const CLAUDE_INLINE_IMAGE_MAX_ENCODED_BYTES = 5 * 1024 * 1024
/** In a context window of so many tokens or more, the user's threshold for compaction holds as it is. */
export const FULL_COMPACTION_WINDOW = 100_000
export const LOGIN_STATUS_TIMEOUT_MS = 10_000
export const LOGIN_STATUS_FRESH_MS = 60_000
export const LOGIN_STATUS_FAILURE_BACKOFF_MS = 30_000
