import { type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../../foundation/errorCode'
import type { Logger } from '../../../foundation/types'
import type { PiCommand, PiDialogAnswer, PiEvent, PiResponse } from '../protocol'

const DEFAULT_REQUEST_TIMEOUT_MS = 30_000
const PI_RPC_OVERSIZED_FRAME_ERROR = 'pi RPC response frame exceeded the size limit'
const LOGGED_CHARACTERS = 200

/** The way to one pi process, on this computer or on another one. */
export interface PiTransport {
  /** Resolves when the process has the line, rejects when it takes nothing any more. */
  writeLine(line: string): Promise<void>
  /** Resolves when the process and the way to it are gone. */
  close(): Promise<void>
  /** Ends a session that another computer keeps for us. */
  killRemoteSession?(): Promise<void>
}

export class PiRpcRequestTimeoutError extends Error {
  override readonly name = 'PiRpcRequestTimeoutError'
  constructor(
    readonly commandType: string,
    readonly timeoutMs: number,
  ) {
    super(`pi RPC timeout after ${timeoutMs}ms: ${commandType}`)
  }
}

export interface PiRequestOptions {
  readonly timeoutMs?: number
  /** As long as pi reports something, it is still at work on the request. */
  readonly refreshTimeoutOnEvent?: boolean
}

interface Pending extends Required<PiRequestOptions> {
  readonly resolve: (response: PiResponse) => void
  readonly reject: (error: Error) => void
  readonly commandType: string
  timer: NodeJS.Timeout
}

export interface PiRpcProcessOptions {
  readonly transport: PiTransport
  readonly log: Pick<Logger, 'warn'>
  readonly onEvent: (event: PiEvent) => void
}

/** Numbers the requests to one pi process and finds their answers. All else that pi says is an event. */
export class PiRpcProcess {
  readonly #options: PiRpcProcessOptions
  readonly #pending = new Map<string, Pending>()
  #nextRequestId = 1
  #isClosed = false
  #exitError: Error | undefined

  constructor(options: PiRpcProcessOptions) {
    this.#options = options
  }

  get isClosed(): boolean {
    return this.#isClosed
  }

  /** A refusal is an answer, too: the caller decides what it means. */
  request(command: PiCommand, options: PiRequestOptions = {}): Promise<PiResponse> {
    if (this.#isClosed) return Promise.reject(this.#exitError ?? new Error('pi RPC transport is closed'))
    const { timeoutMs = DEFAULT_REQUEST_TIMEOUT_MS, refreshTimeoutOnEvent = false } = options
    const id = `c${this.#nextRequestId++}`
    const line = JSON.stringify({ ...command, id })
    return new Promise((resolve, reject) => {
      const pending = { resolve, reject, commandType: command.type, timeoutMs, refreshTimeoutOnEvent }
      this.#pending.set(id, { ...pending, timer: this.#startTimer(id, pending) })
      this.#options.transport.writeLine(line).catch((error) => {
        this.#take(id)?.reject(error instanceof Error ? error : new Error(errorText(error)))
      })
    })
  }

  /** Gives an extension the answer that it waits for. */
  answerDialog(id: string, answer: PiDialogAnswer): void {
    if (this.#isClosed) return
    // One that has just ended needs no answer any more.
    this.#options.transport.writeLine(JSON.stringify({ type: 'extension_ui_response', id, ...answer })).catch(() => {})
  }

  #startTimer(id: string, { timeoutMs, commandType }: Pick<Pending, 'timeoutMs' | 'commandType'>): NodeJS.Timeout {
    return setTimeout(() => {
      this.#take(id)?.reject(new PiRpcRequestTimeoutError(commandType, timeoutMs))
    }, timeoutMs)
  }

  #take(id: string): Pending | undefined {
    const pending = this.#pending.get(id)
    this.#pending.delete(id)
    clearTimeout(pending?.timer)
    return pending
  }

  receiveLine(line: string): void {
    const record = parseJsonRecord(line)
    if (!record) this.#options.log.warn('invalid JSON line', { line: line.slice(0, LOGGED_CHARACTERS) })
    else this.#receive(record)
  }

  #receive(record: JsonRecord): void {
    if (record.type === 'response') {
      // The answer to a request that nobody waits for any more is dropped.
      if (typeof record.id === 'string') this.#take(record.id)?.resolve(record as unknown as PiResponse)
      return
    }
    for (const [id, pending] of this.#pending) {
      if (!pending.refreshTimeoutOnEvent) continue
      clearTimeout(pending.timer)
      pending.timer = this.#startTimer(id, pending)
    }
    if (typeof record.type === 'string') this.#options.onEvent(record as unknown as PiEvent)
  }

  /** A line was too long to be read. Only the entries of a conversation grow so large. */
  failOversizedPending(): void {
    const asked = [...this.#pending].filter(([, { commandType }]) => commandType === 'get_entries')
    if (!asked.length) {
      this.#options.log.warn('pi rpc: discarded oversized JSONL frame with no matching pending get_entries')
    }
    for (const [id, { commandType: command }] of asked) {
      const error = PI_RPC_OVERSIZED_FRAME_ERROR
      this.#take(id)?.resolve({ type: 'response', id, command, success: false, error })
    }
  }

  /** The process has ended, or the way to it is lost. */
  noteEnd(error: Error): void {
    this.#isClosed = true
    this.#exitError ??= error
    this.failAllPending(error)
  }

  failAllPending(error: Error): void {
    for (const id of [...this.#pending.keys()]) this.#take(id)?.reject(error)
  }

  async close(): Promise<void> {
    const { transport } = this.#options
    this.#isClosed = true
    let failure: Error | undefined
    await transport.killRemoteSession?.().catch((error) => {
      failure = new Error(
        `pi killRemoteSession failed: ${errorText(error)} — remote daemon session may still be running`,
      )
    })
    try {
      await transport.close()
    } catch (error) {
      const closeError = error instanceof Error ? error : new Error(errorText(error))
      this.failAllPending(closeError)
      failure ??= closeError
    }
    if (failure) throw failure
    this.failAllPending(new Error('pi RPC transport is closed'))
  }
}
