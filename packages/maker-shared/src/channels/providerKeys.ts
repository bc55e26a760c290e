import { request } from './define'

export type RemovedKey = { readonly success: true } | { readonly success: false; readonly error: string }

/**
 * The keys of model providers that pages store, encrypted, for the active owner: "api_key" for the gateway,
 * "provider_key_<provider>" and "custom_provider_key_<provider>_<agent>". No other secret can be named here.
 */
export const providerKeyChannels = {
  /** False when nothing was stored. */
  safeStorageStore: request<(key: string, value: string) => boolean>('safe-storage-store'),
  safeStorageRead: request<(key: string) => string | null>('safe-storage-read'),
  safeStorageRemove: request<(key: string) => RemovedKey>('safe-storage-remove'),
}
