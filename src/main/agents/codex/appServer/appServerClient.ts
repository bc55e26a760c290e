import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../../foundation/errorCode'
import type { Logger } from '../../../foundation/types'

/** The way to one Codex process: a line for each message. */
export interface AppServerTransport {
  onLine(listener: (line: string) => void): void
  /** Called once, when the process or the way to it has ended. */
  onClose(listener: (reason: string) => void): void
  write(line: string): void
  /** Ends the process; resolves when it is gone. */
  close(): Promise<void>
}

export interface AppServerClientOptions {
  readonly transport: AppServerTransport
  readonly log: Logger
  readonly onNotification: (method: string, params: JsonRecord) => void
  /** Answers what Codex asks. It may take as long as the user takes. */
  readonly onRequest: (method: string, params: JsonRecord, id: RequestId) => Promise<unknown>
  /** The credentials in use hold no more. Called at most once. */
  readonly onAuthInvalidated?: (reason: string) => void
  /** The process has ended without being asked to. */
  readonly onClose: (reason: string) => void
}

export type RequestId = string | number

export class AppServerError extends Error {
  override readonly name = 'AppServerError'
  constructor(
    method: string,
    readonly code: number,
    readonly reason: string,
    readonly data?: unknown,
  ) {
    super(`codex app-server ${method} error ${code}: ${reason}`)
  }
}

export class AppServerRequestTimeoutError extends Error {
  override readonly name = 'AppServerRequestTimeoutError'
}

interface Pending {
  readonly method: string
  readonly resolve: (result: unknown) => void
  readonly reject: (error: Error) => void
  readonly timer: NodeJS.Timeout
}

const DEFAULT_TIMEOUT_MS = 60_000
const LOGGED_CHARACTERS = 200
const METHOD_NOT_FOUND = -32601
const INTERNAL_ERROR = -32603

/** Speaks the app-server's protocol with one process. A closed client is used no more. */
export class AppServerClient {
  readonly #options: AppServerClientOptions
  readonly #pending = new Map<RequestId, Pending>()
  #nextId = 1
  #closed: Promise<void> | undefined
  #wasAuthInvalidated = false

  constructor(options: AppServerClientOptions) {
    this.#options = options
    options.transport.onLine((line) => this.#receive(line))
    options.transport.onClose((reason) => {
      if (this.#closed) return
      this.#closed = Promise.resolve()
      this.#failPending(reason)
      options.onClose(reason)
    })
  }

  request<Result>(method: string, params: unknown, { timeoutMs = DEFAULT_TIMEOUT_MS } = {}): Promise<Result> {
    if (this.#closed) return Promise.reject(new Error('codex app-server closed'))
    const id = this.#nextId++
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.#pending.delete(id)
        reject(new AppServerRequestTimeoutError(`codex app-server ${method} timed out after ${timeoutMs}ms`))
      }, timeoutMs)
      this.#pending.set(id, { method, resolve: (result) => resolve(result as Result), reject, timer })
      this.#write({ id, method, params })
    })
  }

  notify(method: string): void {
    this.#write({ method })
  }

  close(reason: string): Promise<void> {
    if (!this.#closed) {
      this.#closed = this.#options.transport.close()
      this.#failPending(reason)
    }
    return this.#closed
  }

  #write(message: JsonRecord): void {
    this.#options.transport.write(JSON.stringify(message))
  }

  #failPending(reason: string): void {
    for (const { reject, timer } of this.#pending.values()) {
      clearTimeout(timer)
      reject(new Error(`codex app-server closed: ${reason}`))
    }
    this.#pending.clear()
  }

  #receive(line: string): void {
    if (!line || this.#closed) return
    const { log, onNotification } = this.#options
    const message = parseJsonRecord(line)
    if (!message) return void log.warn('invalid JSON line', { line: line.slice(0, LOGGED_CHARACTERS) })
    const { id, method } = message
    const params = isRecord(message.params) ? message.params : {}
    const isIdentified = typeof id === 'string' || typeof id === 'number'
    if (isIdentified && typeof method === 'string') void this.#answer(id, method, params)
    else if (isIdentified && ('result' in message || 'error' in message)) this.#settle(id, message)
    else if (typeof method === 'string') onNotification(method, params)
    else log.warn('unrecognized incoming message', { line: line.slice(0, LOGGED_CHARACTERS) })
  }

  #settle(id: RequestId, { result, error }: JsonRecord): void {
    const pending = this.#pending.get(id)
    // It came after its time limit.
    if (!pending) return void this.#options.log.debug('response for unknown id', { id })
    this.#pending.delete(id)
    clearTimeout(pending.timer)
    if (!isRecord(error)) return void pending.resolve(result)
    const { code, message, data } = error
    const failure = new AppServerError(pending.method, Number(code), String(message), data)
    this.#noteAuthInvalidation(failure)
    pending.reject(failure)
  }

  #noteAuthInvalidation({ reason }: AppServerError): void {
    const { onAuthInvalidated, log } = this.#options
    if (this.#wasAuthInvalidated || !onAuthInvalidated || !isLastingRefusal(reason)) return
    this.#wasAuthInvalidated = true
    try {
      onAuthInvalidated(reason)
    } catch (error) {
      log.warn('onAuthInvalidated handler threw', { error: errorText(error) })
    }
  }

  async #answer(id: RequestId, method: string, params: JsonRecord): Promise<void> {
    try {
      const result = await this.#options.onRequest(method, params, id)
      if (!this.#closed) this.#write({ id, result })
    } catch (error) {
      const code = error instanceof UnknownRequestError ? METHOD_NOT_FOUND : INTERNAL_ERROR
      if (!this.#closed) this.#write({ id, error: { code, message: errorText(error) } })
    }
  }
}

/** Nobody here answers requests of this kind. */
export class UnknownRequestError extends Error {
  constructor(method: string) {
    super(`no handler registered for ${method}`)
  }
}

/** In the words of OpenAI or of Codex. */
const ENDED_LOGIN = new RegExp(
  [
    'app_session_terminated|token_(?:invalidated|revoked)|refresh_token_(?:reused|expired|invalidated)',
    'your session has ended|access token could not be refreshed|(?:log|sign) in again',
    'authentication token has been (?:invalidated|revoked)',
    'refresh[ _]token.*(?:already used|(?:was|has been|is) (?:already )?(?:used|revoked|expired|invalidated))',
  ].join('|'),
  'i',
)

/**
 * Another login is needed. Codex also says so when there is one already, which it has not read, and of servers of tools, which
 * have logins of their own.
 */
export const isLastingRefusal = (reason: string): boolean =>
  ENDED_LOGIN.test(reason) && !/signed in to another account|\bMCP\b/i.test(reason)
