/*
 * Runs one Codex process behind a client and shares it between conversations. Each subscribes with
 * the id of its thread, and what the process sends goes to the subscriber at the root of that
 * thread's lineage. Notifications that come too early are buffered until a subscription or a newly
 * known descendant gives them a receiver, while requests wait by polling. The first request starts
 * the process, and later ones share the same start. Whether the process is retired or ends by
 * itself, the same cleanup tells the owner first and then the subscribers.
 */
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../../foundation/errorCode'
import type { Logger } from '../../../foundation/types'
import { AppServerClient, type AppServerTransport, type RequestId, UnknownRequestError } from './appServerClient'
import type { CodexThread, InitializeResult } from './protocol'
import { ThreadLineage } from './threadLineage'

/** What a conversation does with the messages about its thread and those of its subagents. */
export interface ThreadHandlers {
  onNotification(method: string, params: JsonRecord, threadId: string): void
  onRequest(method: string, params: JsonRecord, id: RequestId): Promise<unknown>
  /** On a turn, or beside the turns. */
  isWorking(): boolean
  /** The process has ended without being asked to. */
  onHostEnd(explanation: string): void
}

export interface AppServerHostOptions {
  readonly startTransport: () => Promise<AppServerTransport>
  readonly log: Logger
  readonly onAuthInvalidated?: (reason: string) => void
  /** About the login, not a conversation. */
  readonly onAccount?: (method: string, params: JsonRecord) => void
  /** It serves nobody any more. */
  readonly onEnd: () => void
}

const START_LIMIT_MS = 30_000
/** So long messages wait for the conversation that they are for. */
const BUFFER_TTL_MS = 5000

interface Buffered {
  readonly method: string
  readonly params: JsonRecord
  readonly at: number
}

/** One Codex process that serves the threads of many conversations. It starts once; whoever needs another makes one. */
export class AppServerHost {
  readonly #options: AppServerHostOptions
  readonly #subscribers = new Map<string, ThreadHandlers>()
  readonly #lineage = new ThreadLineage((threadId) => this.#subscribers.has(threadId))
  readonly #buffered = new Map<string, Buffered[]>()
  #started: Promise<InitializeResult> | undefined
  #client: AppServerClient | undefined
  /**
   * Both a mark and a promise: undefined as long as the host is in use, afterwards what to await
   * until the process is gone.
   */
  #retired: Promise<void> | undefined

  constructor(options: AppServerHostOptions) {
    this.#options = options
  }

  get isRetired(): boolean {
    return this.#retired !== undefined
  }

