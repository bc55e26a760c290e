/** What one owner can pin, hide or put in order. */
export const MAX_ENTRIES = 2000
export const MAX_KEY_CHARS = 4200
export const MAX_ALIAS_CHARS = 120
/** The arrangement of one owner on disk. */
export const MAX_SETTINGS_BYTES = 4 * 1024 * 1024
/** That many sessions change their tags at once. */
export const MAX_TAGGED_AT_ONCE = 10_000
