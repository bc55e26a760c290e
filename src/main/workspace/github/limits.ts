export const MAX_REDIRECTS = 5
export const REQUEST_TIMEOUT_MS = 15_000
export const GH_TIMEOUT_MS = 10_000
/** GitHub's codes are good for a quarter of an hour. */
export const LOGIN_LIMIT_MS = 15 * 60_000
export const INSTALL_PROGRESS_MS = 250
/** So long the login of GitHub's program is taken for the same. */
export const GH_TOKEN_KEPT_MS = 60_000

export const REQUESTS_AT_ONCE = 4
export const MAX_STATUSES_AT_ONCE = 50
/** GitHub answers so many questions an hour, and a long list of sessions asks all the time. */
export const CHECKED_STATUS_KEPT_MS = 45_000
export const OPEN_STATUS_KEPT_MS = 3 * 60_000
export const CLOSED_STATUS_KEPT_MS = 15 * 60_000
/** A hundred threads each. */
export const MAX_THREAD_PAGES = 10
