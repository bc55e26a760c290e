/*
 * Finds the session id in request headers of several shapes: Headers, a Map, a list of pairs or a
 * plain object.
 */
import { isObject } from '../shared/json'

const NATIVE_BRIDGE_SESSION_HEADER = 'session-id'

/** The agent's session, by which some APIs find their prompt cache again. */
export function nativeBridgeSessionId({ headers }: { readonly headers?: unknown }): string | undefined {
  const pairs: Iterable<unknown> =
    headers instanceof Headers || headers instanceof Map || Array.isArray(headers)
      ? headers
      : Object.entries(isObject(headers) ? headers : {})
  for (const pair of pairs) {
    const [name, value] = Array.isArray(pair) ? pair : []
    // The first match decides, whatever its case; a blank value gives undefined and ends the
    // search.
    if (String(name).toLowerCase() === NATIVE_BRIDGE_SESSION_HEADER) return String(value ?? '').trim() || undefined
  }
  return undefined
}
