/** A message of the user waits no longer for one plug-in, its start included. */
export const RULING_LIMIT_MS = 5_000
/** An answer stands in the conversation already: nobody waits. */
export const ANSWER_LIMIT_MS = 30_000
/** So many rulings that failed, and the plug-in only watches from then on. */
export const MAX_FAILED_RULINGS = 3
/** Events that wait for a plug-in to start. The oldest go first. */
export const MAX_WAITING_EVENTS = 200
/** Of what a plug-in puts in the place of a text. */
export const MAX_REWRITE_CHARS = 1_000_000
export const MAX_REASON_CHARS = 500
