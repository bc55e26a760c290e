/** What agents are told of plug-ins with each request. Claude Code cuts a server's words after 4096 characters. */
export const ROSTER_MAX_ITEMS = 40
export const ROSTER_DESC_MAX = 200
export const ROSTER_CHAR_BUDGET = 3600

/** A schema that is longer says nothing that an agent would keep in mind. */
export const MAX_SCHEMA_CHARS = 20_000
export const MAX_RESULT_CHARS = 1_000_000
export const MAX_MANUAL_BYTES = 256 * 1024

export const MAX_ATTACHMENTS = 16
export const MAX_ATTACHMENT_BYTES = 50_000_000
/** Media that a plug-in may still read, though it got them in an earlier call. */
export const MAX_GRANTS = 500
/** Of one answer. */
export const MAX_SHOWN_MEDIA = 12
