import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { errorText } from '../../../foundation/errorCode'
import { MAX_OPEN_QUESTIONS } from './limits'
import { IncomingText, OutgoingText } from './textStreams'

/** What this side does for the other one. */
export interface TalkAnswers {
  /** `signal`: the other side wants no answer any more. */
  answer(method: string, args: unknown, signal: AbortSignal): Promise<unknown>
  hear(topic: string, data: unknown): void
}

/** How an error of the other side arrives here. */
export class FarError extends Error {
  /** The name of its class, by which callers tell refusals apart. */
  readonly kind: string
  readonly reason: string | undefined
  constructor(message: string, kind: string, reason?: string) {
    super(message)
    this.kind = kind
    this.reason = reason
  }
}

interface Asked {
  readonly resolve: (value: unknown) => void
  readonly reject: (error: Error) => void
}

/** Questions, answers and news between the two computers of one run, in order, each as a line of the two streams. */
export class Talk {
  readonly outgoing = new OutgoingText()
  readonly #incoming = new IncomingText()
  readonly #answers: TalkAnswers
  readonly #asked = new Map<number, Asked>()
  readonly #working = new Map<number, AbortController>()
  #lastId = 0
  #end: Error | undefined

  constructor(answers: TalkAnswers) {
    this.#answers = answers
  }

  /** Why it has ended. */
  get ended(): Error | undefined {
    return this.#end
  }

  /** So far the other side has been heard. */
  get heard(): number {
    return this.#incoming.place
  }

  tell(topic: string, data: unknown): void {
    if (!this.#end) this.#say({ t: 'news', topic, data })
  }

  async ask(method: string, args: unknown, signal?: AbortSignal): Promise<unknown> {
    signal?.throwIfAborted()
    if (this.#end) throw this.#end
    const id = ++this.#lastId
    const answer = new Promise<unknown>((resolve, reject) => this.#asked.set(id, { resolve, reject }))
    const takeBack = () => {
      this.#take(id)?.reject(new DOMException('aborted', 'AbortError'))
      if (!this.#end) this.#say({ t: 'cancel', id })
    }
    signal?.addEventListener('abort', takeBack, { once: true })
    try {
      this.#say({ t: 'ask', id, method, args })
      return await answer
    } finally {
      signal?.removeEventListener('abort', takeBack)
    }
  }

  /** Throws for what the other side can't mean. */
  receive(at: number, text: string): void {
    for (const line of this.#end ? [] : this.#incoming.take(at, text)) {
      const record = parseJsonRecord(line)
      if (!record) throw new Error('a record of the stream can not be read')
      this.#read(record)
    }
  }

  /** Nothing more comes or goes: questions fail with the error, and work for the other side is stopped. */
  end(error: Error): void {
    if (this.#end) return
    this.#end = error
    for (const { reject } of this.#asked.values()) reject(error)
    this.#asked.clear()
    for (const stop of this.#working.values()) stop.abort()
    this.#working.clear()
    this.outgoing.wake()
  }

  #say(record: JsonRecord): void {
    try {
      this.outgoing.add(`${JSON.stringify(record)}\n`)
    } catch (error) {
      this.end(error instanceof Error ? error : new Error(errorText(error)))
    }
  }

  #take(id: unknown): Asked | undefined {
    const asked = this.#asked.get(id as number)
    this.#asked.delete(id as number)
    return asked
  }

  #read({ t, id, method, args, value, error, topic, data }: JsonRecord): void {
    if (t === 'news' && typeof topic === 'string') this.#answers.hear(topic, data)
    else if (t === 'answer') this.#take(id)?.resolve(value)
    else if (t === 'failed') this.#take(id)?.reject(readError(error))
    else if (t === 'cancel') this.#working.get(id as number)?.abort()
    else if (t === 'ask' && typeof id === 'number' && typeof method === 'string') {
      if (this.#working.size >= MAX_OPEN_QUESTIONS) throw new Error('the other computer wants too much at once')
      void this.#work(id, method, args)
    }
  }

  async #work(id: number, method: string, args: unknown): Promise<void> {
    const stop = new AbortController()
    this.#working.set(id, stop)
    let answer: JsonRecord
    try {
      answer = { t: 'answer', id, value: await this.#answers.answer(method, args, stop.signal) }
    } catch (error) {
      const { name, reason } = error as { readonly name?: unknown; readonly reason?: unknown }
      answer = { t: 'failed', id, error: { message: errorText(error), kind: name, reason } }
    }
    if (this.#working.get(id) === stop) this.#working.delete(id)
    if (!this.#end && !stop.signal.aborted) this.#say(answer)
  }
}

function readError(value: unknown): FarError {
  const { message, kind, reason } = isRecord(value) ? value : {}
  const text = (given: unknown) => (typeof given === 'string' ? given : undefined)
  return new FarError(text(message) ?? 'the other computer has failed', text(kind) ?? 'Error', text(reason))
}
