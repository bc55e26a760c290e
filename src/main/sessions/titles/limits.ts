/** What a model is asked for. Few count well, so a little more is taken. */
export const AUTO_TITLE_MAX_CHARS = 40
export const MAX_ACCEPTED_TITLE_CHARS = 60

/** An automatic title is tried after each of the first turns, until there is one. */
export const AUTO_TITLED_TURNS = 3

export const TITLE_MAX_TOKENS = 60

/** What a model is asked for, and what is taken. */
export const SUMMARY_MAX_CHARS = 140
export const MAX_ACCEPTED_SUMMARY_CHARS = 220
export const SUMMARY_MAX_TOKENS = 160
/** Turns that follow each other quickly share a summary. */
export const SUMMARY_PAUSE_MS = 60_000
export const PREDICTION_MAX_TOKENS = 120

/** Messages of the user and the agent that a title is made of, and as much of each. */
export const TITLE_MESSAGES = 12
export const TITLE_MESSAGE_CHARS = 1500

export const PREDICTION_MESSAGES = 6
export const PREDICTION_USER_MSG_MAX = 600
export const PREDICTION_ASSISTANT_MSG_MAX = 1500
export const PREDICTION_CONTEXT_MAX_CHARS = 6000
export const MAX_PREDICTED_CHARS = 200

/** A later suggestion would only surprise. */
export const PREDICTION_TIMEOUT_MS = 10_000

/** Rows that are read for these, some of which say nothing of their own. */
export const READ_MESSAGES = 40
/** Sessions whose last guess of the user's next message is known. */
export const MAX_GUESSES = 100
