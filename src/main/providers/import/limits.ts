/** Of what is pasted, and of the configuration in it. */
export const MAX_JSON_LENGTH = 256 * 1024
/** Of a single text in it, such as a key. */
export const MAX_TEXT_LENGTH = 16_384
export const MAX_HEADERS = 64
export const MAX_HEADER_NAME_LENGTH = 128
export const MAX_TARGET_LENGTH = 128
