/** A token is renewed a little before it ends, so that no request is on its way with one that has ended. */
export const EXPIRY_MARGIN_MS = 60_000
/** After a refusal another instance of the app may be about to store the next refresh token. */
export const RECHECK_MS = 1000
export const TOKEN_LIMIT_MS = 30_000
/** Nobody signs in for longer. */
export const SIGN_IN_LIMIT_MS = 15 * 60_000
export const MAX_SERVICE_ANSWER_BYTES = 256 * 1024
export const MAX_IDENTITY_LENGTH = 200
export const MAX_AVATAR_BYTES = 48 * 1024
export const AVATAR_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']
/** Where the manifest says nothing. */
export const MAX_CONNECTIONS = 8
export const MAX_ACCOUNTS = 16
export const LOCK_WAIT_MS = 12_000
