export const SOURCE = 'chat'
export const MODEL_ID = 'voyage-4'
export const VEC_TABLE = 'chat_message_vectors'
export const DIM = 1024
/** Where the database keeps the time from which on messages are embedded. */
export const CUTOFF_KEY = 'chat.cutoff'
/** Up to which message it has looked for those that this model doesn't know. */
export const NOTED_KEY = `chat.noted.${MODEL_ID}`
export const EMBED_ROLES = ['user', 'assistant'] as const
/** What is longer is a log or a file. */
export const MAX_TEXT_BYTES = 32 * 1024

export const JOBS_AT_ONCE = 32
/** New messages that are looked for at once. */
export const MESSAGES_AT_ONCE = 500
/** Others wait for the database meanwhile. */
export const LOOKED_THROUGH_AT_ONCE = 10_000
export const REQUEST_TIMEOUT_MS = 30_000
/** Somebody waits for the results. */
export const QUERY_TIMEOUT_MS = 5_000
export const KEPT_QUERIES = 100
/** After the service has refused the model or the key. */
export const SUSPENDED_MS = 60 * 60_000

/** The nearest messages that a search looks at. Only then it is known which of them may be shown. */
export const NEAREST = 400
export const MAX_FOUND_SESSIONS = 10
/** Everything is a little like anything. The cosine of the angle, from 0 to 1. */
export const LEAST_LIKENESS = 0.45
