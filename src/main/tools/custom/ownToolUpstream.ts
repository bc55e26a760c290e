import { setImmediate as nextTurn } from 'node:timers/promises'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { SSEClientTransport, SseError } from '@modelcontextprotocol/sdk/client/sse.js'
import { StreamableHTTPClientTransport, StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { untilAborted } from '../../foundation/untilAborted'
import type { ReachableServer } from './ownToolRecords'

const CONNECT_LIMIT_MS = 15_000
const IDLE_MS = 5 * 60_000
/** One answer of a server; whoever sends more than this is cut off. */
const MAX_ANSWER_BYTES = 32 * 1024 * 1024
/** A stream that says more than this at once would keep the app from all else. */
const MAX_BURST_BYTES = 2 * MAX_ANSWER_BYTES
const BURST_MS = 10_000
/** Each event is work, however short it is. */
const EVENT_BYTES = 10_000

interface Open {
  readonly id: string
  readonly client: Promise<Client>
  calls: number
  idle?: NodeJS.Timeout
}

/** The connections to the user's servers. One that breaks is opened again by the next call. */
export class Upstreams {
  readonly #fetch: typeof globalThis.fetch
  /** By generation: an agent that still works with the former address of a server keeps its connection. */
  readonly #open = new Map<string, Open>()

  constructor(fetch: typeof globalThis.fetch) {
    this.#fetch = fetch
  }

  async use<T>(server: ReachableServer, call: (client: Client) => Promise<T>): Promise<T> {
    try {
      return await this.#use(server, call)
    } catch (error) {
      if (!isForgotten(error)) throw error
      return this.#use(server, call)
    }
  }

  async #use<T>(server: ReachableServer, call: (client: Client) => Promise<T>): Promise<T> {
    const open = this.#find(server)
    clearTimeout(open.idle)
    open.calls++
    try {
      return await call(await open.client)
    } catch (error) {
      if (isForgotten(error)) this.#end(server.generation, open)
      throw error
    } finally {
      open.calls--
      if (!open.calls) open.idle = setTimeout(() => this.#end(server.generation, open), IDLE_MS).unref()
    }
  }

  #find(server: ReachableServer): Open {
    const { id, generation } = server
    const known = this.#open.get(generation)
    if (known) return known
    const open: Open = { id, client: this.#connect(server, () => end()), calls: 0 }
    const end = () => this.#end(generation, open)
    this.#open.set(generation, open)
    open.client.then((client) => {
      client.onclose = end
      // All answers come through this one stream. Those that were on their way are lost with it.
      client.onerror = (error) => error instanceof SseError && end()
    }, end)
    return open
  }

  #end(generation: string, open: Open): void {
    if (this.#open.get(generation) !== open) return
    this.#open.delete(generation)
    clearTimeout(open.idle)
    open.client.then((client) => client.close()).catch(() => undefined)
  }

  close(id: string): void {
    for (const [generation, open] of this.#open) if (open.id === id) this.#end(generation, open)
  }

  dispose(): void {
    for (const [generation, open] of this.#open) this.#end(generation, open)
  }

  async #connect({ url, transport: kind, headers }: ReachableServer, onFlood: () => void): Promise<Client> {
    const giveUp = new AbortController()
    const cutOff = () => {
      giveUp.abort(tooMuch())
      onFlood()
    }
    const options = { fetch: boundedFetch(this.#fetch, cutOff), requestInit: { headers: { ...headers } } }
    const address = new URL(url)
    const transport =
      kind === 'sse' ? new SSEClientTransport(address, options) : new StreamableHTTPClientTransport(address, options)
    const client = new Client({ name: 'marnu', version: '1' })
    // It has a limit of its own only for what comes after the first sign of the server.
    const timer = setTimeout(() => giveUp.abort(new Error('the server does not answer')), CONNECT_LIMIT_MS)
    try {
      await untilAborted(client.connect(transport as Parameters<Client['connect']>[0]), giveUp.signal)
    } catch (error) {
      await client.close().catch(() => undefined)
      throw error
    } finally {
      clearTimeout(timer)
    }
    return client
  }
}

/** The server has begun anew and knows the connection no more. So it has done nothing of what it was asked. */
const isForgotten = (error: unknown): boolean =>
  error instanceof StreamableHTTPError && (error.code === 404 || error.code === 400)

const tooMuch = () => new Error('the server said more than was expected')

/** What opens a server goes nowhere else, and no answer fills the memory. */
function boundedFetch(fetch: typeof globalThis.fetch, onFlood: () => void) {
  return async (url: string | URL, init?: RequestInit): Promise<Response> => {
    const response = await fetch(url, { ...init, redirect: 'manual' })
    if (response.status >= 300 && response.status < 400) {
      throw new Error(`the server leads to another address: ${response.headers.get('location') ?? 'unknown'}`)
    }
    if (!response.body) return response
    const isStream = response.headers.get('content-type')?.startsWith('text/event-stream')
    let size = 0
    let burst = { bytes: 0, since: Date.now() }
    const counted = response.body.pipeThrough(
      new TransformStream<Uint8Array, Uint8Array>({
        async transform(chunk, controller) {
          // Each event of a stream is an answer.
          const events = isStream
            ? (Buffer.from(chunk)
                .toString('latin1')
                .match(/\n\r?\n/g)?.length ?? 0)
            : 0
          size = events ? 0 : size + chunk.length
          if (Date.now() - burst.since > BURST_MS) burst = { bytes: 0, since: Date.now() }
          burst.bytes += chunk.length + events * EVENT_BYTES
          const isFlood = size > MAX_ANSWER_BYTES || burst.bytes > MAX_BURST_BYTES
          if (isFlood) controller.error(tooMuch())
          else controller.enqueue(chunk)
          // Else whoever waits for an answer from this stream would wait on.
          if (isFlood && isStream) onFlood()
          // Each piece in a turn of its own, so that everybody else has theirs in between.
          if (isStream) await nextTurn()
        },
      }),
    )
    const { status, statusText, headers } = response
    return new Response(counted, { status, statusText, headers })
  }
}
