/*
 * Reaches servers directly or through whatever proxy `resolveProxyTarget` names for a URL. HTTP
 * requests go through pooled dispatchers, while `connect` hands out a bare socket, with TLS on top
 * for secure URLs. All of them take their certificates from the same `trust`, which is called only
 * when a connection or dispatcher needs it.
 */
import { once } from 'node:events'
import net, { type Socket } from 'node:net'
import type { SecureContext } from 'node:tls'
import { Agent } from 'undici'
import type { PinnedHost } from '../addresses'
import { createDispatchers, type DispatcherOptions } from './dispatchers'
import { bareHost, isSecure, portOf } from './envProxy'
import { createOutboundFetch } from './outboundFetch'
import type { OutboundProxy } from './proxyAddress'
import { CONNECT_TIMEOUT_MS, openTunnel, secureTunnel } from './tunnel'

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
    // Asks for no proxy and stands outside the pool: each call makes a new agent, which `destroy`
    // doesn't close.
    pinnedDispatcher: ({ lookup }: PinnedHost) =>
      new Agent({ connect: { lookup: lookup as never, secureContext: trust() } }),
    async connect(url: URL, signal?: AbortSignal): Promise<Socket> {
      const proxy = await resolveProxyTarget(url, signal)
      const socket = await (proxy ? openTunnel(proxy, url.hostname, portOf(url)) : openDirect(url))
      // Opening doesn't watch the signal, so an abort meanwhile shows only here. The socket goes
      // first, since the throw below would leave it open with no owner.
      if (signal?.aborted) socket.destroy()
      signal?.throwIfAborted()
      return isSecure(url) ? secureTunnel(socket, url.hostname, { secureContext: trust() }) : socket
    },
    fetch: createOutboundFetch((url, signal) => dispatcherFor(url, undefined, signal)),
    destroy: () => dispatchers.destroy(),
  }
}

async function openDirect(url: URL): Promise<Socket> {
  const socket = net.connect({ host: bareHost(url.hostname), port: portOf(url), noDelay: true })
  // Destroying with an error emits 'error', which makes the `once` below reject with this message.
  const late = setTimeout(() => socket.destroy(new Error('the server did not answer in time')), CONNECT_TIMEOUT_MS)
  try {
    await once(socket, 'connect')
    // It can fail before it has its next owner.
    return socket.on('error', () => {})
  } finally {
    // Left running, the timer would cut the established connection later.
    clearTimeout(late)
  }
}
