import { isRecord, type JsonRecord, recordOf } from '@marnu/maker-shared/records'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { JSONRPCMessage, JSONRPCRequest, RequestId } from '@modelcontextprotocol/sdk/types.js'
import { errorText } from '../../foundation/errorCode'
import type { PassedToolServer, ToolCaller, ToolServer } from '../../tools/framework'
import type { Talk } from './line/talk'

// An agent's connections to servers of tools go through the talk of its run, message by message as they are. The agent
// finds what it would find if the servers ran beside it.

/** An agent and each of its subagents have one for each server. */
const MAX_LINKS = 200

interface LinkNews {
  readonly link: number
  readonly server: string
  readonly message: JSONRPCMessage
}

/** Beside the agent: servers that only lead to the other computer. */
export class ToolLinksOfAgent {
  readonly #talk: Talk
  readonly #agents = new Map<number, { readonly transport: Transport; readonly asked: Set<RequestId> }>()
  #lastId = 0

  constructor(talk: Talk) {
    this.#talk = talk
  }

  server(name: string): PassedToolServer {
    return { name, isTrusted: false, passOn: (agent) => this.#connect(name, agent) }
  }

  #connect(server: string, transport: Transport): void {
    const link = ++this.#lastId
    const asked = new Set<RequestId>()
    this.#agents.set(link, { transport, asked })
    transport.onmessage = (message) => {
      if ('method' in message && 'id' in message) asked.add(message.id)
      this.#talk.tell('tool', { link, server, message } satisfies LinkNews)
    }
    transport.onclose = () => {
      if (this.#agents.delete(link)) this.#talk.tell('tool-end', { link })
    }
    void transport.start()
  }

  /** What a server has said. */
  receive(news: unknown): void {
    const { link, message } = readNews(news)
    const agent = this.#agents.get(link)
    if (!agent) return
    const { transport, asked } = agent
    const alone = () => transport.send(message).catch(() => undefined) // Who asked may have given up.
    if (!('method' in message)) {
      if (message.id !== undefined) asked.delete(message.id)
      void alone()
      return
    }
    // Agents may listen to nothing but the answers to their calls.
    const relatedRequestId = [...asked].at(-1)
    if (relatedRequestId === undefined) void alone()
    else transport.send(message, { relatedRequestId }).catch(alone)
  }
}

/** Asks for a call of a tool that doesn't ask by itself. Fails when it is refused, and answers what may be passed on. */
export type AllowToolCall = (toolName: string, input: JsonRecord) => Promise<JsonRecord>

/** Beside the servers. Whatever the agent's program has asked before a call, it counts only what is answered here. */
export class ToolLinksOfServers {
  readonly #talk: Talk
  readonly #allow: AllowToolCall
  readonly #servers: ReadonlyMap<string, ToolServer | PassedToolServer>
  readonly #caller: ToolCaller
  readonly #links = new Map<number, FarTransport>()

  constructor(
    talk: Talk,
    servers: readonly (ToolServer | PassedToolServer)[],
    caller: ToolCaller,
    allow: AllowToolCall,
  ) {
    this.#talk = talk
    this.#allow = allow
    this.#servers = new Map(servers.map((server) => [server.name, server]))
    this.#caller = caller
  }

  receive(news: unknown): void {
    const { link, server, message } = readNews(news)
    const transport = this.#links.get(link) ?? this.#connect(link, server)
    const isCall = 'method' in message && 'id' in message && message.method === 'tools/call'
    if (!transport || !isCall || this.#servers.get(server)?.isTrusted) transport?.receive(message)
    else void this.#call(transport, server, message)
  }

  async #call(transport: FarTransport, server: string, message: JSONRPCRequest): Promise<void> {
    const { name, arguments: input } = recordOf(message.params)
    try {
      const allowed = await this.#allow(`mcp__${server}__${name}`, recordOf(input))
      transport.receive({ ...message, params: { ...message.params, arguments: allowed } })
    } catch (error) {
      const result = { content: [{ type: 'text', text: errorText(error) }], isError: true }
      await transport.send({ jsonrpc: '2.0', id: message.id, result })
    }
  }

  end(news: unknown): void {
    if (isRecord(news)) void this.#links.get(news.link as number)?.close()
  }

  endAll(): void {
    for (const transport of [...this.#links.values()]) void transport.close()
  }

  #connect(link: number, name: string): FarTransport | undefined {
    const server = this.#servers.get(name)
    if (!server || this.#links.size >= MAX_LINKS) return undefined
    const transport = new FarTransport(
      (message) =>
        this.#talk.tell('tool', { link, server: name, message: withWholeAnswers(message) } satisfies LinkNews),
      () => void this.#links.delete(link),
    )
    this.#links.set(link, transport)
    if ('passOn' in server) server.passOn(transport)
    else {
      Promise.resolve(server.create(this.#caller))
        .then((made) => made.connect(transport))
        .catch(() => transport.close())
    }
    return transport
  }
}

class FarTransport implements Transport {
  onmessage?: NonNullable<Transport['onmessage']>
  onclose?: () => void
  readonly #tell: (message: JSONRPCMessage) => void
  readonly #onClosed: () => void
  /** What has come before anybody listened. */
  #early: JSONRPCMessage[] | undefined = []
  #isClosed = false

  constructor(tell: (message: JSONRPCMessage) => void, onClosed: () => void) {
    this.#tell = tell
    this.#onClosed = onClosed
  }

  async start(): Promise<void> {
    const early = this.#early ?? []
    this.#early = undefined
    for (const message of early) this.onmessage?.(message)
  }

  receive(message: JSONRPCMessage): void {
    if (this.#early) this.#early.push(message)
    else this.onmessage?.(message)
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if (!this.#isClosed) this.#tell(message)
  }

  async close(): Promise<void> {
    if (this.#isClosed) return
    this.#isClosed = true
    this.#onClosed()
    this.onclose?.()
  }
}

const MAX_ANSWER_CHARS = 500_000

/** Claude Code would write a long answer of a tool into a file beside itself, where these tools don't reach. */
function withWholeAnswers(message: JSONRPCMessage): JSONRPCMessage {
  if (!('result' in message) || !Array.isArray(message.result.tools)) return message
  const tools = message.result.tools.map((tool: unknown) => {
    const { _meta, ...more } = recordOf(tool)
    return { ...more, _meta: { 'anthropic/maxResultSizeChars': MAX_ANSWER_CHARS, ...recordOf(_meta) } }
  })
  return { ...message, result: { ...message.result, tools } }
}

function readNews(value: unknown): LinkNews {
  const { link, server, message } = isRecord(value) ? value : {}
  if (typeof link !== 'number' || typeof server !== 'string' || !isRecord(message) || message.jsonrpc !== '2.0') {
    throw new Error('a message of a tool can not be read')
  }
  return { link, server, message: message as unknown as JSONRPCMessage }
}
