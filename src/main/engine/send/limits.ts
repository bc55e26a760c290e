/** Inputs that may wait in one session. */
export const MAX_WAITING_INPUTS = 500
