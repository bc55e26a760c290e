/** How long a login may take. */
export const CONNECT_LIMIT_MS = 20_000
/** A line that has been silent for so long, so many times, is dead. */
export const KEEPALIVE_MS = 2000
export const KEEPALIVE_COUNT = 4
export const RECONNECT_FIRST_MS = 500
export const RECONNECT_MOST_MS = 30_000
/** About two hours. Whoever still needs the host afterwards asks for it. */
export const MAX_RECONNECTS = 240
/** What a short command may say. */
export const MAX_OUTPUT_BYTES = 64 * 1024 * 1024
/** How long a server may take to let a port go. */
export const UNFORWARD_LIMIT_MS = 5000
