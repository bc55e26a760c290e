/** Of all values that a plug-in keeps, as JSON. */
export const MAX_VALUES_BYTES = 1024 * 1024
export const MAX_GALLERY_ENTRIES = 200
/** A click shows one picture large, or opens one link. */
export const CLICK_EVERY_MS = 1_000
export const MAX_DOCUMENT_BYTES = 20 * 1024 * 1024
