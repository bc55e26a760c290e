/** From its page to the end of its `main.js`. */
export const START_LIMIT_MS = 30_000
/** So many within the time below, and it isn't started again by itself. */
export const MAX_CRASHES = 3
export const CRASHES_WITHIN_MS = 10 * 60_000
/** How long a resident one waits after its first crash; after the next ones longer. */
export const RESTART_AFTER_MS = 1_000
/** The same where the browser has ended, and all others with it. */
export const RESTART_BROWSER_AFTER_MS = 30_000
export const MAX_OPEN_REQUESTS = 200
/** Of one message to the logic, or of an answer. */
export const MAX_MESSAGE_CHARS = 16 * 1024 * 1024
/** Errors of a plug-in that the log takes, until it starts anew. */
export const MAX_LOGGED_FAULTS = 20
