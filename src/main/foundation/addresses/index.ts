/*
 * Gathers what other code needs to check addresses and to send guarded requests. The two fetch
 * functions are thin wrappers: the type import above them is erased, so guardedFetch, and undici
 * with it, loads at the first call.
 */
import type { fetchWithSsrFGuard as FetchAll, fetchSingleHopWithSsrFGuard as FetchHop } from './guardedFetch'

export type { GuardedFetchParams, GuardedResponse } from './guardedFetch'
export { type LookupAll, lookupAll, type PinnedHost, resolvePinnedHostname } from './pinnedHost'
export {
  matchesHostname,
  normalizeBrowserSsrFPolicy,
  normalizeHostname,
  SsrFBlockedError,
  type SsrFPolicy,
} from './policy'
export { type AddressKind, isIpAddress, kindOfAddress } from './ranges'

// The client loads with the first request.
export const fetchSingleHopWithSsrFGuard: typeof FetchHop = async (params) =>
  (await import('./guardedFetch')).fetchSingleHopWithSsrFGuard(params)
export const fetchWithSsrFGuard: typeof FetchAll = async (params) =>
  (await import('./guardedFetch')).fetchWithSsrFGuard(params)
