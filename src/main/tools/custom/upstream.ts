import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { SSEClientTransport, SseError } from '@modelcontextprotocol/sdk/client/sse.js'
import { StreamableHTTPClientTransport, StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { ReachableServer } from './records'

const CONNECT_LIMIT_MS = 15_000
const IDLE_MS = 5 * 60_000
/** One answer of a server; whoever sends more than this is cut off. */
const MAX_ANSWER_BYTES = 32 * 1024 * 1024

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
    const open: Open = { id, client: this.#connect(server), calls: 0 }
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

  async #connect({ url, transport: kind, headers }: ReachableServer): Promise<Client> {
    const options = { fetch: boundedFetch(this.#fetch), requestInit: { headers: { ...headers } } }
    const address = new URL(url)
    const transport =
      kind === 'sse' ? new SSEClientTransport(address, options) : new StreamableHTTPClientTransport(address, options)
    const client = new Client({ name: 'marnu', version: '1' })
    let timer: NodeJS.Timeout | undefined
    const tooLong = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(new Error('the server does not answer')), CONNECT_LIMIT_MS)
    })
    try {
      // It has a limit of its own only for what comes after the first sign of the server.
      await Promise.race([client.connect(transport as Parameters<Client['connect']>[0]), tooLong])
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

/** What opens a server goes nowhere else, and no answer fills the memory. */
function boundedFetch(fetch: typeof globalThis.fetch) {
  return async (url: string | URL, init?: RequestInit): Promise<Response> => {
    const response = await fetch(url, { ...init, redirect: 'manual' })
    if (response.status >= 300 && response.status < 400) {
      throw new Error(`the server leads to another address: ${response.headers.get('location') ?? 'unknown'}`)
    }
    if (!response.body) return response
    const isStream = response.headers.get('content-type')?.startsWith('text/event-stream')
    let size = 0
    const counted = response.body.pipeThrough(
      new TransformStream<Uint8Array, Uint8Array>({
        transform(chunk, controller) {
          // Each event of a stream is an answer.
          size = isStream && /\n\r?\n/.test(Buffer.from(chunk).toString('latin1')) ? 0 : size + chunk.length
          if (size > MAX_ANSWER_BYTES) controller.error(new Error('the server said more than was expected'))
          else controller.enqueue(chunk)
        },
      }),
    )
    const { status, statusText, headers } = response
    return new Response(counted, { status, statusText, headers })
  }
}
