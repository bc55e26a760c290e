import { randomUUID } from 'node:crypto'
import type { IncomingMessage, ServerResponse } from 'node:http'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { PassedToolServer } from '../framework'
import { readJsonBody } from './readJsonBody'

/** An agent and each of its subagents have one for each server. One that begins anew may leave the old one open. */
const MAX_OPEN = 100

/** What the agent of one conversation has open to servers that keep a state for it. */
export class PassedConnections {
  readonly #maxBodyBytes: number
  /** By the id that the agent sends with each request, the oldest first. */
  readonly #open = new Map<string, { readonly server: string; readonly transport: StreamableHTTPServerTransport }>()

  constructor(maxBodyBytes: number) {
    this.#maxBodyBytes = maxBodyBytes
  }

  async answer(server: PassedToolServer, req: IncomingMessage, res: ServerResponse): Promise<void> {
    const body = req.method === 'POST' ? await readJsonBody(req, this.#maxBodyBytes) : undefined
    const id = req.headers['mcp-session-id']
    if (id !== undefined) {
      const open = this.#open.get(String(id))
      // The agent begins anew then.
      if (open?.server !== server.name) return void res.writeHead(404).end()
      return open.transport.handleRequest(req, res, body)
    }
    if (req.method !== 'POST') return void res.writeHead(405, { allow: 'POST' }).end()
    const transport = new StreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      onsessioninitialized: (sessionId) => this.#keep(sessionId, server.name, transport),
      onsessionclosed: (sessionId) => void this.#open.delete(sessionId),
    })
    server.passOn(transport as Transport)
    await transport.handleRequest(req, res, body)
    // It was no greeting, and was refused.
    if (transport.sessionId === undefined) await transport.close()
  }

  #keep(id: string, server: string, transport: StreamableHTTPServerTransport): void {
    this.#open.set(id, { server, transport })
    const [oldest] = this.#open
    if (this.#open.size <= MAX_OPEN || !oldest) return
    this.#open.delete(oldest[0])
    void oldest[1].transport.close()
  }

  close(): void {
    for (const { transport } of this.#open.values()) void transport.close()
    this.#open.clear()
  }
}
