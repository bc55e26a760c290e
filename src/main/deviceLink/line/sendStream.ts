import {
  CHUNK_BYTES,
  FLYING_BYTES,
  FLYING_MESSAGES,
  MAX_WAITING_BYTES,
  MAX_WAITING_MESSAGES,
  MAX_WAITING_PUSH_BYTES,
  SHORT_WAIT_BYTES,
} from './limits'
import { chunkEnds, type TransportHeader } from './reliableFrames'
import type { RoutedKind } from './wireFrames'

export interface Message {
  readonly kind: RoutedKind
  readonly id?: string
  /** The payload as JSON. */
  readonly text: Uint8Array
}

export interface Piece {
  readonly message: Message
  readonly header: Omit<TransportHeader, 'to'>
  readonly data: string
}

/** Stands in the place of a message that is not to arrive. */
const NOTHING: Message = { kind: 'push', text: Buffer.from('null') }

interface Flying {
  readonly seq: number
  readonly message: Message
  readonly ends: readonly number[]
  /** The next piece to be written. */
  next: number
  /** When its last piece was, and as which of all that were written. */
  writtenAt: number
  turn: number
}

/** Messages on their way to one device, in order, each kept until it has arrived. */
export class SendStream {
  readonly id: string
  readonly #retryMs: number
  readonly #waiting: Message[] = []
  readonly #flying: Flying[] = []
  #nextSeq = 1
  #waitingBytes = 0
  #waitingPushBytes = 0
  #flyingBytes = 0
  #retries = 0
  #turns = 0
  #askedAt = 0

  constructor(id: string, retryMs: number) {
    this.id = id
    this.#retryMs = retryMs
  }

  hasRoom(kind: RoutedKind, bytes: number): boolean {
    if (kind === 'push') {
      return this.#waiting.length < MAX_WAITING_MESSAGES / 2 && this.#waitingPushBytes + bytes <= MAX_WAITING_PUSH_BYTES
    }
    return this.#waiting.length < MAX_WAITING_MESSAGES && this.#waitingBytes + bytes <= MAX_WAITING_BYTES
  }

  /** Whoever was dropped can be told so now. */
  isNearlyEmpty(): boolean {
    return this.#waitingPushBytes <= MAX_WAITING_PUSH_BYTES / 4 && this.#waiting.length <= MAX_WAITING_MESSAGES / 8
  }

  /** What is added now is soon there. */
  isShort(): boolean {
    return this.#waiting.length < 8 && this.#waitingBytes + this.#flyingBytes <= SHORT_WAIT_BYTES
  }

  add(message: Message): void {
    this.#waiting.push(message)
    this.#count(message, 1)
  }

  isUnsent(id: string): boolean {
    return this.#waiting.some((message) => message.kind === 'invoke' && message.id === id)
  }

  /** True for what has not left. It doesn't leave any more. */
  takeBack(id: string): boolean {
    const index = this.#waiting.findIndex((message) => message.kind === 'invoke' && message.id === id)
    const [message] = index < 0 ? [] : this.#waiting.splice(index, 1)
    if (message) this.#count(message, -1)
    return message !== undefined
  }

  /** The device hears no more: neither answers nor what happens, also when some of it was on its way already. */
  takeBackAnswers(): void {
    for (const entry of this.#flying) {
      if (entry.message.kind === 'invoke') continue
      this.#flyingBytes += NOTHING.text.length - entry.message.text.length
      Object.assign(entry, { message: NOTHING, ends: [NOTHING.text.length], next: 0 })
    }
    const kept = this.#waiting.filter(({ kind }) => kind === 'invoke')
    this.#waiting.length = 0
    this.#waitingBytes = this.#waitingPushBytes = 0
    for (const message of kept) this.add(message)
  }

  /** What is to be written next, again or for the first time. */
  take(now: number): Piece | null {
    const entry = this.#flying.find(({ next, ends }) => next < ends.length) ?? this.#launch()
    if (!entry) return null
    const { seq, message, ends, next: index } = entry
    const { text } = message
    const data = Buffer.from(text.buffer, text.byteOffset, text.length).toString(
      'utf8',
      ends[index - 1] ?? 0,
      ends[index],
    )
    entry.next++
    if (entry.next === ends.length) {
      entry.writtenAt = now
      entry.turn = ++this.#turns
    }
    const segment = ends.length > 1 ? { segment: { index, total: ends.length, totalBytes: text.length } } : {}
    return { message, data, header: { streamId: this.id, seq, baseSeq: this.#flying[0]?.seq ?? seq, ...segment } }
  }

  /** Everything up to `seq` has arrived, and of what came later at least something of `seen`. */
  acknowledge(seq: number, seen: number): void {
    if (seq >= this.#nextSeq) return
    this.#retries = 0
    const lastSeen = this.#flying.find((entry) => entry.seq === seen)?.turn ?? 0
    for (let [head] = this.#flying; head && head.seq <= seq; [head] = this.#flying) {
      this.#flyingBytes -= head.message.text.length
      this.#flying.shift()
    }
    // It left before something that has arrived, and has not arrived itself.
    const [head] = this.#flying
    if (head && head.next === head.ends.length && head.turn < lastSeen) head.next = 0
  }

  /**
   * True when the first one should have arrived long ago. Then the receiver is asked: it answers behind everything that was
   * written before, however slow the line is.
   */
  isLate(now: number): boolean {
    const [head] = this.#flying
    if (!head || head.next < head.ends.length) return false
    if (now - Math.max(head.writtenAt, this.#askedAt) < this.#retryMs * 2 ** Math.min(this.#retries, 4)) return false
    this.#retries++
    this.#askedAt = now
    return true
  }

  /** How much was written. */
  get turns(): number {
    return this.#turns
  }

  /** All that was written up to then has arrived, or never will. */
  noteAnswer(turns: number): void {
    const [head] = this.#flying
    if (head && head.next === head.ends.length && head.turn <= turns) head.next = 0
  }

  /** How often the receiver was asked in vain. */
  get retries(): number {
    return this.#retries
  }

  /** The way there was cut: what has not arrived is sent again. */
  repeatAll(): void {
    this.#retries = 0
    for (const entry of this.#flying) entry.next = 0
  }

  /** The receiver has begun anew, and knows nothing of what was sent. Requests that have not left stay. */
  startAnew(): void {
    this.takeBackAnswers()
    this.#flying.length = 0
    this.#flyingBytes = this.#retries = 0
  }

  #launch(): Flying | undefined {
    const [message] = this.#waiting
    if (!message || this.#flying.length >= FLYING_MESSAGES) return undefined
    const bytes = message.text.length
    if (this.#flying.length > 0 && this.#flyingBytes + bytes > FLYING_BYTES) return undefined
    this.#waiting.shift()
    this.#count(message, -1)
    this.#flyingBytes += bytes
    const entry = {
      seq: this.#nextSeq++,
      message,
      ends: chunkEnds(message.text, CHUNK_BYTES),
      next: 0,
      writtenAt: 0,
      turn: 0,
    }
    this.#flying.push(entry)
    return entry
  }

  #count({ kind, text }: Message, sign: 1 | -1): void {
    this.#waitingBytes += sign * text.length
    if (kind === 'push') this.#waitingPushBytes += sign * text.length
  }
}
