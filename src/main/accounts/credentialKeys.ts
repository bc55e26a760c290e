/** The files of the cloud account's credentials in the secret folder, by storage key. They belong to no data owner. */
export const AUTH_SESSION_KEY = 'auth_session'
export const AUTH_ACCOUNT_VAULT_KEY = 'auth_account_vault'
export const AUTH_ACCOUNT_LOGOUT_TOMBSTONES_KEY = 'auth_account_logout_tombstones'
export const AUTH_ACCOUNT_DELETION_RECEIPT_KEY = 'auth_account_deletion_receipt'
export const LEGACY_RESOURCE_REFRESH_TOKEN_KEY = 'resource_refresh_token'
export const LEGACY_ACCOUNT_REFRESH_TOKEN_KEY = 'account_refresh_token'
export const LEGACY_REFRESH_TOKEN_KEY = 'refresh_token'

export const PERSISTED_ACCOUNT_CREDENTIAL_KEYS = [
  AUTH_SESSION_KEY,
  AUTH_ACCOUNT_VAULT_KEY,
  AUTH_ACCOUNT_LOGOUT_TOMBSTONES_KEY,
  LEGACY_RESOURCE_REFRESH_TOKEN_KEY,
  LEGACY_ACCOUNT_REFRESH_TOKEN_KEY,
  LEGACY_REFRESH_TOKEN_KEY,
] as const
