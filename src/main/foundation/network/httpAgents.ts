/*
 * Lets Node's agents use sockets that run through a proxy. An agent asks for a connection, the
 * tunnel to the target is opened first, and for secure targets the TLS handshake follows inside
 * it. Since this is asynchronous, the socket or the error reaches Node through the callback alone.
 */
import http from 'node:http'
import https from 'node:https'
import type { Duplex } from 'node:stream'
import type tls from 'node:tls'
import type { OutboundProxy } from './proxyAddress'
import { openTunnel, secureTunnel } from './tunnel'

// Connection agents for clients that stand on Node's own HTTP, above all WebSockets.

type Callback = (error: Error | null, stream: Duplex) => void
interface Target {
  readonly host?: string | null
  readonly port?: number | string | null
  readonly servername?: string
}

/** Reaches "https:" and "wss:" targets through the proxy, whatever its kind. */
export class TunnelHttpsAgent extends https.Agent {
  readonly #proxy: OutboundProxy
  readonly #tls: tls.ConnectionOptions
  constructor(proxy: OutboundProxy, options: https.AgentOptions = {}, tlsOptions: tls.ConnectionOptions = {}) {
    // The caller's options come last, so they can turn keep-alive off.
    super({ keepAlive: true, ...options })
    this.#proxy = proxy
    this.#tls = tlsOptions
  }
  override createConnection(options: Target, callback?: Callback): undefined {
    if (!callback) throw new Error(`${this.constructor.name} requires callback-style createConnection`)
    const host = options.host || 'localhost'
    // Left out when absent, since an undefined servername would overwrite one given in the TLS
    // options.
    const named = options.servername ? { servername: options.servername } : {}
    openTunnel(this.#proxy, host, Number(options.port || 443))
      .then((socket) => secureTunnel(socket, host, { ...this.#tls, ...named }))
      .then((socket) => callback(null, socket), failing(callback))
  }
}

export class Socks5HttpsAgent extends TunnelHttpsAgent {}

export class Socks5HttpAgent extends http.Agent {
  readonly #proxy: OutboundProxy
  constructor(proxy: OutboundProxy, options: http.AgentOptions = {}) {
    super({ keepAlive: true, ...options })
    this.#proxy = proxy
  }
  override createConnection(options: Target, callback?: Callback): undefined {
    if (!callback) throw new Error('Socks5HttpAgent requires callback-style createConnection')
    // Both handlers sit in one "then", so an error thrown by the success callback doesn't call the
    // callback a second time.
    openTunnel(this.#proxy, options.host || 'localhost', Number(options.port || 80)).then(
      (socket) => callback(null, socket),
      failing(callback),
    )
  }
}

/** Node's own type asks for a stream beside an error, too. */
const failing = (callback: Callback) => callback as (error: Error) => void
