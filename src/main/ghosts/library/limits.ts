const MB = 1024 * 1024

export const DEFAULT_LIBRARY_LIMITS = {
  pathMaxChars: 512,
  pathMaxSegments: 16,
  /** Beyond this the user is warned, and nothing else. */
  softLimitBytes: 10 * 1024 * MB,
  /** What stays free on the disk for everybody else. */
  diskReserveBytes: 1024 * MB,
  tmpMaxAgeMs: 24 * 60 * 60_000,
  /** Files and folders. A Library with more takes nothing new. */
  usageScanFuse: 200_000,
  listPageSize: 1000,
}
export type LibraryLimits = typeof DEFAULT_LIBRARY_LIMITS

/** Of a file that comes or goes within a message. */
export const MAX_CONTENT_BYTES = 4 * MB
/** Of one piece of a larger file. */
export const MAX_CHUNK_BYTES = 4 * MB
/** Of a file that a page sends as it is. */
export const MAX_UPLOAD_BYTES = 128 * MB
export const MAX_STREAMS = 16
export const STREAM_IDLE_MS = 10 * 60_000
/** After so many changes the size is counted anew: programs write there, too. */
export const COUNT_AGAIN_AFTER = 1000
export const COUNT_AGAIN_MS = 10 * 60_000
/** How old the size may be that a plug-in hears. Its databases grow without a word. */
export const STATUS_AGE_MS = 10_000

/** Between two questions to the user, and two changes of his clipboard. */
export const USER_ACTION_EVERY_MS = 2_000
export const MAX_CLIPBOARD_BYTES = 64 * MB
/** Of a request that a page sends: it can hold a file. */
export const MAX_REQUEST_BYTES = 8 * MB

export const MAX_TASK_ID_CHARS = 256
export const MAX_RECOVERY_BYTES = 64 * 1024
/** Of the notes beside a staged file. */
export const MAX_RECORD_BYTES = 256 * 1024
