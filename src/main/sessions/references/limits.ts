/** For all that one message refers to, in estimated tokens. A small model still has room for its own work beside it. */
export const FINAL_REFERENCE_PAYLOAD_TOKENS = 16_000

/** Of a session that is referred to as a whole: its latest messages. */
export const MAX_RECENT_MESSAGES = 40
/** What stands around a message that is referred to. */
export const MESSAGES_BEFORE_ANCHOR = 4
export const MESSAGES_AFTER_ANCHOR = 2
