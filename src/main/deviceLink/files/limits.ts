const MIB = 1024 * 1024
const MINUTE_MS = 60_000

/** What one file may have that goes to another computer, or comes from there. */
export const FILE_PEER_MAX_BYTES = 20 * 1024 * MIB
/** Smaller files go with the requests themselves, in parts that hold nobody else up. */
export const SMALL_FILE_BYTES = MIB
export const SMALL_PART_BYTES = 256 * 1024
/** A larger picture or film goes with its message as a file of which the agent is told. */
export const MAX_SHOWN_BYTES = 64 * MIB
/** For less no direct line is opened. */
export const WORTH_A_LINE_BYTES = 8 * MIB
/** Parts of one file that are on their way at the same time. */
export const PARTS_AHEAD = 3
/** Files that one device reads or brings at the same time. */
export const MAX_OPEN_FILES = 256
/** What must stay free on a disk to which a file comes. */
export const FREE_DISK_BYTES = 256 * MIB

/** So long a transfer waits for a device that can't be reached. */
export const STALL_LIMIT_MS = 5 * MINUTE_MS
/** So long the other side keeps its end of a transfer of which nothing is heard. */
export const FILE_IDLE_MS = 10 * MINUTE_MS
export const RETRY_DELAY_MS = 2_000

/** A direct line that nobody uses ends. */
export const FILE_PEER_IDLE_MS = 2 * MINUTE_MS
/** So long a transfer waits for one before it begins by way of the store. It changes over as soon as the line stands. */
export const LINE_WAIT_MS = 3_000
export const MAX_LINES_OF_A_DEVICE = 4
export const PAGE_ANSWER_LIMIT_MS = 15_000
export const PAGE_IDLE_MS = 5_000
/** For one part over a direct line, or to the store and back, also where little gets through. */
export const PART_LIMIT_MS = 4 * MINUTE_MS
/** Parts that have arrived on a direct line before anybody has asked for them. */
export const MAX_EARLY_PARTS = 8

export const REMOVE_REMOTE_TIMEOUT_MS = 10_000
/** Copies that were opened here, until they are old. */
export const COPY_AGE_MS = 7 * 24 * 60 * MINUTE_MS
