// Inputs

/** How long the queue waits before it looks again whether a busy session is free. */
export const SESSION_RUNNING_RETRY_DELAY_MS = 500
/** Client ids that a session remembers, so that a page may repeat a send whose answer it never got. */
export const MAX_RECENT_CLIENT_IDS = 200
/** Inputs that may wait in one session. */
export const MAX_WAITING_INPUTS = 500
/** In UTF-16 code units of JSON. The whole queue is written at each of its changes. */
export const MAX_INPUT_SIZE = 8_000_000
export const MAX_QUEUE_SIZE = 4 * MAX_INPUT_SIZE

// Turns

/** Silence after which a running turn counts as stalled. A single command of an agent may be silent for long. */
export const DEFAULT_TURN_STALL_MS = 60 * 60_000
export const TURN_STALL_LOG_EVERY_MS = 60_000
/** Time in which an aborted turn has to end. */
export const MANUAL_ABORT_RECOVERY_GRACE_MS = 15_000
/** Time in which the agent has to come to rest after a terminal error. */
export const TERMINAL_ERROR_DRAIN_GRACE_MS = 15_000
/** Time in which an agent has to end or to be let go. */
export const CLOSE_LIMIT_MS = 30_000

// Live sessions

/** So many agents stay although nothing works in them: the next message finds them ready. */
export const MAX_RESTING_AGENTS = 6
/** Time without any event after which an agent beyond these is let go. */
export const AGENT_REST_MS = 60_000
/** Time that the starts under way have at a shutdown, once everything else has ended. */
export const ABORTED_START_LIMIT_MS = 500
