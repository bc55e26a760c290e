export const MAX_PROMPT_CHARS = 100_000
export const MAX_TITLE_CHARS = 120
/** New tasks of one plug-in: so many at once, and one more after each interval. */
export const NEW_TASKS = { burst: 10, refillMs: 5 * 60_000 }
/** Messages to them. */
export const TASK_INPUTS = { burst: 30, refillMs: 10_000 }
export const MAX_LISTED_TASKS = 50
/** What a plug-in keeps with a task, as JSON. */
export const MAX_RECEIPT_CHARS = 64 * 1024
