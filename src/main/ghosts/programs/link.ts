/*
 * Writes requests to a program as lines of JSON-RPC and matches what comes back on its stdout by
 * id. Bytes pass the patient reader and the line reader to "receive", which settles a waiting
 * request, replies to one of the program's own or hands on a notification. The map of waiting
 * requests ties this together: "request" adds and removes an entry, while an answer, silence, an
 * abort or "end" settles it. After one line that is no JSON record nothing more is heard.
 */
import { isRecord, type JsonRecord, parseJson } from '@marnu/maker-shared/records'
import { createLineReader } from '../../foundation/lineReader'
import { MAX_NOTIFICATIONS_PER_SECOND, MAX_OPEN_REQUESTS, MAX_STDIO_LINE_BYTES, SILENCE_LIMIT_MS } from './limits'
import type { ReadPatiently } from './patience'
import type { ProgramProcess } from './process'

export type ProgramAnswer =
  | { readonly ok: true; readonly result: unknown }
  | { readonly ok: false; readonly errorCode: string; readonly message: string; readonly data?: unknown }

export interface ProgramRequest {
  readonly method: string
  readonly params?: unknown
  readonly signal?: AbortSignal
  readonly silenceLimitMs?: number
  /** What the program asks of the host for it is of no use once it is over. */
  readonly isOfCall?: boolean
}

interface Waiting {
  readonly method: string
  /** Renewed by whatever the program says. */
  readonly timer: NodeJS.Timeout
  settle(answer: ProgramAnswer): void
}

interface LinkOptions {
  readonly process: ProgramProcess
  readonly readPatiently: ReadPatiently
  readonly onNotification: (method: string, params: unknown) => void
  /** It speaks no messages. Nothing that it says later is heard. */
  readonly onBroken: (reason: string) => void
  /** Takes out what neither logic nor agents may read. */
  readonly mask: (line: string) => string
  /** It is a server of tools, and wants to hear which requests nobody waits for. */
  readonly isMcp: boolean
}

export type ProgramLink = ReturnType<typeof createProgramLink>

export const failure = (errorCode: string, message: string): ProgramAnswer => ({ ok: false, errorCode, message })

