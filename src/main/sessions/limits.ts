/** A crash costs at most this much of a streaming answer. */
export const STREAM_STORE_MS = 900

/** The windows hear of the end of a turn after this time at the latest, though a slow disk has not stored it yet. */
export const STORED_BEFORE_TOLD_MS = 10_000

/** How often a write is tried again while the disk takes nothing, and for how long. */
export const STORAGE_RETRY_MS = 1000
export const STORAGE_RETRY_LIMIT_MS = 60 * 60 * 1000

/** Deltas that arrive within one frame of a window travel together. */
export const FRAME_MS = 16

/** A permission that nobody answers is denied after an hour. */
export const PERMISSION_INTERACTION_TIMEOUT_MS = 60 * 60 * 1000

/** Streamed messages, tools and results whose rows may still change, per session. */
export const MAX_KNOWN_ROWS = 512

/** Messages that one statement looks through on behalf of something that nobody waits for. */
export const SCANNED_MESSAGES = 10_000

export const MAX_MESSAGE_PAGE = 200
/** What a page for another computer may say: its line takes no answer of more than a few times that. */
export const MAX_PAGE_BYTES_AFAR = 2 * 1024 * 1024
export const MAX_SESSION_PAGE = 500
export const SESSION_READ_BATCH_LIMIT = 500
/** Of the sessions whose end nobody has seen, a start of the app finds the latest. */
export const MAX_UNSEEN_ENDS = 500
export const MAX_RECENT_WORKDIRS = 50
/** Some of them may be gone. */
export const MAX_KNOWN_WORKDIRS = 200
export const WORKDIR_LOOK_MS = 1000
export const MAX_TITLE_CHARS = 200
export const MAX_AUTO_TITLE_CHARS = 60
export const MAX_PREVIEW_CHARS = 200
export const MAX_PATH_CHARS = 4096

/**
 * An agent that has not taken a change of its settings by then is ended: its next one begins with them. The adapters know
 * when theirs has started, and give it 3 s from then on; this holds for whatever keeps them from that.
 */
export const SETTINGS_CHANGE_LIMIT_MS = 33_500
/** How long the change then waits for that end. */
export const ENDING_AGENT_LIMIT_MS = 1000

/** A picked folder has to be used within this time. */
export const WRITABLE_DIRECTORY_GRANT_MS = 60 * 60 * 1000
