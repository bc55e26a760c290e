/** Of what the reviewer is told, so that it fits into the context of every model. In UTF-16 code units. */
export const MAX_DIFF_CHARS = 60_000
export const MAX_ARTIFACT_CHARS = 30_000
export const MAX_TASK_CHARS = 8000
export const MAX_FOCUS_CHARS = 4000
export const MAX_LISTED_FILES = 500
/** Of the result, as the working agent gets it. */
export const MAX_FOLLOW_UP_RESULT_CHARS = 60_000

export const MAX_ARTIFACTS = 20
export const MAX_ARTIFACT_BYTES = 25 * 1024 * 1024
export const MAX_PDF_PAGES = 50
export const PDF_TIME_LIMIT_MS = 20_000
export const MAX_ADDITIONAL_REPOSITORIES = 5
/** How many messages are looked at for the task and what was attached to it. */
export const MAX_TASK_MESSAGES = 50

export const REVIEW_TIME_LIMIT_MS = 60 * 60_000
/** Before what must be stored is tried again; it grows up to the second one. */
export const RETRY_MS = 1000
export const MAX_RETRY_MS = 60_000

export const MAX_MTIME_PROBES = 200
/** Clocks of files and of this computer may differ by so much. */
export const CLOCK_SKEW_MS = 2000
/** Capped changes are read so often until two reads agree. */
export const MAX_SNAPSHOT_READS = 3
