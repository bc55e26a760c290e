/** The name of the folder in the private tree on a host: the form in which everything lies there. */
export const SERVER_SCHEMA = 'v1'
export const INSTALL_LIMIT_MS = 5 * 60_000
export const PROBE_LIMIT_MS = 15_000
export const UPLOAD_LIMIT_MS = 60_000
/** An agent's program over a slow line. */
export const BRING_LIMIT_MS = 20 * 60_000
