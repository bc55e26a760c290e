const MINUTE_MS = 60_000

/** How long nobody may have touched the computer before the app restarts by itself. */
export const AUTO_UPDATE_IDLE_THRESHOLD_SECONDS = 10 * 60
/** What has just ended may go on any moment. */
export const AUTO_UPDATE_BUSY_QUIET_PERIOD_MS = 5 * MINUTE_MS
/** Whoever has just woken the computer wants to work. */
export const AUTO_UPDATE_RESUME_COOLDOWN_MS = 10 * MINUTE_MS
export const RELAUNCH_LOOK_MS = MINUTE_MS

export const CHECK_INTERVAL_MS = 4 * 60 * MINUTE_MS
export const MANIFEST_TIMEOUT_MS = 15_000
export const MAX_MANIFEST_BYTES = 256 * 1024
/** Whoever asks hears of a download that fails at once, or ends at once. */
export const CHECK_ANSWER_MS = 1500
export const MAX_PACKAGE_BYTES = 4 * 1024 ** 3
/** A version that was handed over so often and still doesn't run is fetched anew. */
export const MAX_APPLY_ATTEMPTS = 3

/** Unpacking takes its time, and so does an administrator who looks for the password. */
export const PREPARE_TIMEOUT_MS = 10 * MINUTE_MS
/** What an agent is still doing when the user has agreed. */
export const CALLER_TURN_LIMIT_MS = 6 * 60 * MINUTE_MS
/** What nobody could be told for so long is of no interest any more. */
export const MARKER_MAX_AGE_MS = 7 * 24 * 60 * MINUTE_MS

export const MAX_RETRIES = 2
export const RETRY_BASE_DELAY_MS = 500
export const NOTES_TIMEOUT_MS = 10_000
export const MAX_NOTES_BYTES = 1024 * 1024

export const STALE_TEMP_MS = 7 * 24 * 60 * MINUTE_MS