/** Requests to a program and its answers, a line each, by JSON-RPC. */
export function createProgramLink(options: LinkOptions) {
  const { process, readPatiently, onNotification, onBroken, mask, isMcp } = options
  const waiting = new Map<string, Waiting>()
  let count = 0
  let isBroken = false
  let end: ProgramAnswer | undefined
  // The flag is set first, because the same chunk may hold further lines, and those must not be
  // read any more.
  const breakOff = (reason: string): void => {
    isBroken = true
    onBroken(reason)
  }

  const readLines = createLineReader(
    { onLine: (line) => isBroken || receive(line.trim()), onOversized: () => breakOff('Node stdout 单行超过 1MB') },
    MAX_STDIO_LINE_BYTES,
  )
  readPatiently(process.stdout, (bytes) => {
    if (!isBroken) readLines(bytes)
  })
  let second = 0
  let notifications = 0
  function notify(method: string, params: unknown): void {
    // A window begins with the first notification after the last one ran out. Of 250 within it,
    // 200 are passed on and 50 dropped.
    const now = performance.now()
    if (now - second >= 1000) {
      second = now
      notifications = 0
    }
    if (++notifications <= MAX_NOTIFICATIONS_PER_SECOND) onNotification(method, params)
  }

  function receive(line: string): void {
    if (!line) return
    // Masking comes before parsing, so it covers ids, results, errors and notifications alike.
    const message = parseJson(mask(line))
    if (!isRecord(message)) {
      breakOff('Node stdout 不是合法的逐行 JSON-RPC')
      return
    }
    // The limit counts from the last record that the program sent, not from the request. A slow
    // request lives on while others are answered or progress is told.
    for (const { timer } of waiting.values()) timer.refresh()
    const { id, method, params } = message
    if (typeof method === 'string') {
      if (id !== undefined) write(answerOf(id, method))
      else notify(method, params)
      return
    }
    // Ids go out as strings, but a program that answers with the number 7 still reaches "7". An id
    // that nobody waits for is ignored.
    if (typeof id === 'string' || typeof id === 'number') waiting.get(String(id))?.settle(readAnswer(message))
  }

  const write = (message: JsonRecord, rpcId?: string) =>
    process.send({
      ...{ type: 'stdin', chunk: `${JSON.stringify({ jsonrpc: '2.0', ...message })}\n` },
      ...(rpcId !== undefined && { rpcId }),
    })

  return {
    async request(request: ProgramRequest): Promise<ProgramAnswer> {
      const { method, params, signal, silenceLimitMs = SILENCE_LIMIT_MS, isOfCall = false } = request
      if (end) return end
      if (waiting.size >= MAX_OPEN_REQUESTS) return failure('RATE_LIMITED', 'Too many requests wait for the program.')
      const id = String(++count)
      const message = { id, method, ...(params !== undefined && { params }) }
      // Counted in bytes, not characters. The 100 bytes leave room for the "jsonrpc" field and the
      // line break that "write" adds.
      if (Buffer.byteLength(JSON.stringify(message)) > MAX_STDIO_LINE_BYTES - 100) {
        return failure('TOO_LARGE', 'The request is longer than 1 MB.')
      }
      const cancelled = () => failure('CANCELLED', 'Nobody waits for the program any more.')
      // A signal that has already fired sends no second event, so it must be asked before waiting
      // begins.
      if (signal?.aborted) return cancelled()
      // Stays true when "end" settles the request, so a program that has gone gets no notice of
      // cancellation.
      let isAnswered = true
      const giveUp = (answer: ProgramAnswer) => {
        isAnswered = false
        waiting.get(id)?.settle(answer)
      }
      const onAbort = () => giveUp(cancelled())
      const answer = await new Promise<ProgramAnswer>((settle) => {
        const late = () => giveUp(failure('TIMEOUT', `The program has not answered "${method.slice(0, 100)}" in time.`))
        // The entry must exist before the message leaves, since answers and aborts look for it
        // there.
        waiting.set(id, { method, settle, timer: setTimeout(late, silenceLimitMs) })
        signal?.addEventListener('abort', onAbort, { once: true })
        void write(message, isOfCall ? id : undefined)
      })
      clearTimeout(waiting.get(id)?.timer)
      waiting.delete(id)
      signal?.removeEventListener('abort', onAbort)
      if (isOfCall) void process.send({ type: 'request-settled', rpcId: id })
      if (!isAnswered && isMcp) void write({ method: 'notifications/cancelled', params: { requestId: id } })
      return answer
    },
    notify: (method: string, params: JsonRecord) => void write({ method, params }),
    openMethods: (): readonly string[] => [...waiting.values()].map(({ method }) => method),
    /** Nobody answers any more. */
    end(answer: ProgramAnswer): void {
      // Kept for later requests, which get this answer at once instead of waiting for a process
      // that has gone.
      end = answer
      for (const { settle } of waiting.values()) settle(answer)
    },
  }
}

/** The host offers programs nothing this way, but they may look whether it is there. */
const answerOf = (id: unknown, method: string): JsonRecord =>
  method === 'ping' ? { id, result: {} } : { id, error: { code: -32601, message: 'Method not found' } }

function readAnswer({ result, error }: JsonRecord): ProgramAnswer {
  if (error === undefined) return { ok: true, result }
  const { message, data } = isRecord(error) ? error : { message: error, data: undefined }
  // An error {"code":1} or one whose message is an object gets the stock text; a plain string as
  // error is taken as the message itself.
  const text = typeof message === 'string' ? message : 'The program gives no reason.'
  return { ...failure('PROGRAM_ERROR', text), ...(data !== undefined && { data }) }
}
