const MIB = 1024 * 1024
const SECOND_MS = 1000
const DAY_MS = 24 * 60 * 60 * SECOND_MS

export const MEDIA_MODEL_REQUEST_TIMEOUT_MS = 20 * SECOND_MS
/** All guides at once, while an agent waits for its tools. */
export const MEDIA_GUIDE_PREFLIGHT_TIMEOUT_MS = 10 * SECOND_MS

/** What no guide may go beyond. */
export const GUIDE_LIMITS = { requestBytes: 100 * MIB }
export const MAX_GUIDES = 256

export const MAX_LOCAL_MEDIA_INPUTS = 16
export const MAX_LOCAL_MEDIA_INPUT_BYTES = 50 * MIB
export const MAX_LOCAL_MEDIA_INPUT_TOTAL_BYTES = 64 * MIB

/** A picture comes as text, which is a third longer than its bytes. */
export const MAX_ANSWER_BYTES = 100 * MIB
/** Of what only says how something goes. */
export const MAX_STATUS_BYTES = MIB
/** A longer answer holds the media themselves: these are stored at once, and not in the database. */
export const MAX_STORED_ANSWER_BYTES = MIB
export const MAX_MEDIUM_BYTES = 200 * MIB

export const SUBMIT_TIMEOUT_MS = 10 * 60 * SECOND_MS
export const POLL_TIMEOUT_MS = 60 * SECOND_MS
export const DOWNLOAD_TIMEOUT_MS = 10 * 60 * SECOND_MS

export const PREPARED_AGE_MS = DAY_MS
export const ENDED_AGE_MS = 30 * DAY_MS
/** A film that takes longer isn't waited for any more. */
export const FILM_TIMEOUT_MS = 60 * 60 * SECOND_MS
/** So long an agent's start waits for the first list of models. */
export const FIRST_MODELS_TIMEOUT_MS = 2 * SECOND_MS
