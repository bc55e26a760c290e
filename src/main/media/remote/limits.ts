const MIB = 1024 * 1024

/** What is larger isn't kept in memory, but comes in pieces as they are shown. */
export const LOCAL_BUFFER_BYTES = 8 * MIB
/** All that is kept in memory. */
export const LOCAL_CACHE_BYTES = 64 * MIB
export const MAX_STREAM_ENTRIES = 32
export const MAX_REMOTE_IMAGE_BYTES = 64 * MIB
