import type { SecureContext } from 'node:tls'
import { createDispatchers, type DispatcherOptions } from './dispatchers'
import { isSecure } from './envProxy'
import { createGuardedFetch } from './guardedFetch'
import { createOutboundFetch } from './outboundFetch'
import type { OutboundProxy } from './proxyAddress'
import type { LookupAll } from './publicAddress'

export interface ClientParts {
  readonly resolveProxyTarget: (url: URL, signal?: AbortSignal | null) => Promise<OutboundProxy | null>
  readonly trust: () => SecureContext
  readonly lookup?: LookupAll
}

/** Everything that stands on the HTTP client's package, which takes long to load. */
export function createClients({ resolveProxyTarget, trust, lookup }: ClientParts) {
  const dispatchers = createDispatchers(trust)
  const dispatcherFor = async (url: URL, options?: DispatcherOptions, signal?: AbortSignal | null) =>
    dispatchers.get(await resolveProxyTarget(url, signal), isSecure(url), options)
  return {
    dispatcherFor,
    fetch: createOutboundFetch((url, signal) => dispatcherFor(url, undefined, signal)),
    guardedFetch: createGuardedFetch({ resolveProxyTarget, trust, lookup }),
    destroy: () => dispatchers.destroy(),
  }
}