  /** Those that would lose nothing with the end of the process. */
  get idleThreads(): number {
    // Whoever replaces a process compares this with its leases: with two leases and one idle
    // thread it waits, with two idle threads it retires the process.
    return [...this.#subscribers.values()].filter((handlers) => !handlers.isWorking()).length
  }

  ensureStarted(): Promise<InitializeResult> {
    // A failed start is kept too, so later requests reject with the same error. The host is
    // retired by then, and its owner has to make another.
    this.#started ??= this.#start()
    return this.#started
  }

  async #start(): Promise<InitializeResult> {
    const { startTransport, log, onAuthInvalidated } = this.#options
    try {
      const transport = await startTransport()
      // Set before the handshake, so that retire can close the process while it is still starting.
      this.#client = new AppServerClient({
        transport,
        log,
        onNotification: (method, params) => this.#route(method, params),
        onRequest: (method, params, id) => this.#routeRequest(method, params, id),
        onClose: (reason) => this.#onClose(reason),
        ...(onAuthInvalidated && { onAuthInvalidated }),
      })
      // Goes straight to the client. The request method of this class awaits the start, which
      // would here wait for itself.
      const result = await this.#client.request<InitializeResult>(
        'initialize',
        {
          clientInfo: { name: 'marnu', title: 'Marnu', version: '1' },
          capabilities: { experimentalApi: true, requestAttestation: false },
        },
        { timeoutMs: START_LIMIT_MS },
      )
      this.#client.notify('initialized')
      log.info('initialized', { userAgent: result.userAgent, codexHome: result.codexHome })
      return result
    } catch (error) {
      // Not awaited, so the caller learns of the error at once. Through onEnd the owner drops this
      // host, and the next lease gets a new one.
      void this.retire('AppServerHost bootstrap failed')
      throw error
    }
  }

  async request<Result>(method: string, params: unknown, options?: { readonly timeoutMs?: number }): Promise<Result> {
    await this.ensureStarted()
    if (!this.#client) throw new Error('codex app-server closed')
    return this.#client.request<Result>(method, params, options)
  }

  /** Sends the messages about a thread, also those that have come already. The answer ends it. */
  subscribe(threadId: string, handlers: ThreadHandlers): () => void {
    this.#subscribers.set(threadId, handlers)
    this.#deliverBuffered()
    return () => {
      // Someone may have subscribed to the same thread since. The former subscriber's late goodbye
      // must not remove the newer handlers.
      if (this.#subscribers.get(threadId) !== handlers) return
      this.#subscribers.delete(threadId)
      this.#lineage.forgetRoot(threadId)
    }
  }

  /** An item names the thread of a subagent before that thread speaks for itself. */
  registerDescendant(threadId: string, parentThreadId: string): void {
    if (this.#lineage.add(threadId, parentThreadId)) this.#deliverBuffered()
  }

  /** Ends the process for good. Its conversations go on with another one. */
  retire(reason: string): Promise<void> {
    if (!this.#retired) {
      // Set before the subscribers hear of it, so a handler that calls retire again gets this
      // promise and the cleanup runs once.
      this.#retired = this.#client?.close(reason) ?? Promise.resolve()
      this.#letGo(reason)
    }
    return this.#retired
  }

  #onClose(explanation: string): void {
    this.#options.log.warn('codex app-server ended', { explanation })
    this.#retired ??= Promise.resolve()
    this.#letGo(explanation)
  }

  #letGo(explanation: string): void {
    // Taken before the map is cleared, or nobody would be left to tell.
    const subscribers = [...this.#subscribers.values()]
    this.#subscribers.clear()
    this.#buffered.clear()
    // The owner goes first: a conversation that looks for a process in its onHostEnd must not be
    // given this one.
    this.#options.onEnd()
    // Called without its object, so an implementation can't rely on `this`.
    for (const { onHostEnd } of subscribers) onHostEnd(explanation)
  }

  #route(method: string, params: JsonRecord): void {
    if (method.startsWith('account/')) return void this.#options.onAccount?.(method, params)
    const thread = method === 'thread/started' ? (params.thread as CodexThread) : undefined
    // Registered before the message is routed, so that thread/started itself finds the parent's
    // conversation. Earlier messages that this releases go out before it, which keeps their order.
    if (thread?.parentThreadId) this.registerDescendant(thread.id, thread.parentThreadId)
    const threadId = thread?.id ?? params.threadId
    if (typeof threadId !== 'string') return void this.#options.log.debug('about no thread', { method })
    if (!this.#deliver(threadId, method, params)) this.#buffer(threadId, { method, params, at: Date.now() })
  }

  #handlersFor(threadId: string): ThreadHandlers | undefined {
    return this.#subscribers.get(this.#lineage.rootOf(threadId))
  }

  #deliver(threadId: string, method: string, params: JsonRecord): boolean {
    const handlers = this.#handlersFor(threadId)
    if (!handlers) return false
    try {
      handlers.onNotification(method, params, threadId)
    } catch (error) {
      this.#options.log.error('a notification could not be handled', { method, error: errorText(error) })
    }
    // Also true when the handler threw: the message counts as delivered and isn't buffered for
    // another try.
    return true
  }

  #buffer(threadId: string, entry: Buffered): void {
    for (const [id, entries] of this.#buffered) {
      // Entries stand in order of arrival, so the first fresh one ends the stale part. With a new
      // entry at 10000, those at 3000 and 5000 go and one at 7000 stays; if none is fresh, the
      // whole list goes. No timer does this, only the next message to be buffered.
      const first = entries.findIndex(({ at }) => at > entry.at - BUFFER_TTL_MS)
      if (first < 0) this.#buffered.delete(id)
      else entries.splice(0, first)
    }
    const entries = this.#buffered.get(threadId)
    if (entries) entries.push(entry)
    else this.#buffered.set(threadId, [entry])
  }

  /** Whoever has found a conversation may be the parent of others. */
  #deliverBuffered(): void {
    for (const [threadId, entries] of this.#buffered) {
      if (!this.#handlersFor(threadId)) continue
      // Removed before routing, because #route may register a descendant and so come back here,
      // which would deliver the entries twice.
      this.#buffered.delete(threadId)
      for (const { method, params } of entries) this.#route(method, params)
    }
  }

  async #routeRequest(method: string, params: JsonRecord, id: RequestId): Promise<unknown> {
    const { threadId } = params
    const handlers = typeof threadId === 'string' ? await this.#waitForHandlers(threadId) : undefined
    // The client turns this error into "method not found" for Codex. A request that names no
    // thread gets it at once.
    if (!handlers) throw new UnknownRequestError(method)
    return handlers.onRequest(method, isRecord(params) ? params : {}, id)
  }

  async #waitForHandlers(threadId: string): Promise<ThreadHandlers | undefined> {
    const until = Date.now() + BUFFER_TTL_MS
    // Looks every 50 ms, so about 100 times in the 5000 ms, and stops early when the host retires,
    // since no subscriber is left then.
    while (!this.#handlersFor(threadId) && Date.now() < until && !this.isRetired) {
      await new Promise((resolve) => setTimeout(resolve, 50))
    }
    return this.#handlersFor(threadId)
  }
}
