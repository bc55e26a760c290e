export const MAX_AUXILIARY_MODELS = 3

/** For one model. The next one is asked after it. */
export const ANSWER_TIMEOUT_MS = 20_000

/** Models that think before they answer do it within the same limit. */
export const THINKING_TOKENS = 2000

/** The pages tell which models are hidden soon after the start. */
export const VISIBILITY_TIMEOUT_MS = 5000

/** A login can have been renewed without anybody telling. */
export const REFUSED_LOGIN_PAUSE_MS = 60 * 60 * 1000

export const MAX_ANSWER_BYTES = 1024 * 1024
