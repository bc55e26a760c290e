const MB = 1024 * 1024

/** Of all that a file of a session holds, unpacked. The file itself is no larger either. */
export const MAX_SHARE_BYTES = 1024 * MB
export const MAX_SHARE_FILES = 20_000
export const MAX_TITLE_CHARS = 512
export const MAX_PATH_CHARS = 4096
export const MAX_ID_CHARS = 256
/** The one that is opened, and its workers. */
export const MAX_SESSIONS = 65
export const ROWS_AT_ONCE = 250
export const BYTES_AT_ONCE = 4 * MB
