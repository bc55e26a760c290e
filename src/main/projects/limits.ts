/** What one owner can pin, hide or put in order. */
export const MAX_ENTRIES = 2000
export const MAX_KEY_CHARS = 4200
export const MAX_ALIAS_CHARS = 120
/** The arrangement of one owner on disk. */
export const MAX_SETTINGS_BYTES = 4 * 1024 * 1024
/** So many of the latest folders are looked at for links. */
export const MAX_FOLLOWED = 500
/** A disk that doesn't answer in this time tells of no link. */
export const FOLLOW_LIMIT_MS = 1000
/** That many sessions change their tags at once. */
export const MAX_TAGGED_AT_ONCE = 10_000
