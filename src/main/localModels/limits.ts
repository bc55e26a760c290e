export const PROBE_TIMEOUT_MS = 3000
export const REQUEST_TIMEOUT_MS = 8000
/** Lists of files. */
export const LIST_TIMEOUT_MS = 30_000
/** Loading a large model from a slow disk takes minutes. */
export const LOAD_TIMEOUT_MS = 10 * 60_000

export const START_TIMEOUT_MS = 60_000
/** Then the process is ended by force … */
export const SOFT_STOP_MS = 1500
/** … and then nobody waits for it any longer. */
export const STOP_TIMEOUT_MS = 4000

/** What agents need to work well; runtimes give less by themselves. */
export const AGENT_CONTEXT = 65_536

export const PROGRESS_PUSH_MS = 250
