export const COMMAND_LIMIT_MS = 2 * 60_000
export const MAX_COMMAND_LIMIT_MS = 60 * 60_000
/** Of a longer output the end is told. */
export const MAX_OUTPUT_CHARS = 30_000
export const MAX_FILE_BYTES = 32 * 1024 * 1024
/** Larger pictures no model takes. */
export const MAX_IMAGE_BYTES = 3_750_000
export const MAX_LINES = 2000
export const MAX_LINE_CHARS = 2000
export const MAX_READ_CHARS = 100_000
/** Files of which is known what the agent has seen of them. */
export const MAX_SEEN_FILES = 4096
/** News of a call come a moment before it, or a moment after. */
export const TOLD_LIMIT_MS = 1000
export const PAGE_LIMIT_MS = 60_000
export const MAX_PAGE_BYTES = 8 * 1024 * 1024
export const MAX_PAGE_CHARS = 50_000
