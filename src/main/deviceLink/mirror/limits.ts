/** Of one device; older ones are found once it is there. */
export const MAX_SESSIONS = 200
/** A page of a conversation. */
export const MAX_MESSAGES = 100
/** What one file holds; the oldest of its entries make way. */
export const MAX_FILE_BYTES = 256 * 1024
export const MAX_DEVICES = 10
/** Of one device. */
export const MAX_CONVERSATIONS = 50
/** Nothing new was seen of it for so long. */
export const MAX_AGE_MS = 60 * 24 * 60 * 60 * 1000
/** News are gathered for so long before they are written. What is gone doesn't wait. */
export const WRITE_MS = 20_000
