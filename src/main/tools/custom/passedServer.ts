import { SseError } from '@modelcontextprotocol/sdk/client/sse.js'
import { StreamableHTTPError } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { JSONRPCMessage, JSONRPCRequest, RequestId } from '@modelcontextprotocol/sdk/types.js'
import { timeLimit } from '../../foundation/timeLimit'
import { untilAborted } from '../../foundation/untilAborted'
import type { ReachableServer } from './ownToolRecords'
import { CONNECT_LIMIT_MS, closeUpstream, createUpstream, noAnswer, withinConnectLimit } from './ownToolUpstream'

/** Each report of its progress gives a call as much time again. */
const CALL_LIMIT_MS = 10 * 60_000
/** An event stream in which nothing is said is cut off on its way after some minutes. */
const KEEP_ALIVE_MS = 2 * 60_000

interface Link {
  readonly upstream: Transport
  /** What waits for an answer from there, the latest last. */
  readonly calls: Set<RequestId>
  /** Nothing new goes there. What still waits may be answered. */
  isOver: boolean
  keepAlive?: NodeJS.Timeout
}

interface Call {
  readonly link: Link
  readonly request: JSONRPCRequest
  timer?: NodeJS.Timeout
}

export interface PassedServerOptions {
  readonly server: ReachableServer
  readonly fetch: typeof globalThis.fetch
  readonly agent: Transport
  readonly describe: (error: unknown) => string
}

/**
 * One agent's own connection to a server of the user, with what that remembers for it. Every message goes through as it is:
 * the agent finds what it would find if it knew the address. When the server has begun anew, so does the connection.
 */
export class PassedServer {
  readonly #options: PassedServerOptions
  readonly #calls = new Map<RequestId, Call>()
  /** Where the agent's answers go. */
  readonly #asked = new Map<RequestId, Link>()
  /** What the app itself has asked. */
  readonly #own = new Map<RequestId, (answer: JSONRPCMessage) => void>()
  readonly #links = new Set<Link>()
  #link: Promise<Link> | undefined
  #greeting: JSONRPCRequest | undefined
  #isGreeted = false
  /** What the agent has told last arrives before what it asks next. */
  #told: Promise<unknown> = Promise.resolve()
  #lastId = 0
  #isClosed = false

  constructor(options: PassedServerOptions) {
    this.#options = options
    options.agent.onmessage = (message) => this.#fromAgent(message)
    options.agent.onclose = () => this.close()
    void options.agent.start()
  }

  close(): void {
    if (this.#isClosed) return
    this.#isClosed = true
    for (const { timer } of this.#calls.values()) clearTimeout(timer)
    this.#calls.clear()
    for (const link of this.#links) this.#end(link)
    void this.#options.agent.close().catch(() => undefined)
  }

  #fromAgent(message: JSONRPCMessage): void {
    if ('method' in message && 'id' in message) {
      this.#ask(message).catch((error) => this.#fail(message.id, error))
      return
    }
    const told = this.#told
    this.#told = (async () => {
      await told
      const link = 'method' in message ? await this.#link : this.#takeAsked(message.id ?? '')
      await link?.upstream.send(message)
    })().catch(() => undefined) // What the server has to know of, the next request shows.
  }

  /** The time of the calls goes on once the agent, or its user, has answered. */
  #takeAsked(id: RequestId): Link | undefined {
    const link = this.#asked.get(id)
    this.#asked.delete(id)
    for (const call of this.#callsOf(link)) this.#limit(call)
    return link
  }

  #callsOf(link: Link | undefined): readonly Call[] {
    return [...(link?.calls ?? [])].flatMap((id) => this.#calls.get(id) ?? [])
  }

  async #ask(request: JSONRPCRequest): Promise<void> {
    if (request.method === 'initialize') this.#greeting = request
    // A server that hangs takes no notice either, and must not keep the calls back.
    await untilAborted(this.#told, timeLimit(CONNECT_LIMIT_MS)).catch(() => undefined)
    const link = await this.#current()
    try {
      await this.#send(link, request)
    } catch (error) {
      // The server may only have refused this one call, and others may still work there.
      if (request.method === 'initialize' || !isRefusal(error) || (await this.#isKnown(link))) throw error
      link.isOver = true
      if (!link.calls.size) this.#end(link)
      await this.#send(await this.#current(), request)
    }
  }

  async #send(link: Link, request: JSONRPCRequest): Promise<void> {
    const { id } = request
    const call: Call = { link, request }
    this.#calls.set(id, call)
    link.calls.add(id)
    this.#limit(call)
    try {
      await link.upstream.send(request)
    } catch (error) {
      this.#settle(id)
      throw error
    }
  }

  #limit(call: Call): void {
    clearTimeout(call.timer)
    const { id, method } = call.request
    const limitMs = method === 'initialize' ? CONNECT_LIMIT_MS : CALL_LIMIT_MS
    call.timer = setTimeout(() => {
      if (this.#calls.get(id) === call) this.#fail(id, noAnswer())
    }, limitMs).unref()
  }

  #settle(id: RequestId): Call | undefined {
    const call = this.#calls.get(id)
    clearTimeout(call?.timer)
    this.#calls.delete(id)
    call?.link.calls.delete(id)
    return call
  }

