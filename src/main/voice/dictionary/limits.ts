/** Seen so often, a word that was learned counts as one of the user's. */
export const DICTIONARY_CANDIDATE_PROMOTION_COUNT = 2
/** Words that may become entries. The weakest are forgotten. */
export const MAX_AUTOMATIC_CANDIDATE_RECORDS = 200
/** A computer that was away for longer can bring back what was deleted meanwhile. */
export const TOMBSTONE_TTL_MS = 180 * 24 * 60 * 60_000
/** No count is higher, so that none that comes from elsewhere leaves no room for ours. */
export const MAX_SIGHTINGS = 1_000_000_000
/** A wrong clock is off by decades at most. What claims more would leave no later time for ours. */
export const MAX_CLOCK_LEAD_MS = 100 * 365 * 24 * 60 * 60_000
/** Of the moves that one addition has made. More are no user's work. */
export const MAX_MOVES = 20
/** Aliases to be followed through all moves. A state made to hold us up could ask for millions. */
export const MAX_MOVE_EFFORT = 100_000
/** A thousand entries with the aliases of some years are 1 MB. */
export const MAX_STATE_FRAME_BYTES = 3_000_000
export const BROADCAST_DEBOUNCE_MS = 2_000
