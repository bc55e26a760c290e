import crypto from 'node:crypto'
import { isIpcError } from '@marnu/maker-shared/ipcErrors'
import { decodeMessage, encodeInParts } from '@marnu/maker-shared/wire'
import type { WebSocket } from 'ws'

/** What waits for a page that is away, and what a page that hangs may leave unread. */
const MAX_WAITING_PUSHES = 10_000
const MAX_UNREAD_BYTES = 64 * 1024 * 1024

export interface PageConnectionOptions {
  readonly call: (kind: 'request' | 'send' | 'sync', channel: string, args: readonly unknown[]) => unknown
  /** A call has failed in a way that its page can do nothing about, or that it never hears of. */
  readonly onFault: (channel: string, error: unknown) => void
  /** The page has missed too much to be right again. Called when it is back. */
  readonly onOverflow: () => void
}

/** The host's end of one window's bridge. It outlives its sockets: a page that reconnects gets what it has missed. */
export class PageConnection {
  /** Names the window's page. Only the bridge script of that page knows it. */
  readonly token = crypto.randomBytes(24).toString('base64url')
  readonly #options: PageConnectionOptions
  #socket: WebSocket | null = null
  #waiting: Message[] = []
  #overflown = false

  constructor(options: PageConnectionOptions) {
    this.#options = options
  }

  get connected(): boolean {
    return this.#socket !== null
  }

  accept(socket: WebSocket) {
    this.#socket?.terminate() // a page has one socket; the older one is broken or a copy
    this.#socket = socket
    socket.on('message', (data: Buffer, isBinary) => {
      if (this.#socket === socket) this.#receive(socket, isBinary ? data : data.toString('utf8'))
    })
    socket.on('error', () => socket.terminate())
    socket.on('close', () => {
      if (this.#socket === socket) this.#socket = null
    })
    const waiting = this.#waiting
    this.#waiting = []
    for (const message of waiting) sendTo(socket, message)
    if (!this.#overflown) return
    this.#overflown = false
    this.#options.onOverflow()
  }

  push(channel: string, values: readonly unknown[]) {
    this.#send(encodeInParts(['push', channel, values]))
  }

  /** Answers a read for which the page waits. */
  async answerSync(body: string): Promise<string> {
    const [channel, args] = parseCall(parseArray(JSON.parse(body)))
    try {
      return JSON.stringify([await this.#options.call('sync', channel, args)])
    } catch (error) {
      this.#options.onFault(channel, error) // the page goes on with an empty value
      throw error
    }
  }

  dispose() {
    this.#socket?.terminate()
    this.#socket = null
    this.#waiting = []
  }

  #receive(socket: WebSocket, data: string | Uint8Array) {
    let id: unknown = null
    let name = 'an unreadable message'
    // An answer belongs to the socket of its question: the page gives up its questions when a socket breaks.
    const answer = (message: readonly unknown[]) => this.#socket === socket && sendTo(socket, encodeInParts(message))
    const fail = (error: unknown) => {
      if (id === null || !isIpcError(error) || error.code === 'INTERNAL') this.#options.onFault(name, error)
      if (id !== null) answer(['error', id, errorText(error)])
    }
    const succeed = (value: unknown) => {
      if (id !== null) answer(value === undefined ? ['answer', id] : ['answer', id, value])
    }
    try {
      const [first, ...call] = parseArray(decodeMessage(data))
      id = typeof first === 'number' ? first : null
      const [channel, args] = parseCall(call)
      name = channel
      const result = this.#options.call(id === null ? 'send' : 'request', channel, args)
      if (result instanceof Promise) result.then(succeed).catch(fail)
      else succeed(result)
    } catch (error) {
      fail(error)
    }
  }

  #send(message: Message) {
    if (this.#socket && this.#socket.bufferedAmount < MAX_UNREAD_BYTES) return sendTo(this.#socket, message)
    if (this.#overflown) return
    this.#waiting.push(message)
    if (this.#waiting.length <= MAX_WAITING_PUSHES && this.#socket === null) return
    // Too much is missing for the page to be right again: it begins anew as soon as it is back.
    this.#waiting = []
    this.#overflown = true
    this.#socket?.terminate()
  }
}

type Message = ReturnType<typeof encodeInParts>

function sendTo(socket: WebSocket, message: Message) {
  if (typeof message === 'string') return socket.send(message)
  for (const [at, part] of message.entries()) socket.send(part, { binary: true, fin: at === message.length - 1 })
}

function parseArray(message: unknown): readonly unknown[] {
  if (!Array.isArray(message)) throw new TypeError('not a message')
  return message
}

function parseCall([channel, args]: readonly unknown[]): [channel: string, args: readonly unknown[]] {
  if (typeof channel !== 'string' || !Array.isArray(args)) throw new TypeError('not a call')
  return [channel, args]
}

/** "[CODE] message": what a page learns of a failure. Never a stack. */
export function errorText(error: unknown): string {
  const message = error instanceof Error ? error.message : String(error)
  const code = isIpcError(error) ? error.code : 'INTERNAL'
  return message.startsWith(`[${code}] `) ? message : `[${code}] ${message}`
}