  #fail(id: RequestId, error: unknown): void {
    this.#settle(id)
    this.#tell({ jsonrpc: '2.0', id, error: { code: -32000, message: this.#options.describe(error) } })
  }

  #tell(message: JSONRPCMessage, relatedRequestId?: RequestId): void {
    const { agent } = this.#options
    const alone = () => agent.send(message).catch(() => undefined) // Who asked may have given up.
    if (relatedRequestId === undefined) void alone()
    else agent.send(message, { relatedRequestId }).catch(alone)
  }

  async #current(): Promise<Link> {
    if (this.#isClosed) throw new Error('the conversation has ended')
    const isNew = this.#link === undefined
    this.#link ??= this.#open()
    const opening = this.#link
    const forget = () => {
      if (this.#link === opening) this.#link = undefined
    }
    const link = await opening.catch((error) => {
      forget()
      throw error
    })
    if (!link.isOver) return link
    forget()
    // One that breaks off at once would do so again.
    if (isNew) throw noAnswer()
    return this.#current()
  }

  async #open(): Promise<Link> {
    const { server, fetch } = this.#options
    const upstream = createUpstream(fetch, server, (error) => this.#break(link, error))
    const link: Link = { upstream, calls: new Set(), isOver: false }
    this.#links.add(link)
    upstream.onmessage = (message) => this.#fromServer(message, link)
    // All answers come through this one stream. Those that were on their way are lost with it.
    upstream.onerror = (error) => error instanceof SseError && this.#break(link, error)
    try {
      await withinConnectLimit(upstream.start())
      if (this.#isGreeted) await withinConnectLimit(this.#greetAgain(link))
    } catch (error) {
      this.#end(link)
      throw error
    }
    if (server.transport === 'sse') {
      const ping = () => void this.#askItself(link, { method: 'ping' }).catch(() => undefined)
      link.keepAlive = setInterval(ping, KEEP_ALIVE_MS).unref()
    }
    if (this.#isClosed) this.#end(link)
    return link
  }

  /** As the agent has done. It need not know that there is another server now. */
  async #greetAgain(link: Link): Promise<void> {
    if (!this.#greeting) return
    const { method, params } = this.#greeting
    const answer = await this.#askItself(link, { method, ...(params && { params }) })
    noteVersion(link.upstream, answer)
    await link.upstream.send({ jsonrpc: '2.0', method: 'notifications/initialized' })
  }

  async #askItself(link: Link, request: Pick<JSONRPCRequest, 'method' | 'params'>): Promise<JSONRPCMessage> {
    const id = `marnu-${++this.#lastId}`
    const answer = new Promise<JSONRPCMessage>((resolve) => this.#own.set(id, resolve))
    try {
      await link.upstream.send({ jsonrpc: '2.0', id, ...request })
      return await answer
    } finally {
      this.#own.delete(id)
    }
  }

  async #isKnown(link: Link): Promise<boolean> {
    try {
      await withinConnectLimit(this.#askItself(link, { method: 'ping' }))
      return true
    } catch (error) {
      return !isRefusal(error)
    }
  }

  #fromServer(message: JSONRPCMessage, link: Link): void {
    if (!('method' in message)) {
      const id = message.id ?? ''
      const own = this.#own.get(id)
      if (own) return void own(message)
      const call = this.#settle(id)
      if (!call) return
      if (call.request.method === 'initialize') {
        noteVersion(link.upstream, message)
        this.#isGreeted = 'result' in message
      }
      this.#tell(message)
      if (link.isOver && !link.calls.size) this.#end(link)
      return
    }
    if ('id' in message) {
      this.#asked.set(message.id, link)
      for (const { timer } of this.#callsOf(link)) clearTimeout(timer)
    }
    const reported = message.method === 'notifications/progress' && this.#findReported(link, message.params)
    if (reported) this.#limit(reported)
    // Agents may listen to nothing but the answers to their calls.
    this.#tell(message, reported ? reported.request.id : [...link.calls].at(-1))
  }

  #findReported(link: Link, progress: JSONRPCRequest['params']): Call | undefined {
    const token = progress?.progressToken
    return this.#callsOf(link).find(({ request }) => request.params?._meta?.progressToken === token)
  }

  #break(link: Link, error: Error): void {
    for (const id of [...link.calls]) this.#fail(id, error)
    this.#end(link)
  }

  #end(link: Link): void {
    link.isOver = true
    if (!this.#links.delete(link)) return
    clearInterval(link.keepAlive)
    void closeUpstream(link.upstream)
  }
}

/** So it has done nothing of what it was asked. */
const isRefusal = (error: unknown): boolean =>
  error instanceof StreamableHTTPError && (error.code === 404 || error.code === 400)

function noteVersion(upstream: Transport, answer: JSONRPCMessage): void {
  const version = 'result' in answer && answer.result.protocolVersion
  if (typeof version === 'string') upstream.setProtocolVersion?.(version)
}
