/** The files of the cloud account's credentials in the secret folder, by storage key. They belong to no data owner. */
const AUTH_SESSION_KEY = 'auth_session'
const AUTH_ACCOUNT_VAULT_KEY = 'auth_account_vault'
const LEGACY_RESOURCE_REFRESH_TOKEN_KEY = 'resource_refresh_token'
const LEGACY_ACCOUNT_REFRESH_TOKEN_KEY = 'account_refresh_token'
const LEGACY_REFRESH_TOKEN_KEY = 'refresh_token'

export const PERSISTED_ACCOUNT_CREDENTIAL_KEYS = [
  AUTH_SESSION_KEY,
  AUTH_ACCOUNT_VAULT_KEY,
  LEGACY_RESOURCE_REFRESH_TOKEN_KEY,
  LEGACY_ACCOUNT_REFRESH_TOKEN_KEY,
  LEGACY_REFRESH_TOKEN_KEY,
] as const
