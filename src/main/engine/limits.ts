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
/** Of all that may wait, guests take so much together, and leave the rest to the user. */
export const SHARE_OF_GUESTS = 1 / 4

/** An input stays where it is so long after somebody said that he edits it. Pages say it again while he does. */
export const EDIT_LOCK_MS = 90_000
/** Time in which an agent has to say, after its turn, whether it has read a message that came during it. */
export const STEER_DECISION_LIMIT_MS = 2000

// Turns that go on by themselves

/** How long each try waits that comes without any answer since the last one. After the last one the user is asked. */
export const RESUME_DELAYS_MS: readonly number[] = [3000, 15_000, 60_000, 300_000]
/** Tries after one message of the user, also when the agent gets further each time. */
export const MAX_RESUMES_OF_A_TURN = 30
/** Providers' clocks differ from ours. */
export const USAGE_LIMIT_MARGIN_MS = 10_000
/** Nobody remembers today what should go on then. */
export const MAX_USAGE_LIMIT_WAIT_MS = 8 * 24 * 60 * 60_000
/** How often a wait looks at the clock: a timer does not count the time that the computer sleeps. */
export const RESUME_CHECK_MS = 15_000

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
