import type { SecureContext } from 'node:tls'
import { Agent } from 'undici'
import type { PinnedHost } from '../addresses'
import { createDispatchers, type DispatcherOptions } from './dispatchers'
import { isSecure } from './envProxy'
import { createOutboundFetch } from './outboundFetch'
import type { OutboundProxy } from './proxyAddress'

export interface ClientParts {
  readonly resolveProxyTarget: (url: URL, signal?: AbortSignal | null) => Promise<OutboundProxy | null>
  readonly trust: () => SecureContext
}

/** Everything that stands on the HTTP client's package, which takes long to load. */
export function createClients({ resolveProxyTarget, trust }: ClientParts) {
  const dispatchers = createDispatchers(trust)
  const dispatcherFor = async (url: URL, options?: DispatcherOptions, signal?: AbortSignal | null) =>
    dispatchers.get(await resolveProxyTarget(url, signal), isSecure(url), options)
  return {
    dispatcherFor,
    pinnedDispatcher: ({ lookup }: PinnedHost) =>
      new Agent({ connect: { lookup: lookup as never, secureContext: trust() } }),
    fetch: createOutboundFetch((url, signal) => dispatcherFor(url, undefined, signal)),
    destroy: () => dispatchers.destroy(),
  }
}
