/** The oldest drafts go first. */
export const MAX_DRAFTS = 200
export const MAX_KEY_LENGTH = 512
/** Several times what a message may hold: whatever can be sent is kept until it is. */
export const MAX_TEXT_LENGTH = 16_000_000
/** While somebody types, each draft is written no more often than this. */
export const WRITE_DELAY_MS = 400
/** A full disk, say, is tried again after this time. */
export const RETRY_DELAY_MS = 5_000
