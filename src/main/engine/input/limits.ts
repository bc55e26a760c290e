/** How long the queue waits before it looks again whether a busy session is free. */
export const SESSION_RUNNING_RETRY_DELAY_MS = 500
/** Client ids that a session remembers, so that a page may repeat a send whose answer it never got. */
export const MAX_RECENT_CLIENT_IDS = 200
