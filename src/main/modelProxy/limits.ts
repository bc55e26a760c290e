/** Conversations with many images are large; more than this is a mistake. */
export const MAX_REQUEST_BYTES = 256 * 1024 * 1024
/** The longest answer that comes in one piece and has to be translated. */
export const MAX_ANSWER_BYTES = 64 * 1024 * 1024
/** The most that the repairs of one answer may keep: generated images come as one event. */
export const MAX_RETAINED_BYTES = 128 * 1024 * 1024
/** How much of a refusal is read. */
export const MAX_ERROR_BODY_BYTES = 1024 * 1024
/** How much of a stream's end is kept to see whether it ended as its protocol says. */
export const STREAM_TAIL_BYTES = 64 * 1024

/** How long a request waits for the description of an image that its model can't see. */
export const IMAGE_DESCRIPTION_TIMEOUT_MS = 60_000
/** How long a model that failed to describe an image is not asked for it again. */
export const IMAGE_DESCRIPTION_PAUSE_MS = 5 * 60_000
export const MAX_IMAGE_DESCRIPTIONS = 500
