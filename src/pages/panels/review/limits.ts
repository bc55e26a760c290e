/** Lines longer than this have no marked words; they would take long to compare and say little. */
export const MAX_MARKED_LINE = 1000
/** Two lines with less in common than this share are easier to read as a whole. */
export const MIN_COMMON_RATIO = 0.4
export const WORD_DIFF_MS = 20

/** So many lines get their colours with one request. */
export const COLOR_SLICE_LINES = 250
/** What a line shows of a text without line breaks. */
export const MAX_SHOWN_CHARACTERS = 3000

/** Files are open at first while all rows together stay below the first limit, and their own below the second. */
export const ROWS_OPEN_AT_FIRST = 1500
export const FILE_ROWS_OPEN_AT_FIRST = 400
/** Beyond it not all files can be open at once. */
export const MAX_OPEN_ROWS = 60_000

/** How many diffs are read side by side when files are opened one by one. */
export const FILE_READS_AT_ONCE = 4
/** Comparisons that come back at once when the user returns to them. */
export const KEPT_COMPARISONS = 12
export const KEPT_FILE_DIFFS = 200

export const REFRESH_PAUSE_MS = 800
/** A choice of branches or commits shows so many; typing finds the others. */
export const MAX_SHOWN_CHOICES = 80
