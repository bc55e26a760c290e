export const MAX_REDIRECTS = 5
export const REQUEST_LIMIT_MS = 60_000
/** Of one plug-in at once. */
export const MAX_REQUESTS_AT_ONCE = 16
export const MAX_URL_LENGTH = 8192
export const MAX_HEADERS = 64
export const MAX_HEADER_LENGTH = 8192
export const MAX_REQUEST_BYTES = 8 * 1024 * 1024
export const MAX_ANSWER_BYTES = 16 * 1024 * 1024
/** Answers beyond this size are read so many at once, by all plug-ins together. */
export const LARGE_ANSWER_BYTES = 1024 * 1024
export const MAX_LARGE_ANSWERS = 4
