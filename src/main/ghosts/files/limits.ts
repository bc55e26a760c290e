export const GHOST_FS_PATH_MAX_CHARS = 512
export const FS_PATH_MAX_SEGMENTS = 16
export const GHOST_FS_WRITE_MAX_BYTES = 8 * 1024 * 1024
/** Of all that a plug-in keeps for itself. */
export const GHOST_FS_DATA_MAX_FILES = 5000
export const GHOST_FS_DATA_MAX_BYTES = 512 * 1024 * 1024
/** An agent has handed a folder over for one call. */
export const DEPOSIT_MAX_FILES = 200
export const DEPOSIT_MAX_BYTES = 512 * 1024 * 1024
/** More of a file nobody reads in a question. */
export const MAX_SHOWN_CHARS = 20_000
