/*
 * Forwards HTTP requests that arrive over streams instead of a listening port. reach puts a target
 * under a name and gives the address for it, with ticket and name in the path. take hands a stream
 * to the server as a connection, and each request on it is looked up by name and piped to its
 * target, the answer being piped back.
 */
import http, { type IncomingMessage, type ServerResponse } from 'node:http'
import type { Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import { isSameSecret } from '@marnu/host-files/sameSecret'
import type { ReachedAddress } from '../../agents/types'

/** The end of an agent's way to this computer: what it asks for goes on to where that lies today. */
export class AgentRelay {
  readonly #ticket: string
  readonly #port: number
  readonly #targets = new Map<string, ReachedAddress>()
  /**
   * Zero switches Node's time limits off, so a slow request or an idle connection isn't cut.
   */
  readonly #server = http.createServer({ requestTimeout: 0, keepAliveTimeout: 0 }, (req, res) => this.#answer(req, res))

  constructor({ port, ticket }: { readonly port: number; readonly ticket: string }) {
    this.#port = port
    this.#ticket = ticket
    this.#server.headersTimeout = 0
    this.#server.on('clientError', (_error, socket) => socket.destroy())
  }

  /** The address for the agent. It stays when the app begins anew, and what lies behind it has changed. */
  reach(name: string, target: ReachedAddress): string {
    this.#targets.set(name, target)
    return `http://127.0.0.1:${this.#port}/${this.#ticket}/${encodeURIComponent(name)}`
  }

  take(stream: Duplex): void {
    stream.on('error', () => undefined)
    this.#server.emit('connection', stream as Socket)
  }

  close(): void {
    this.#targets.clear()
  }

  #answer(req: IncomingMessage, res: ServerResponse): void {
    // "/T/web/v1/x?y=1" gives the ticket "T", the name "web" and the rest "/v1/x?y=1". With a
    // target path of "/api/" the request goes to "/api/v1/x?y=1".
    const [, ticket = '', name = '', rest = ''] = /^\/([\w-]+)\/([^/?]+)(.*)$/s.exec(req.url ?? '') ?? []
    const target = isSameSecret(ticket, this.#ticket) ? this.#targets.get(decoded(name)) : undefined
    if (!target) {
      req.resume()
      return void res.writeHead(403).end()
    }
    const { hostname, port, pathname } = new URL(target.address)
    const headers = { ...req.headers, ...target.headers, host: `${hostname}:${port}` }
    const path = `${pathname.replace(/\/$/, '')}${rest}` || '/'
    const asked = http.request({ hostname, port, path, method: req.method, headers, agent: false })
    asked.on('response', (answer) => {
      res.writeHead(answer.statusCode ?? 502, answer.rawHeaders)
      answer.on('error', () => res.destroy())
      answer.pipe(res)
    })
    // Once the headers are out, no 502 can be sent, so the response is broken off and doesn't look
    // complete.
    asked.on('error', () => (res.headersSent ? res.destroy() : res.writeHead(502).end()))
    res.on('close', () => asked.destroy())
    req.pipe(asked)
  }
}

function decoded(name: string): string {
  try {
    return decodeURIComponent(name)
  } catch {
    return ''
  }
}
