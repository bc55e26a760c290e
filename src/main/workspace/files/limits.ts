const MB = 1024 * 1024

/** What the editor shows of a file, and the most that it saves. */
export const MAX_TEXT_BYTES = 5 * MB
/** As much of a file tells whether it is text. */
export const PROBE_BYTES = 4096

/** Of a spreadsheet whose first cells are shown. */
export const MAX_SHEET_BYTES = 20 * MB

export const MAX_SEARCH_MATCHES = 2000
/** Minified files have lines that nobody could read. */
export const MAX_LINE_BYTES = 1000
/** What stands before the first match of a line that is cut. */
export const LINE_LEAD_BYTES = 60
/** What is read of one match in the output of a search, and of the places in its line. */
export const MAX_MATCH_BYTES = 4 * MB
export const MAX_PLACES_BYTES = 64 * 1024
export const SEARCH_PUSH_MS = 60

/** More changed folders than this count as "anywhere". */
export const MAX_CHANGED_FOLDERS = 300
export const CHANGES_TOGETHER_MS = 100

export const WATCH_START_LIMIT_MS = 15_000
/** A watcher that is started again more often within the time rests for as long. */
export const MAX_WATCHER_RESTARTS = 5
export const RESTART_WINDOW_MS = 60_000
export const FIRST_RESTART_DELAY_MS = 500
export const MAX_RESTART_DELAY_MS = 10_000
