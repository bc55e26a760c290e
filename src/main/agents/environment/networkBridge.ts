import crypto from 'node:crypto'
import http from 'node:http'
import net, { type AddressInfo, type Socket } from 'node:net'
import { listenOnLoopback } from '@marnu/host-files/loopback'
import { isSameSecret } from '@marnu/host-files/sameSecret'
import { errorText } from '../../foundation/errorCode'
import {
  bareHost,
  CONNECT_TIMEOUT_MS,
  hasEnvProxy,
  type Network,
  openTunnel,
  parseOutboundProxyUrl,
} from '../../foundation/network'
import type { Logger } from '../../foundation/types'
import { type Environment, loopbackWithoutProxy } from './agentEnvironment'

const USER = 'marnu'
const ANY_MODEL_VENDOR = 'https://api.anthropic.com'

export interface NetworkBridgeOptions {
  readonly network: Pick<Network, 'resolveProxy'>
  readonly log: Logger
  /** What programs are started with. */
  readonly environment: () => Promise<Environment>
}

export interface NetworkBridge {
  /** What a program needs in its environment to get out as the app does. Empty when it can do so by itself. */
  environment(): Promise<Readonly<Record<string, string>>>
  dispose(): void
}

/**
 * Programs know only the proxies of their environment. For those of the desktop they get a proxy on this computer that
 * opens each tunnel as the app would.
 */
export function createNetworkBridge({ network, log, environment }: NetworkBridgeOptions): NetworkBridge {
  const sockets = new Set<Socket>()
  /** Others on this computer reach the port as well, but not the way out. */
  const password = crypto.randomBytes(24).toString('base64url')
  const login = `Basic ${Buffer.from(`${USER}:${password}`).toString('base64')}`
  let listening: Promise<http.Server> | undefined

  async function findProxy(url: string) {
    const address = await network.resolveProxy(url)
    return address === null ? null : parseOutboundProxyUrl(address)
  }

  async function connectTo({ host, port }: Target): Promise<Socket> {
    const proxy = await findProxy(`https://${host}:${port}`)
    return proxy ? openTunnel(proxy, host, port) : connectDirectly(host, port)
  }

  const hasLogin = ({ headers }: http.IncomingMessage) => isSameSecret(headers['proxy-authorization'] ?? '', login)

  async function serveTunnel(request: http.IncomingMessage, client: Socket, head: Buffer): Promise<void> {
    track(client)
    if (!hasLogin(request)) {
      return void client.end('HTTP/1.1 407 Proxy Authentication Required\r\nproxy-authenticate: Basic\r\n\r\n')
    }
    const authority = request.url ?? ''
    const target = parseAuthority(authority)
    if (!target) return void client.end('HTTP/1.1 400 Bad Request\r\n\r\n')
    try {
      const upstream = track(await connectTo(target))
      if (client.destroyed) return void upstream.destroy()
      client.once('close', () => upstream.destroy())
      upstream.once('close', () => client.destroy())
      client.write('HTTP/1.1 200 Connection Established\r\n\r\n')
      if (head.length) upstream.write(head)
      client.pipe(upstream).pipe(client)
    } catch (error) {
      log.warn('proxy bridge tunnel failed', { target: authority, error: errorText(error) })
      client.end('HTTP/1.1 502 Bad Gateway\r\n\r\n')
    }
  }

  function track(socket: Socket): Socket {
    sockets.add(socket)
    return socket.on('error', () => socket.destroy()).once('close', () => sockets.delete(socket))
  }

  async function listen(): Promise<http.Server> {
    const server = http.createServer((_, response) => {
      response.writeHead(405, { 'content-type': 'text/plain', connection: 'close' }).end('CONNECT only\n')
    })
    server.on('connect', (request, client: Socket, head) => void serveTunnel(request, client, head))
    server.on('error', (error) => log.warn('proxy bridge server error', { error: errorText(error) }))
    await listenOnLoopback(server)
    return server.unref()
  }

  async function findEnvironment(): Promise<Readonly<Record<string, string>>> {
    const [proxy, env] = await Promise.all([findProxy(ANY_MODEL_VENDOR), environment()])
    const hasOwn = hasEnvProxy(env)
    if (!proxy || (hasOwn && proxy.kind === 'http')) return {}
    listening ??= listen().catch((error) => {
      listening = undefined
      throw error
    })
    const { port } = (await listening).address() as AddressInfo
    const bridge = `http://${USER}:${password}@127.0.0.1:${port}`
    return { HTTPS_PROXY: bridge, https_proxy: bridge, ...(!hasOwn && loopbackWithoutProxy(env)) }
  }

  return {
    environment: () =>
      findEnvironment().catch((error) => {
        log.warn('a program gets no proxy and connects directly', { error: errorText(error) })
        return {}
      }),
    dispose() {
      void listening?.then((server) => server.close())
      for (const socket of sockets) socket.destroy()
    },
  }
}

interface Target {
  /** An IPv6 address has its brackets. */
  readonly host: string
  readonly port: number
}

function parseAuthority(authority: string): Target | null {
  const [, host, port] = /^(\[[\da-f:.]+\]|[^\s/?#@:[\]]+):(\d{1,5})$/i.exec(authority) ?? []
  return host && Number(port) > 0 && Number(port) < 65_536 ? { host, port: Number(port) } : null
}

function connectDirectly(host: string, port: number): Promise<Socket> {
  return new Promise((resolve, reject) => {
    const socket = net.connect({ host: bareHost(host), port, noDelay: true })
    const late = setTimeout(() => socket.destroy(new Error(`connect ${host}:${port} timed out`)), CONNECT_TIMEOUT_MS)
    socket.once('error', reject)
    socket.once('connect', () => {
      clearTimeout(late)
      socket.off('error', reject)
      resolve(socket)
    })
    socket.once('close', () => clearTimeout(late))
  })
}
