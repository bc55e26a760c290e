const MIB = 1024 * 1024
const DAY_MS = 24 * 60 * 60_000

export const MAX_KEPT_BYTES = 200 * MIB
/** A picture is drawn as a whole; sound and video come in pieces, however long they are. */
export const MAX_SHOWN_PICTURE_BYTES = 64 * MIB

/** So long a file stays although nothing names it: what was just stored is named a moment later. */
export const UNUSED_AGE_MS = 7 * DAY_MS
/** So long a write can take that has not ended. */
export const UNFINISHED_AGE_MS = DAY_MS
/** Drafts are stored within this time after they have changed. */
export const SETTLING_MS = 3_000
export const CLEANING_INTERVAL_MS = 7 * DAY_MS
/** So long the storage page believes what it was told: all databases have to be read to know it anew. */
export const UNUSED_KNOWN_MS = 60 * 60_000
/** For reading all databases and backups. */
export const SEARCH_LIMIT_MS = 10 * 60_000
/** An answer can hold what takes a parser for ever. Where agents build at the same time, a thread alone takes seconds. */
export const PARSING_LIMIT_MS = 60_000
/** Never right after the start of the app, which has better things to do. */
export const CLEANING_CHECK_MS = 10 * 60_000

/** Agents scale larger pictures down by themselves, or refuse them. */
export const AGENT_PICTURE = { maxEdge: 2000, qualities: [90, 80], hardCap: 3.5 * MIB }
/** A small file can hold a picture that fills the memory. */
export const MAX_PICTURE_PIXELS = 100_000_000
export const ENCODING_LIMIT_MS = 15_000
export const CODEC_IDLE_MS = 10_000
