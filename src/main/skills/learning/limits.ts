/** One run writes a new skill at a time, and no longer than this. */
export const LEARN_TIME_LIMIT_MS = 30 * 60_000
/** What the user has not decided on by then is gone. */
export const MAX_REVIEW_AGE_MS = 30 * 86_400_000

/** Of what an agent is told of earlier sessions, so that it fits into the context of every model. In UTF-16 code units. */
export const MAX_MESSAGE_CHARS = 6_000
export const MAX_CONVERSATION_CHARS = 80_000
export const MAX_FOUND_SESSION_CHARS = 20_000
export const MAX_FOUND_SESSIONS = 4
/** Of a published skill that is the model for the new one. */
export const MAX_MODEL_CHARS = 60_000
/** How many messages before and after a found one belong to it. */
export const CONTEXT_RADIUS = 3
export const MAX_KEYWORDS = 12

export const MAX_TOPIC_CHARS = 4_000
export const MAX_PROPOSED_FILES = 40
export const MAX_PROPOSED_CHARS = 400_000
