/** Inputs that may wait in one session. */
export const MAX_WAITING_INPUTS = 500
/** In UTF-16 code units of JSON. The whole queue is written at each of its changes. */
export const MAX_INPUT_SIZE = 8_000_000
export const MAX_QUEUE_SIZE = 4 * MAX_INPUT_SIZE
