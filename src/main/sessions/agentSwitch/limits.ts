/** How much of the next model's context the account of a conversation may fill, in characters for each token. */
export const ACCOUNT_CHARS_PER_TOKEN = 0.5
export const MIN_ACCOUNT_CHARS = 16_000
/** For a model whose context is not known. */
export const USUAL_ACCOUNT_CHARS = 60_000

/** One message of the account. */
export const MESSAGE_CHAR_CAP = 12_000
/** What a failed tool has said. */
export const FAILURE_CHAR_CAP = 300

/** The lines that tell of tool calls between two messages. */
export const DETAIL_LINES_CHAR_BUDGET = 4000
export const DETAIL_LINE_COMPACT_CAP = 160
export const DETAIL_LINES_EDGE_CAP = 12

/** Quoted messages of a chat. */
export const RECENT_TEXT_CAP = 4000

/** The latest messages that an account looks at, and so much of each result of a tool. */
export const ACCOUNT_MESSAGES = 4000
export const RESULT_CHAR_CAP = 4000

/** Switches among which an agent's own conversation is looked for. */
export const KNOWN_SWITCHES = 50

/** Why an account stands in a conversation whose agent goes on with its own record. Nobody sees a line for it. */
export const OUTSIDE_NEWS = 'outside-news'
