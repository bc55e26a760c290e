/** Without an answer and without a word of progress. */
export const CALL_LIMIT_MS = 5 * 60_000
/** However much progress a plug-in reports. */
export const LONGEST_CALL_MS = 2 * 60 * 60_000
export const MAX_FAILURE_CHARS = 4_000
