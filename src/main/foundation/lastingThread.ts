import { SHARE_ENV, type Transferable, Worker } from 'node:worker_threads'
import { errorCode } from './errorCode'

type Message =
  | { readonly id: number; readonly order: unknown }
  | { readonly id: number; readonly isCancelled: true }
  /** About an order that is still worked on. */
  | { readonly id: number; readonly news: unknown }
  | { readonly id: number; readonly answer: unknown }
  | { readonly id: number; readonly failure: Error; readonly code: string | undefined }

interface AskOptions<News> {
  /** The answer then tells what has become of the work. */
  readonly signal?: AbortSignal | undefined
  readonly onNews?: ((news: News) => void) | undefined
}

interface Waiting {
  readonly resolve: (answer: unknown) => void
  readonly reject: (error: Error) => void
  readonly onNews: ((news: never) => void) | undefined
}

interface Work {
  readonly signal: AbortSignal
  readonly tell: (news: unknown) => void
}

/** Does what the other side asks for. */
export type AnswerOrder = (order: never, work: Work) => unknown

/** Leads to another thread, or to another process. */
interface CallPort {
  postMessage(message: unknown, transferred: readonly Transferable[]): void
  on(event: 'message', listener: (message: Message) => void): unknown
}

/** Either side of a port can ask the other one, many things at the same time. */
export class PortCalls {
  readonly #port: CallPort
  readonly #answer: AnswerOrder
  readonly #transferred: (answer: never) => readonly Transferable[]
  readonly #waiting = new Map<number, Waiting>()
  readonly #running = new Map<number, AbortController>()
  #lastId = 0

  constructor(
    port: CallPort,
    answer: AnswerOrder,
    /** Parts of an answer that change hands without a copy. */
    transferred: (answer: never) => readonly Transferable[] = () => [],
  ) {
    this.#port = port
    this.#answer = answer
    this.#transferred = transferred
    port.on('message', (message: Message) => this.#take(message))
  }

  async ask<Answer, News = never>(order: unknown, { signal, onNews }: AskOptions<News> = {}): Promise<Answer> {
    const id = ++this.#lastId
    const cancel = () => this.#send({ id, isCancelled: true })
    try {
      return await new Promise<Answer>((resolve, reject) => {
        this.#waiting.set(id, { resolve: resolve as Waiting['resolve'], reject, onNews })
        this.#send({ id, order })
        if (signal?.aborted) cancel()
        signal?.addEventListener('abort', cancel)
      })
    } finally {
      signal?.removeEventListener('abort', cancel)
    }
  }

  /** Nobody answers any more. */
  end(cause: Error): void {
    for (const { reject } of this.#waiting.values()) reject(cause)
    this.#waiting.clear()
  }

  #send(message: Message, transferred: readonly Transferable[] = []): void {
    this.#port.postMessage(message, transferred)
  }

  #take(message: Message): void {
    const { id } = message
    const waiting = this.#waiting.get(id)
    if ('order' in message) void this.#work(id, message.order)
    else if ('isCancelled' in message) this.#running.get(id)?.abort()
    else if ('news' in message) waiting?.onNews?.(message.news as never)
    else {
      this.#waiting.delete(id)
      if ('answer' in message) waiting?.resolve(message.answer)
      // An error loses its code on the way between threads.
      else waiting?.reject(Object.assign(message.failure, message.code !== undefined && { code: message.code }))
    }
  }

  async #work(id: number, order: unknown): Promise<void> {
    const abort = new AbortController()
    this.#running.set(id, abort)
    try {
      const tell = (news: unknown) => this.#send({ id, news })
      const answer = await this.#answer(order as never, { signal: abort.signal, tell })
      this.#send({ id, answer }, this.#transferred(answer as never))
    } catch (error) {
      const { message, stack } = error instanceof Error ? error : new Error(String(error))
      this.#send({ id, failure: Object.assign(new Error(message), { stack }), code: errorCode(error) })
    } finally {
      this.#running.delete(id)
    }
  }
}

/** A thread that answers until it is ended. Its script makes `PortCalls` for the other side. */
export class LastingThread {
  readonly #worker: Worker
  readonly #calls: PortCalls
  #isOver = false

  /** `lost`: what those hear who wait for a thread that ends by itself. */
  constructor(script: string, lost: string, answer: AnswerOrder = () => undefined) {
    this.#worker = new Worker(script, { env: SHARE_ENV })
    this.#calls = new PortCalls(this.#worker, answer)
    this.#worker.on('error', (cause) => this.end(new Error(lost, { cause })))
    this.#worker.on('exit', () => this.end(new Error(lost)))
    this.#worker.unref()
  }

  get isOver(): boolean {
    return this.#isOver
  }

  ask<Answer, News = never>(order: unknown, options?: AskOptions<News>): Promise<Answer> {
    return this.#calls.ask<Answer, News>(order, options)
  }

  end(cause: Error): void {
    if (this.#isOver) return
    this.#isOver = true
    this.#calls.end(cause)
    void this.#worker.terminate()
  }
}
