import type { Socket } from 'node:net'
import type { SecureContext } from 'node:tls'
import { Agent, type Dispatcher, ProxyAgent } from 'undici'
import { BoundedPool } from './boundedPool'
import { bareHost } from './envProxy'
import { basicProxyAuthorization, type OutboundProxy } from './proxyAddress'
import { openTunnel, secureTunnel } from './tunnel'

/** Plain values only: they are part of the key under which a dispatcher is kept. */
export interface DispatcherOptions {
  /** 0 means without limit. */
  readonly headersTimeout?: number
  readonly bodyTimeout?: number
  readonly keepAliveTimeout?: number
  readonly connections?: number
}

export interface Dispatchers {
  /** The dispatcher that reaches "http:" or "https:" targets through the proxy, or directly without one. */
  get(proxy: OutboundProxy | null, secure: boolean, options?: DispatcherOptions): Dispatcher
  destroy(): void
}

const MAX_DISPATCHERS = 32

export function createDispatchers(trust: () => SecureContext): Dispatchers {
  // Closing lets the running requests end.
  const pool = new BoundedPool<Dispatcher>(MAX_DISPATCHERS, (dispatcher) => void dispatcher.close())
  return {
    get(proxy, secure, options = {}) {
      const key = JSON.stringify([proxy?.url.href, secure, Object.entries(options).sort()])
      return pool.get(key, () => createDispatcher(proxy, secure, trust, options))
    },
    destroy: () => pool.destroy(),
  }
}

function createDispatcher(
  proxy: OutboundProxy | null,
  secure: boolean,
  trust: () => SecureContext,
  options: DispatcherOptions,
): Dispatcher {
  if (!proxy) return new Agent({ ...options, connect: secure ? { secureContext: trust() } : {} })
  if (proxy.kind === 'http' && !secure && proxy.url.protocol === 'http:') {
    // Many HTTP proxies allow a tunnel to port 443 only; plain requests they forward themselves.
    const token = basicProxyAuthorization(proxy)
    return new ProxyAgent({ ...options, uri: proxy.url.origin, ...(token && { token }), proxyTunnel: false })
  }
  return new Agent({
    ...options,
    connect({ hostname, port, protocol, servername }, callback) {
      const host = bareHost(hostname)
      const tls = protocol === 'https:'
      openTunnel(proxy, host, Number(port || (tls ? 443 : 80)))
        .then<Socket>((socket) =>
          tls ? secureTunnel(socket, host, { secureContext: trust(), ...(servername && { servername }) }) : socket,
        )
        .then(
          (socket) => callback(null, socket),
          (error: Error) => callback(error, null),
        )
    },
  })
}
