/** Silence after which a running turn counts as stalled. A single command of an agent may be silent for long. */
export const DEFAULT_TURN_STALL_MS = 60 * 60_000
export const TURN_STALL_LOG_EVERY_MS = 60_000
/** Time in which an aborted turn has to end. */
export const MANUAL_ABORT_RECOVERY_GRACE_MS = 15_000
/** Time in which the agent has to come to rest after a terminal error. */
export const TERMINAL_ERROR_DRAIN_GRACE_MS = 15_000
/** Time in which an agent has to end or to be let go. */
export const CLOSE_LIMIT_MS = 30_000
