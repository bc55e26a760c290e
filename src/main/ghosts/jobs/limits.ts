/** Between two notices of one plug-in. */
export const NOTICE_EVERY_MS = 3_000
export const MAX_NOTICE_CHARS = 200
export const MAX_UNREAD = 50
/** Dots that a plug-in sets: each is written to disk and told to every window. */
export const BADGES = { burst: 20, refillMs: 1_000 }
export const MAX_SUMMARY_CHARS = 120
export const MAX_QUESTION_CHARS = 2_000
export const MAX_BUTTON_CHARS = 40
/** Questions of one plug-in, and its dialogs for folders: a window that always asks is of no use. */
export const QUESTIONS = { burst: 10, refillMs: 60_000 }
/** Sessions that it opens or shows. */
export const WORKSPACES = { burst: 10, refillMs: 30_000 }
/** Nobody is there who could answer. */
export const QUESTION_LIMIT_MS = 10 * 60_000
export const PREVIEW_EVERY_MS = 5_000
export const MAX_NAME_CHARS = 120
export const MAX_PROMPT_CHARS = 32_000
export const MIN_INTERVAL_MS = 5 * 60_000
export const MAX_INTERVAL_MS = 24 * 60 * 60_000

export const MAX_JOB_ID_CHARS = 64
/** Of one plug-in, with what they have brought. */
export const MAX_KEPT_JOBS = 50
export const MAX_RUNNING_JOBS = 4
/** What costs the user money: so many at once, and one more after each interval. */
export const ORDERS = { burst: 20, refillMs: 3 * 60_000 }
export const DEPOSITS = { burst: 30, refillMs: 2_000 }
export const MAX_DEPOSITED_BYTES = 500 * 1024 * 1024
export const MAX_ANSWER_TOKENS = 4_000
export const TEXT_LIMIT_MS = 60_000
export const MAX_PICTURES = 16

export const MAX_CLICKS = 1_000
export const CLICK_LIMIT_MS = 10 * 60_000
export const MAX_PICKED_FOLDERS = 20
export const MAX_PATH_CHARS = 4_096
