export const BUILTIN_API_KEY_MAX_LENGTH = 16_384
export const MAX_PROVIDER_NAME_LENGTH = 128
export const MAX_ADDRESS_LENGTH = 2048
export const MAX_MODEL_ID_LENGTH = 512
export const MAX_MODELS_PER_RUNTIME = 5000
export const MAX_HEADERS = 64

/** A local server may have to load the model before it answers. */
export const PROBE_TIMEOUT_MS = 60_000
export const MAX_ERROR_BODY_BYTES = 64 * 1024
export const MAX_DETAIL_LENGTH = 600

export const FIRST_PAGE_TIMEOUT_MS = 15_000
/** For all further pages together. */
export const FURTHER_PAGES_TIMEOUT_MS = 30_000
export const MAX_MODEL_LIST_BYTES = 16 * 1024 * 1024
export const MAX_MODEL_LIST_PAGES = 100
export const MAX_REDIRECTS = 5

export const MIN_CONTEXT_LIMIT = 1000
export const MAX_CONTEXT_LIMIT = 100_000_000
export const MAX_CONTEXT_LIMIT_ENTRIES = 5000
