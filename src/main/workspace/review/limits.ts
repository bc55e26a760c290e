const MIB = 1024 * 1024

export const STATUS_MAX_STDOUT_BYTES = 32 * MIB
/** Names and counts of a comparison. */
export const SUMMARY_MAX_STDOUT_BYTES = 32 * MIB

export const GIT_WRITE_MAX_STDOUT_BYTES = 8 * MIB
export const READ_TIMEOUT_MS = 60_000
export const WRITE_TIMEOUT_MS = 120_000

/** The times of files run a little behind the clock. */
export const CLOCK_STEP_MS = 100

/** How many files are looked at side by side. */
export const REVIEW_DIFF_IO_CONCURRENCY = 8
/** An answer names no more files than this. */
export const MAX_LISTED_FILES = 5000

/** Beyond these a page gets the list of files and asks for the diffs one by one. */
export const MAX_BUCKET_FILES = 200
export const MAX_BUCKET_LINES = 4000
export const MAX_BUCKET_PATCH_LINES = 8000

/** By a file's size: whether its diff is read at all. */
export const TOO_LARGE_THRESHOLD_BYTES = 64 * MIB
export const LARGE_TEXT_THRESHOLD_BYTES = 16 * MIB

/** By what has changed in it: whether the diff is shown. */
export const MAX_FILE_LINES = 8000
export const MAX_PATCH_BYTES = 2 * MIB
export const MAX_PATCH_LINE_BYTES = 256 * 1024

export const MAX_COUNTED_FILE_BYTES = 3 * MIB
export const MAX_LISTED_COMMITS = 1000
export const MAX_LOST_COMMITS = 200
/** Of a branch without any of its own. */
export const MAX_LATEST_COMMITS = 100

export const IMAGE_PREVIEW_MAX_BYTES = 10 * MIB
export const IMAGE_PREVIEW_CACHE_MAX_ENTRIES = 32
export const IMAGE_PREVIEW_CACHE_MAX_BYTES = 48 * MIB
export const MARKDOWN_PREVIEW_MAX_BYTES = 2 * MIB

/** How far up the repository of a folder may begin. */
export const MAX_WALK_UP = 40
/** How many tool calls are looked at for the folder in which the agent works. */
export const SCAN_LIMIT = 50
/** A repository can have thousands of branches. */
export const MAX_BASE_CANDIDATES = 500
