/*
 * Opens a WebSocket server on this computer's loopback and passes its messages over the talk to
 * the other one. `listen` gives the address to connect to. Each connection gets a number, which
 * goes with its messages both ways, so that several can share one talk. `close` cuts the
 * connections and the server off.
 */
import { randomBytes } from 'node:crypto'
import http from 'node:http'
import { listenOnLoopback } from '@marnu/host-files/loopback'
import { isSameSecret } from '@marnu/host-files/sameSecret'
import { isRecord } from '@marnu/maker-shared/records'
import { type WebSocket, WebSocketServer } from 'ws'
import { MAX_RECORD_CHARS } from '../line/limits'
import type { Talk } from '../line/talk'

/** Where Codex finds, as it believes, the program that runs its commands. It lies on the other computer. */
export class ExecSocket {
  readonly #talk: Talk
  /**
   * Plain requests get a 404; just the upgrade to a WebSocket leads further.
   */
  readonly #server = http.createServer((_req, res) => res.writeHead(404).end())
  readonly #sockets = new Map<number, WebSocket>()
  #lastId = 0

  constructor(talk: Talk) {
    this.#talk = talk
  }

  async listen(): Promise<string> {
    const secret = `/${randomBytes(32).toString('base64url')}`
    // `noServer` leaves the upgrade to the handler below, so the checks come before the handshake.
    const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_RECORD_CHARS })
    this.#server.on('upgrade', (req, socket, head) => {
      // A page in a browser gives itself away.
      if (req.headers.origin !== undefined || !isSameSecret(req.url ?? '', secret)) return void socket.destroy()
      sockets.handleUpgrade(req, socket, head, (opened) => this.#connect(opened))
    })
    // An open server would otherwise keep the process alive.
    this.#server.unref()
    return `ws://127.0.0.1:${await listenOnLoopback(this.#server)}${secret}`
  }

  #connect(opened: WebSocket): void {
    const socket = ++this.#lastId
    this.#sockets.set(socket, opened)
    opened.on('message', (data) => this.#talk.tell('exec', { socket, line: String(data) }))
    // An `error` event without a listener would be thrown. The `close` that follows does the
    // clearing up.
    opened.on('error', () => undefined)
    opened.on('close', () => {
      if (this.#sockets.delete(socket)) this.#talk.tell('exec-end', { socket })
    })
  }

  /** What the program has said; nothing when it has ended. */
  receive(news: unknown): void {
    const { socket, line } = isRecord(news) ? news : {}
    // An unknown number finds no socket, and the news is dropped.
    const opened = this.#sockets.get(socket as number)
    if (typeof line === 'string') opened?.send(line)
    else opened?.close()
  }

  close(): void {
    // `closeAllConnections` does not reach sockets that were upgraded, so they are ended one by
    // one.
    for (const socket of this.#sockets.values()) socket.terminate()
    this.#server.close()
    this.#server.closeAllConnections()
  }
}
