import type { LookupFunction, Socket } from 'node:net'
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
      return pool.get(key, () => createDispatcher({ proxy, secure, trust, options }))
    },
    destroy: () => pool.destroy(),
  }
}

export interface DispatcherParts {
  readonly proxy: OutboundProxy | null
  readonly secure: boolean
  readonly trust: () => SecureContext
  readonly options?: DispatcherOptions
  /** Connects to these addresses instead of asking a resolver again; names and certificates stay those of the target. */
  readonly pinned?: readonly string[]
}

export function createDispatcher({ proxy, secure, trust, options, pinned }: DispatcherParts): Dispatcher {
  if (!proxy) {
    const trusted = secure ? { secureContext: trust() } : {}
    return new Agent({ ...options, connect: { ...trusted, ...(pinned && { lookup: pinnedLookup(pinned) }) } })
  }
  if (proxy.kind === 'http' && !secure && !pinned && proxy.url.protocol === 'http:') {
    // Many HTTP proxies allow a tunnel to port 443 only; plain requests they forward themselves.
    const token = basicProxyAuthorization(proxy)
    return new ProxyAgent({ ...options, uri: proxy.url.origin, ...(token && { token }), proxyTunnel: false })
  }
  return new Agent({
    ...options,
    connect({ hostname, port, protocol, servername }, callback) {
      const host = bareHost(hostname)
      const tls = protocol === 'https:'
      openTunnel(proxy, pinned?.[0] ?? host, Number(port || (tls ? 443 : 80)))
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

function pinnedLookup(addresses: readonly string[]): LookupFunction {
  const all = addresses.map((address) => ({ address, family: address.includes(':') ? 6 : 4 }))
  return (_hostname, options, callback) => {
    const [first] = all
    if (options.all) callback(null, all)
    else callback(null, first?.address ?? '', first?.family)
  }
}
