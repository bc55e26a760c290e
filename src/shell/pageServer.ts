import crypto from 'node:crypto'
import http from 'node:http'
import type { Duplex } from 'node:stream'
import { listenOnLoopback } from '@marnu/host-files/loopback'
import { decodePath, hasCookie, refuse, sendAnswer } from './answers'
import { createPageFiles } from './pageFiles'
import { createSiteServer, type SiteServer } from './siteServer'
import type { PageFileAnswer, PageFileRequest, Unsubscribe } from './types'

export const APP_HOST = 'app.marnu.localhost'
export const APP_ORIGIN = `http://${APP_HOST}`
export const COOKIE_NAME = 'marnu'

const FILE_HEADERS = {
  'x-content-type-options': 'nosniff',
  // A document among the user's files must not act as a page of the app.
  'content-security-policy': 'sandbox allow-scripts',
}

export type Serve = (request: http.IncomingMessage, response: http.ServerResponse, url: URL) => void | Promise<void>

export interface PageServer {
  readonly port: number
  /** What the driver gives the browser so that its requests are answered at all. */
  readonly cookie: string
  /** Answered at the same port, by their own names and with their own cookies. */
  readonly sites: SiteServer
  /** Serves every path below the prefix. */
  route(prefix: string, serve: Serve): Unsubscribe
  /** Serves files below a path, such as "/media/". */
  serveFiles(prefix: string, handler: (request: PageFileRequest) => Promise<PageFileAnswer | null>): Unsubscribe
  onUpgrade(listener: (request: http.IncomingMessage, socket: Duplex, head: Buffer) => void): void
  /**
   * The address at which a new window begins. Its request waits until `enter` sends it on, so that the driver can
   * prepare the page before its first document. It is the only address that needs no cookie, and it shows nothing.
   */
  door(): { readonly address: string; readonly key: string; enter(route: string): void; close(): void }
  close(): Promise<void>
}

/**
 * Serves the app's pages on loopback. Every local program can reach the port: only requests that name the app's host
 * and carry the cookie, which the driver puts into the app's own browser, get an answer.
 */
export async function createPageServer(pagesDir: string): Promise<PageServer> {
  const cookie = crypto.randomBytes(32).toString('base64url')
  const routes = new Map<string, Serve>()
  const doors = new Map<string, Promise<string>>()
  const files = createPageFiles(pagesDir)
  const sites = createSiteServer()
  const server = http.createServer((request, response) => {
    answer(request, response).catch(() => response.destroy()) // the page has gone away, or the file broke off
  })
  server.keepAliveTimeout = 60_000

  async function answer(request: http.IncomingMessage, response: http.ServerResponse) {
    const url = addressOf(request)
    if (!url) return (await sites.answer(request, response)) ? undefined : refuse(response, 403)
    const door = doors.get(url.searchParams.get('open') ?? '')
    if (door && url.pathname === '/') {
      response.writeHead(302, { location: await door, 'cache-control': 'no-store' })
      return void response.end()
    }
    if (!hasCookie(request, COOKIE_NAME, cookie)) return refuse(response, 403)
    for (const [prefix, serve] of routes) if (url.pathname.startsWith(prefix)) return serve(request, response, url)
    return files(request, response, url)
  }

  const port = await listenOnLoopback(server)

  function route(prefix: string, serve: Serve): Unsubscribe {
    if (routes.has(prefix)) throw new Error(`two routes for ${prefix}`)
    routes.set(prefix, serve)
    return () => routes.delete(prefix)
  }

  return {
    port,
    cookie,
    sites,
    route,
    serveFiles: (prefix, handler) =>
      route(prefix, async (request, response, url) => {
        if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(response, 405)
        const path = decodePath(url.pathname.slice(prefix.length))
        const range = request.headers.range
        const gone = new AbortController()
        response.once('close', () => gone.abort())
        const asked = { query: url.searchParams, signal: gone.signal, ...(range && { range }) }
        const found = path === null ? null : await handler({ path, ...asked })
        if (!found) return refuse(response, 404)
        await sendAnswer(request, response, { ...found, headers: { ...FILE_HEADERS, ...found.headers } })
      }),
    onUpgrade(listener) {
      server.on('upgrade', (request, socket, head) => {
        socket.on('error', () => socket.destroy()) // anybody can connect and break off
        const trusted =
          addressOf(request) && hasCookie(request, COOKIE_NAME, cookie) && request.headers.origin === APP_ORIGIN
        if (trusted) listener(request, socket, head)
        else refuseSocket(socket)
      })
    },
    door() {
      const key = crypto.randomUUID()
      const { promise, resolve } = deferred<string>()
      doors.set(key, promise)
      return {
        key,
        address: `${APP_ORIGIN}/?open=${key}`,
        enter: (target) => resolve(target),
        close: () => doors.delete(key),
      }
    },
    async close() {
      server.closeAllConnections()
      await new Promise((resolve) => server.close(resolve))
    },
  }
}

/** Ends the connection as well: a client that keeps its own end open would hold it for ever. */
export function refuseSocket(socket: Duplex) {
  socket.end('HTTP/1.1 403 Forbidden\r\nconnection: close\r\n\r\n', () => socket.destroy())
}

function addressOf(request: http.IncomingMessage): URL | null {
  if (request.headers.host !== APP_HOST || !request.url?.startsWith('/')) return null
  return URL.canParse(APP_ORIGIN + request.url) ? new URL(APP_ORIGIN + request.url) : null
}

export function deferred<T>() {
  let resolve: (value: T) => void = () => {}
  let reject: (error: Error) => void = () => {}
  const promise = new Promise<T>((yes, no) => {
    resolve = yes
    reject = no
  })
  return { promise, resolve, reject }
}
