const MIB = 1024 * 1024

/** Larger files stay out of savepoints. */
export const MAX_FILE_BYTES = 10 * MIB
/** With more than this to store, or more changed files, there is no savepoint. */
export const MAX_SAVEPOINT_BYTES = 256 * MIB
export const MAX_STATUS_ENTRIES = 10_000
/** Of the contents of files, when many are read. */
export const READ_AT_ONCE_BYTES = 16 * MIB
export const STATUS_MAX_STDOUT_BYTES = 16 * MIB

/** How long a message waits for the savepoint before its turn. One that isn't there by then is no savepoint. */
export const TURN_START_LIMIT_MS = 1500
/** So long a repository is left alone in which that has happened twice in a row. */
export const SLOW_REPOSITORY_REST_MS = 10 * 60 * 1000
/** Work in a repository that takes longer is ended: others wait for it. */
export const SAVEPOINT_LIMIT_MS = 30_000
/** A label that takes longer is done without. */
export const LABEL_LIMIT_MS = 10_000

export const DIFF_MAX_CHARS = 60_000
export const DIFF_MAX_STDOUT_BYTES = 16 * MIB
export const PROMPT_USER_TEXT_CHARS = 1000
export const PROMPT_DIFF_CHARS = 12_000
export const MAX_LABEL_CHARS = 80

export const MAX_SNAPSHOTS = 1000
