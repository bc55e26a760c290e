/** Which topics a question is about: a few words, at once. */
export const ROUTE_MAX_TOKENS = 30
export const ROUTE_TIMEOUT_MS = 12_000
export const MAX_TOPICS = 2

/** The first answer can have to wait for an agent's program to be fetched. */
export const ANSWER_TIMEOUT_MS = 3 * 60_000

/** The newest messages are told to the agent. */
export const MAX_MESSAGES = 12
export const MAX_MESSAGE_CHARS = 8000
