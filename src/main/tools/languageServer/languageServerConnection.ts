/*
 * Carries JSON-RPC messages over a pair of streams. Requests wait in a map under their id until an
 * answer, an abort or the end of the connection settles them. Incoming bytes are gathered until a
 * message is complete, and are then matched by id or, if the server itself asks, answered at once.
 * Bytes that can't be understood end the connection for good, since the start of the next message
 * can't be found any more.
 */
import type { Readable, Writable } from 'node:stream'
import { isRecord, type JsonRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { untilAborted } from '../../foundation/untilAborted'

const HEAD_END = '\r\n\r\n'
const MAX_HEAD_BYTES = 4096
const MAX_MESSAGE_BYTES = 64 * 1024 * 1024

interface Waiting {
  resolve(result: unknown): void
  reject(error: Error): void
}

/** Speaks with a language server over its pipes. */
export class LspConnection {
  readonly #input: Writable
  readonly #waiting = new Map<number, Waiting>()
  #chunks: Buffer[] = []
  #size = 0
  /** How much has to be there before it is worth looking again. */
  #wanted = 0
  #lastId = 0
  #ended: Error | undefined

  constructor(output: Readable, input: Writable) {
    this.#input = input
    // A server that has ended is noticed by its exit.
    input.on('error', () => {})
    output.on('data', (chunk: Buffer) => this.#take(chunk))
  }

  /** Also when the server lives on, and has said what can't be understood. */
  get hasEnded(): boolean {
    return this.#ended !== undefined
  }

  async request(method: string, params: unknown, signal: AbortSignal): Promise<unknown> {
    if (this.#ended) throw this.#ended
    signal.throwIfAborted()
    const id = ++this.#lastId
    const answer = new Promise<unknown>((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject })
    })
    this.#send({ id, method, params })
    try {
      return await untilAborted(answer, signal)
    } catch (error) {
      // Only an abort is told to the server; a refusal means it has already finished with the
      // request.
      if (signal.aborted) this.notify('$/cancelRequest', { id })
      throw error
    } finally {
      this.#waiting.delete(id)
    }
  }

  notify(method: string, params: unknown): void {
    if (!this.#ended) this.#send({ method, params })
  }

  end(reason: Error): void {
    // The first reason stays, and later requests fail with it too.
    this.#ended ??= reason
    this.#chunks = []
    for (const { reject } of this.#waiting.values()) reject(this.#ended)
  }

  #send(message: JsonRecord): void {
    // The length counts bytes, not characters: `é` is two.
    const body = Buffer.from(JSON.stringify({ jsonrpc: '2.0', ...message }))
    this.#input.write(`Content-Length: ${body.length}${HEAD_END}`)
    this.#input.write(body)
  }

  #take(chunk: Buffer): void {
    if (this.#ended) return
    this.#chunks.push(chunk)
    this.#size += chunk.length
    // Joining the chunks on each arrival would copy a large message again and again.
    if (this.#size < this.#wanted) return
    try {
      const rest = this.#hearAll(Buffer.concat(this.#chunks))
      this.#chunks = [rest]
      this.#size = rest.length
    } catch (error) {
      this.end(error as Error)
    }
  }

  /** Answers what belongs to a message that isn't complete yet. */
  #hearAll(bytes: Buffer): Buffer {
    this.#wanted = 0
    const headEnd = bytes.indexOf(HEAD_END)
    if (headEnd < 0 && bytes.length < MAX_HEAD_BYTES) return bytes
    // Without a length this is `NaN`, for which the comparison below is false, so it throws just
    // as for one that is too large.
    const length = Number(/^Content-Length: *(\d+)/im.exec(bytes.toString('latin1', 0, headEnd))?.[1])
    if (!(length <= MAX_MESSAGE_BYTES)) throw new Error('the language server said something unexpected')
    const start = headEnd + HEAD_END.length
    const end = start + length
    // With `Content-Length: 38` the head ends at 18, the body starts at 22 and ends at 60. If 30
    // bytes are there, nothing is looked at again before 60.
    if (bytes.length < end) {
      this.#wanted = end
      return bytes
    }
    this.#hear(parseJsonRecord(bytes.toString('utf8', start, end)) ?? {})
    // One chunk can hold several messages; the bytes after the last complete one are returned.
    return this.#hearAll(bytes.subarray(end))
  }

  #hear({ id, method, params, result, error }: JsonRecord): void {
    // Checked before the id: the server numbers its own requests, and such a number may equal one
    // that waits here.
    if (typeof method === 'string') {
      // It asks for settings, and whether it may register something: all stays as it is.
      if (id !== undefined) this.#send({ id, result: method === 'workspace/configuration' ? noneOf(params) : null })
      return
    }
    // A late answer to a cancelled request finds nobody and is dropped.
    const waiting = typeof id === 'number' ? this.#waiting.get(id) : undefined
    if (isRecord(error)) waiting?.reject(new Error(textOf(error.message) ?? 'the language server refused'))
    else waiting?.resolve(result ?? null)
  }
}

const noneOf = (params: unknown): readonly null[] =>
  isRecord(params) && Array.isArray(params.items) ? params.items.map(() => null) : []
