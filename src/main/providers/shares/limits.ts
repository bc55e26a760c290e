/** How often the owner's answer to the user's own wish is looked for. */
export const REQUEST_POLL_MS = 3000
/** How often the owner's computer asks who is in: with somebody at the door, and without. */
export const FAST_POLL_MS = 3000
export const SLOW_POLL_MS = 60_000
/** After a new link somebody may come soon. */
export const HOT_MS = 15 * 60_000
/** How often a guest looks whether everything is as it was. */
export const RECEIVED_POLL_MS = 5 * 60_000
/** The same while somebody has paused the user. */
export const PAUSED_POLL_MS = 20_000
/** A guest who is not known yet may have been let in on another computer a moment ago. */
export const RECHECK_MS = 2000

/** Answers that one guest gets at the same time. Agents have subagents. */
export const MAX_ANSWERS_OF_GUEST = 12
/** Requests of one device that are not over, those included that still hear why they get no answer. */
export const MAX_RUNS_OF_GUEST = 16
/** No answer of a model takes longer. */
export const ANSWER_LIMIT_MS = 60 * 60_000
export const MAX_GUESTS = 100
export const MAX_REFUSAL_BYTES = 64 * 1024

/** What is kept of who has used what. */
export const USE_DAYS = 30
/** Until it is written down. */
export const USE_TOLD_AFTER_MS = 1500

export const MAX_MODELS = 500
/** A guest asks for the models anew after so long. */
export const OFFER_HOLDS_MS = 3_600_000
/** What a guest shows in another region is renewed so long before it ends. */
export const CREDENTIAL_REFRESH_MARGIN_MS = 60_000
