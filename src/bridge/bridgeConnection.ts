import { decodeMessage, encodeMessage } from '@marnu/maker-shared/wire'

const MAX_WAITING = 10_000
const FIRST_RETRY_MS = 50
const LAST_RETRY_MS = 2_000
/** How long the values last with which a page begins. */
export const START_MS = 3_000

interface Pending {
  readonly resolve: (value: unknown) => void
  readonly reject: (error: Error) => void
}

/** The page's end of the bridge: one socket for everything but the reads for which the page waits. */
export class HostConnection {
  readonly #token: string
  readonly #pending = new Map<number, Pending>()
  readonly #listeners = new Map<string, Set<(...values: unknown[]) => void>>()
  #socket: WebSocket
  /** What was said before the socket stood. */
  #waiting: (string | Uint8Array<ArrayBuffer>)[] = []
  /** Answers to the page's first reads, one for each. */
  readonly #startValues: Map<string, unknown>
  #lastId = 0
  #retryMs = FIRST_RETRY_MS

  constructor(token: string, startValues: Readonly<Record<string, unknown>> = {}) {
    this.#token = token
    this.#startValues = new Map(Object.entries(startValues))
    setTimeout(() => this.#startValues.clear(), START_MS) // by then they may be old
    this.#socket = this.#connect()
  }

  request(channel: string, args: readonly unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId
      const message = encodeMessage([id, channel, args])
      this.#pending.set(id, { resolve, reject })
      this.#post(message)
    })
  }

  send(channel: string, args: readonly unknown[]) {
    this.#post(encodeMessage([null, channel, args]))
  }

  /** Blocks the page until the host has answered, unless the page came with the answer. */
  readSync(channel: string, args: readonly unknown[]): unknown {
    if (args.length === 0 && this.#startValues.has(channel)) {
      const value = this.#startValues.get(channel)
      this.#startValues.delete(channel)
      return value
    }
    const request = new XMLHttpRequest()
    request.open('POST', '/bridge/sync', false)
    request.setRequestHeader('x-marnu-window', this.#token)
    request.send(JSON.stringify([channel, args]))
    if (request.status !== 200) throw new Error(request.responseText)
    return JSON.parse(request.responseText)[0]
  }

  on(channel: string, listener: (...values: unknown[]) => void): () => void {
    const listeners = this.#listeners.get(channel) ?? new Set()
    this.#listeners.set(channel, listeners)
    // Its own function for each call, so that one listener can be there twice and each goes by itself.
    const own = (...values: unknown[]) => listener(...values)
    listeners.add(own)
    return () => void listeners.delete(own)
  }

  #post(message: string | Uint8Array<ArrayBuffer>) {
    if (this.#socket.readyState === WebSocket.OPEN) return this.#socket.send(message)
    if (this.#waiting.length >= MAX_WAITING) throw new Error('[INTERNAL] the host does not answer')
    this.#waiting.push(message)
  }

  #connect(): WebSocket {
    const socket = new WebSocket(`ws://${location.host}/bridge?token=${this.#token}`)
    socket.binaryType = 'arraybuffer'
    socket.onopen = () => {
      this.#retryMs = FIRST_RETRY_MS
      const waiting = this.#waiting
      this.#waiting = []
      for (const message of waiting) socket.send(message)
    }
    socket.onmessage = ({ data }) => this.#receive(typeof data === 'string' ? data : new Uint8Array(data))
    socket.onclose = () => {
      const pending = [...this.#pending.values()]
      this.#pending.clear()
      this.#waiting = []
      for (const { reject } of pending) reject(new Error('[INTERNAL] the connection to the host broke off'))
      setTimeout(() => {
        this.#socket = this.#connect()
      }, this.#retryMs)
      this.#retryMs = Math.min(this.#retryMs * 2, LAST_RETRY_MS)
    }
    return socket
  }

  #receive(data: string | Uint8Array) {
    const [kind, subject, value] = decodeMessage(data) as [string, never, unknown]
    if (kind === 'push') return this.#deliver(subject, value as unknown[])
    const pending = this.#pending.get(subject)
    this.#pending.delete(subject)
    if (kind === 'answer') pending?.resolve(value)
    else pending?.reject(new Error(String(value)))
  }

  #deliver(channel: string, values: unknown[]) {
    const listeners = [...(this.#listeners.get(channel) ?? [])]
    // Whoever would have heard it is still to come, and has to read what holds now.
    if (!listeners.length) this.#startValues.clear()
    for (const listener of listeners) {
      try {
        listener(...values)
      } catch (error) {
        reportError(error) // the page's own fault; the other listeners still hear of the event
      }
    }
  }
}
