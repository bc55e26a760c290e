/** How long a question to the driver's own command line may take. */
export const DOCTOR_TIMEOUT_MS = 10_000
/** The start of the driver's connection, its tools included. */
export const CONNECT_TIMEOUT_MS = 30_000
/** One call of a tool. A window that hangs costs its own call. */
export const CALL_TIMEOUT_MS = 60_000
export const END_SESSION_TIMEOUT_MS = 3_000
export const STDERR_PREVIEW_CHARS = 2_000

export const OPEN_TIMEOUT_MS = 10_000
export const AUTOSTART_WAIT_MS = 8_000
export const AUTOSTART_POLL_MS = 300
export const AUTOSTART_INTERVAL_MS = 60_000
/** What the system says about permissions counts this long. */
export const PROBE_CACHE_MS = 5_000
export const GRANT_SETTLE_MS = 20_000

export const POSIX_SNAPSHOT_TIMEOUT_MS = 5_000
export const WINDOWS_SNAPSHOT_TIMEOUT_MS = 15_000
export const FALLBACK_TIMEOUT_MS = 15_000
/** The list of windows while somebody types a name. */
export const MENTION_CACHE_MS = 3_000
