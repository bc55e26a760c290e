/*
 * Gets a socket that reaches a host and port through a proxy, by a SOCKS5 handshake on a plain TCP
 * socket or by an HTTP CONNECT request, and can then lay TLS over it. A caller receives the socket
 * only once it is ready for use; on failure it is destroyed and the promise rejects. All three
 * handshakes take their time limit from one constant.
 */
import http from 'node:http'
import https from 'node:https'
import net, { type Socket } from 'node:net'
import tls from 'node:tls'
import { bareHost } from './envProxy'
import { basicProxyAuthorization, type OutboundProxy, proxyCredentials } from './proxyAddress'
import { socks5Connect } from './socks5'

export const CONNECT_TIMEOUT_MS = 30_000

/** Opens a connection to host and port through the proxy. */
export async function openTunnel(proxy: OutboundProxy, host: string, port: number): Promise<Socket> {
  const target = bareHost(host)
  const socket = await (proxy.kind === 'socks5' ? openSocks5(proxy, target, port) : openConnect(proxy, target, port))
  // This listener stays for the life of the socket, so an owner who must learn of an error adds
  // one of its own.
  return socket.on('error', ignore)
}

/** A socket can fail between two owners, and an error that nobody hears ends the process. */
const ignore = () => {}

/** Runs TLS over an open connection. The socket is destroyed when that fails. */
export function secureTunnel(socket: Socket, host: string, options: tls.ConnectionOptions): Promise<tls.TLSSocket> {
  const name = bareHost(host)
  return new Promise((resolve, reject) => {
    // Only names may be sent as the server's name; an address is checked against the certificate all the same.
    const servername = net.isIP(name) ? '' : name
    // The caller's options may replace the protocol, servername and host set here, but not the
    // socket, which comes last.
    const secured = tls.connect({ ALPNProtocols: ['http/1.1'], servername, host: name, ...options, socket })
    const late = setTimeout(() => fail(new Error('the TLS handshake timed out')), CONNECT_TIMEOUT_MS)
    const closed = () => fail(new Error('the connection closed during the TLS handshake'))
    function settle() {
      clearTimeout(late)
      secured.off('error', fail).off('close', closed)
    }
    function fail(error: Error) {
      // Settling comes first, or the close event that follows from destroying would call this
      // function again.
      settle()
      secured.destroy()
      socket.destroy()
      reject(error)
    }
    secured.on('error', ignore).once('error', fail).once('close', closed)
    secured.once('secureConnect', () => {
      settle()
      resolve(secured)
    })
  })
}

async function openSocks5(proxy: OutboundProxy, host: string, port: number): Promise<Socket> {
  const { hostname, port: proxyPort } = proxy.url
  // A proxy URL without a port has '' here, which gives 1080.
  const socket = net.connect({ host: bareHost(hostname), port: Number(proxyPort || 1080), noDelay: true })
  const late = setTimeout(
    () => socket.destroy(new Error('socks5: the proxy did not answer in time')),
    CONNECT_TIMEOUT_MS,
  )
  try {
    // Whatever is written before the connection stands is sent as soon as it does.
    await socks5Connect(socket, { host, port, credentials: proxyCredentials(proxy) })
    return socket
  } catch (error) {
    socket.on('error', ignore)
    socket.destroy()
    throw error
  } finally {
    clearTimeout(late)
  }
}

function openConnect(proxy: OutboundProxy, host: string, port: number): Promise<Socket> {
  // An IPv6 address needs brackets to keep its colons apart from the port: ::1 and 443 give
  // [::1]:443.
  const authority = `${net.isIP(host) === 6 ? `[${host}]` : host}:${port}`
  const authorization = basicProxyAuthorization(proxy)
  return new Promise((resolve, reject) => {
    const request = (proxy.url.protocol === 'https:' ? https : http).request({
      agent: false,
      host: bareHost(proxy.url.hostname),
      port: proxy.url.port || (proxy.url.protocol === 'https:' ? 443 : 80),
      method: 'CONNECT',
      path: authority,
      headers: { host: authority, ...(authorization && { 'proxy-authorization': authorization }) },
      timeout: CONNECT_TIMEOUT_MS,
    })
    const refuse = (status?: number) => new Error(`the proxy refused the tunnel to ${authority}: HTTP ${status}`)
    // The timeout event only reports silence. Destroying the request raises the error that rejects
    // the promise.
    request.once('timeout', () => request.destroy(new Error('the proxy did not answer in time')))
    request.once('error', reject)
    request.once('response', (response) => {
      response.destroy()
      reject(refuse(response.statusCode))
    })
    request.once('connect', (response, socket: Socket, head) => {
      if (response.statusCode !== 200) {
        socket.destroy()
        return reject(refuse(response.statusCode))
      }
      // The request's timeout would otherwise go on watching the socket and fire when the tunnel
      // is merely idle.
      socket.setTimeout(0)
      socket.setNoDelay(true)
      // Bytes that arrived together with the proxy's answer already belong to the tunnel, so they
      // go back to be read first.
      if (head.length) socket.unshift(head)
      resolve(socket)
    })
    request.end()
  })
}
