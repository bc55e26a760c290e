/** The oldest drafts go first. */
export const MAX_DRAFTS = 200
export const MAX_KEY_LENGTH = 512
/** While somebody types, each draft is written no more often than this. */
export const WRITE_DELAY_MS = 400
/** A full disk, say, is tried again after this time. */
export const RETRY_DELAY_MS = 5_000
