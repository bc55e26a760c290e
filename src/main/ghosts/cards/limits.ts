export const MAX_CARD_CHARS = 64_000
/** Elements beyond that are a flood, not a card. */
export const MAX_CARD_ELEMENTS = 2_000
export const MAX_CARD_ROWS = 2_000
/** The oldest cards go after so many new ones. */
export const PRUNE_EVERY = 50
/** A card that changes more often shows only its last state. */
export const CARD_EVERY_MS = 200
/** Calls whose cards may still change. */
export const MAX_KNOWN_CALLS = 500
/** Session, and the agent's id of the call. */
export const MAX_CARD_ID_CHARS = 300
export const MAX_CARD_ACTIONS = 64
export const MAX_LABEL_CHARS = 512
