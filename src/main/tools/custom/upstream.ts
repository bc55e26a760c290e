import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { SSEClientTransport } from '@modelcontextprotocol/sdk/client/sse.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { ReachableServer } from './records'

const CONNECT_LIMIT_MS = 15_000
const IDLE_MS = 5 * 60_000
/** One answer of a server; whoever sends more than this is cut off. */
const MAX_ANSWER_BYTES = 32 * 1024 * 1024

interface Open {
  readonly generation: string
  readonly client: Promise<Client>
  calls: number
  idle?: NodeJS.Timeout
}

/** The connections to the user's servers. One that breaks is opened again by the next call. */
export class Upstreams {
  readonly #fetch: typeof globalThis.fetch
  readonly #open = new Map<string, Open>()

  constructor(fetch: typeof globalThis.fetch) {
    this.#fetch = fetch
  }

  async use<T>(server: ReachableServer, call: (client: Client) => Promise<T>): Promise<T> {
    const open = this.#find(server)
    clearTimeout(open.idle)
    open.calls++
    try {
      return await call(await open.client)
    } finally {
      open.calls--
      if (!open.calls) open.idle = setTimeout(() => this.#end(server.id, open), IDLE_MS).unref()
    }
  }

  #find(server: ReachableServer): Open {
    const known = this.#open.get(server.id)
    if (known?.generation === server.generation) return known
    this.close(server.id)
    const open: Open = { generation: server.generation, client: this.#connect(server), calls: 0 }
    this.#open.set(server.id, open)
    open.client.then(
      (client) => {
        client.onclose = () => this.#end(server.id, open)
      },
      () => this.#end(server.id, open),
    )
    return open
  }

  #end(id: string, open: Open): void {
    if (this.#open.get(id) === open) this.close(id)
  }

  close(id: string): void {
    const open = this.#open.get(id)
    clearTimeout(open?.idle)
    this.#open.delete(id)
    open?.client.then((client) => client.close()).catch(() => undefined)
  }

  dispose(): void {
    for (const id of this.#open.keys()) this.close(id)
  }

  async #connect({ url, transport: kind, headers }: ReachableServer): Promise<Client> {
    const options = { fetch: boundedFetch(this.#fetch), requestInit: { headers: { ...headers } } }
    const address = new URL(url)
    const transport =
      kind === 'sse' ? new SSEClientTransport(address, options) : new StreamableHTTPClientTransport(address, options)
    const client = new Client({ name: 'marnu', version: '1' })
    try {
      await client.connect(transport as Parameters<Client['connect']>[0], { timeout: CONNECT_LIMIT_MS })
    } catch (error) {
      await client.close().catch(() => undefined)
      throw error
    }
    return client
  }
}

/** What opens a server goes nowhere else, and no answer fills the memory. */
function boundedFetch(fetch: typeof globalThis.fetch) {
  return async (url: string | URL, init?: RequestInit): Promise<Response> => {
    const response = await fetch(url, { ...init, redirect: 'manual' })
    if (response.status >= 300 && response.status < 400) {
      throw new Error(`the server leads to another address: ${response.headers.get('location') ?? 'unknown'}`)
    }
    if (!response.body) return response
    let size = 0
    const counted = response.body.pipeThrough(
      new TransformStream<Uint8Array, Uint8Array>({
        transform(chunk, controller) {
          size += chunk.length
          if (size > MAX_ANSWER_BYTES) controller.error(new Error('the server said more than was expected'))
          else controller.enqueue(chunk)
        },
      }),
    )
    const { status, statusText, headers } = response
    return new Response(counted, { status, statusText, headers })
  }
}
