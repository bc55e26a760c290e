const MIB = 1024 * 1024

/** Larger files are named, but their changes are not kept. */
export const MAX_CAPTURE_FILE_BYTES = 2 * MIB
/** Read for one turn, before and after it. */
export const MAX_CAPTURE_IO_BYTES = 64 * MIB
export const TURN_CHANGE_SET_MAX_DIFF_BYTES = 8 * MIB
/** Kept of a folder at the beginning of a turn, as long as that runs. */
export const MAX_START_BYTES = 16 * MIB
/** Looked at then, folders among them. */
export const MAX_START_FILES = 2000
/** Files of one turn of which only its repository tells. */
export const MAX_TURN_FILES = 2000
/** Files that the user may have changed as well, each to be taken back alone. */
export const MAX_UNCLEAR_FILES = 20
/** So long the changes of a turn wait for the repository. The next message may wait for them. */
export const TURN_FILES_LIMIT_MS = 20_000
/** Files that are looked at because of one command. */
export const MAX_COMMAND_PATHS = 400
/** Names that are compared with the patterns of one command. */
export const MAX_COMPARED_NAMES = 100_000

/** Listed under a turn. The review shows all of them. */
export const MAX_SUMMARY_FILES = 500
/** Change sets that are kept for one session. */
export const MAX_LIST_ROWS = 300
export const MAX_DETAIL_IDS = 20
export const MAX_STORED_SESSION_DIRS = 300
