import crypto from 'node:crypto'
import http from 'node:http'
import { type Duplex, Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { listenOnLoopback } from '@marnu/host-files/loopback'
import { isSameSecret } from '@marnu/host-files/sameSecret'
import { createPageFiles } from './pageFiles'
import type { PageFileAnswer, PageFileRequest, Unsubscribe } from './types'

export const APP_HOST = 'app.marnu.localhost'
export const APP_ORIGIN = `http://${APP_HOST}`
export const COOKIE_NAME = 'marnu'

export type Serve = (request: http.IncomingMessage, response: http.ServerResponse, url: URL) => void | Promise<void>

export interface PageServer {
  readonly port: number
  /** What the driver gives the browser so that its requests are answered at all. */
  readonly cookie: string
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
  const server = http.createServer((request, response) => {
    answer(request, response).catch(() => response.destroy()) // the page has gone away, or the file broke off
  })
  server.keepAliveTimeout = 60_000

  async function answer(request: http.IncomingMessage, response: http.ServerResponse) {
    const url = addressOf(request)
    if (!url) return refuse(response, 403)
    const door = doors.get(url.searchParams.get('open') ?? '')
    if (door && url.pathname === '/') {
      response.writeHead(302, { location: await door, 'cache-control': 'no-store' })
      return void response.end()
    }
    if (!hasCookie(request, cookie)) return refuse(response, 403)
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
        await sendAnswer(request, response, found)
      }),
    onUpgrade(listener) {
      server.on('upgrade', (request, socket, head) => {
        socket.on('error', () => socket.destroy()) // anybody can connect and break off
        const trusted = addressOf(request) && hasCookie(request, cookie) && request.headers.origin === APP_ORIGIN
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

export function refuse(response: http.ServerResponse, status: number) {
  response.writeHead(status, { 'content-type': 'text/plain', 'cache-control': 'no-store' })
  response.end(http.STATUS_CODES[status])
}

/** Ends the connection as well: a client that keeps its own end open would hold it for ever. */
export function refuseSocket(socket: Duplex) {
  socket.end('HTTP/1.1 403 Forbidden\r\nconnection: close\r\n\r\n', () => socket.destroy())
}

/** The whole body of a request, or null when it is longer than allowed. */
export async function readBody(request: http.IncomingMessage, limit: number): Promise<string | null> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > limit) return null
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString('utf8')
}

/** Null for a path that no file of ours can have. */
export function decodePath(path: string): string | null {
  try {
    const decoded = decodeURIComponent(path)
    return decoded.includes('\0') || decoded.split(/[\\/]/).includes('..') ? null : decoded
  } catch {
    return null
  }
}

async function sendAnswer(request: http.IncomingMessage, response: http.ServerResponse, answer: PageFileAnswer) {
  response.writeHead(answer.status ?? 200, {
    'x-content-type-options': 'nosniff',
    // A document among the user's files must not act as a page of the app.
    'content-security-policy': 'sandbox allow-scripts',
    ...answer.headers,
  })
  const body = answer.body instanceof Uint8Array ? Readable.from([answer.body]) : answer.body
  if (request.method !== 'HEAD') return pipeline(body, response)
  if (body instanceof Readable) body.destroy()
  response.end()
}

function addressOf(request: http.IncomingMessage): URL | null {
  if (request.headers.host !== APP_HOST || !request.url?.startsWith('/')) return null
  return URL.canParse(APP_ORIGIN + request.url) ? new URL(APP_ORIGIN + request.url) : null
}

function hasCookie(request: http.IncomingMessage, cookie: string): boolean {
  const sent = (request.headers.cookie ?? '').split('; ').find((pair) => pair.startsWith(`${COOKIE_NAME}=`))
  return sent !== undefined && isSameSecret(sent.slice(COOKIE_NAME.length + 1), cookie)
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
