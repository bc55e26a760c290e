const MIB = 1024 * 1024
const MINUTE_MS = 60_000

/** A picture comes as text, which is a third longer than its bytes. */
export const MAX_IMAGE_ANSWER_BYTES = 100 * MIB
export const MAX_IMAGE_BYTES = 64 * MIB
export const MAX_FILM_BYTES = 200 * MIB
/** Of what only says how something goes. */
export const MAX_STATUS_BYTES = MIB
/** Of the words of a service. */
export const MAX_TOLD_CHARS = 500

export const IMAGE_LIMIT_MS = 10 * MINUTE_MS
export const REQUEST_LIMIT_MS = MINUTE_MS
export const DOWNLOAD_LIMIT_MS = 10 * MINUTE_MS
/** Counted from the order. A film that takes longer isn't waited for any more. */
export const FILM_LIMIT_MS = 60 * MINUTE_MS

/** The first pause holds until the age that is named. */
export const POLLING = { firstPauseMs: 5_000, firstForMs: 30_000, laterPauseMs: 10_000 }

/** When the service could not be asked any more, it is asked again after this time. */
export const RETRY_MS = 10 * MINUTE_MS

/** So long orders that have ended are known. */
export const ORDER_AGE_MS = 30 * 24 * 60 * MINUTE_MS
