/** A window whose page hasn't shown itself by then is replaced. */
export const OPEN_LIMIT_MS = 15_000
/** A wider one would always lie over the conversation. */
export const MAX_PANEL_MIN_WIDTH = 480
export const MAX_ATTEMPTS = 3
