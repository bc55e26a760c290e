import { Duplex } from 'node:stream'
import { isRecord, type JsonRecord, parseJsonRecord } from '@marnu/maker-shared/records'
import { type Frame, LastingLine } from './lastingLine'

const MESSAGE = 1
const OPEN = 2
const DATA = 3
/** So much more may come. */
const ROOM = 4
const END = 5
const GONE = 6

/** Of a stream so much may be on its way, or wait for whoever reads it. */
const WINDOW_BYTES = 1024 * 1024
const MAX_PIECE_BYTES = 64 * 1024

export interface StreamsOptions {
  readonly onMessage: (message: JsonRecord) => void
  /** The other side has begun a stream. */
  readonly onOpen?: (stream: Duplex) => void
}

/** Messages and any number of streams over one line. A stream that nobody reads holds up no other. */
export class Streams {
  readonly line: LastingLine
  readonly #options: StreamsOptions
  readonly #streams = new Map<number, FarStream>()

  constructor(options: StreamsOptions) {
    this.#options = options
    this.line = new LastingLine((frame) => this.#take(frame))
  }

  tell(message: JsonRecord): void {
    this.#send(MESSAGE, 0, Buffer.from(JSON.stringify(message)))
  }

  /** Both sides know the number, or else `begin` tells it. */
  stream(channel: number): Duplex {
    const known = this.#streams.get(channel)
    if (known) return known
    const stream = new FarStream({
      send: (kind, payload) => this.#send(kind, channel, payload),
      onClosed: () => this.#streams.delete(channel),
    })
    this.#streams.set(channel, stream)
    return stream
  }

  begin(channel: number): Duplex {
    this.#send(OPEN, channel, Buffer.alloc(0))
    return this.stream(channel)
  }

  /** The other side will never come back. */
  end(): void {
    this.line.close()
    for (const stream of [...this.#streams.values()]) stream.destroy()
  }

  #send(kind: number, channel: number, payload: Buffer): void {
    this.line.send({ kind, channel, payload })
  }

  #take({ kind, channel, payload }: Frame): void {
    if (kind === MESSAGE) {
      const message = parseJsonRecord(payload.toString('utf8'))
      if (isRecord(message)) this.#options.onMessage(message)
    } else if (kind === OPEN) this.#options.onOpen?.(this.stream(channel))
    // One that has ended here may not know it there yet.
    else this.#streams.get(channel)?.receive(kind, payload)
  }
}

interface FarStreamOptions {
  readonly send: (kind: number, payload: Buffer) => void
  readonly onClosed: () => void
}

class FarStream extends Duplex {
  readonly #options: FarStreamOptions
  /** What may still be sent. */
  #room = WINDOW_BYTES
  #unsent: { readonly bytes: Buffer; readonly done: () => void } | undefined
  /** What was taken, and the other side hasn't heard of. */
  #owed = 0
  #isFull = false
  #isGoneThere = false
  readonly #ended = { here: false, there: false }

  constructor(options: FarStreamOptions) {
    super()
    this.#options = options
  }

  receive(kind: number, payload: Buffer): void {
    if (kind === DATA) {
      this.#owed += payload.length
      this.#isFull = !this.push(payload)
      if (!this.#isFull) this.#giveRoom()
    } else if (kind === ROOM) {
      this.#room += payload.readUInt32BE()
      this.#sendOn()
    } else if (kind === END) {
      this.#ended.there = true
      this.push(null)
    } else if (kind === GONE) {
      this.#isGoneThere = true
      this.destroy()
    }
  }

  override _read(): void {
    if (this.#isFull) this.#giveRoom()
  }

  #giveRoom(): void {
    this.#isFull = false
    if (!this.#owed) return
    const bytes = Buffer.alloc(4)
    bytes.writeUInt32BE(this.#owed)
    this.#owed = 0
    this.#options.send(ROOM, bytes)
  }

  override _write(bytes: Buffer, _encoding: string, done: () => void): void {
    this.#unsent = { bytes, done }
    this.#sendOn()
  }

  #sendOn(): void {
    while (this.#unsent && this.#room > 0) {
      const { bytes, done } = this.#unsent
      const piece = bytes.subarray(0, Math.min(this.#room, MAX_PIECE_BYTES))
      this.#room -= piece.length
      this.#options.send(DATA, piece)
      this.#unsent = piece.length < bytes.length ? { bytes: bytes.subarray(piece.length), done } : undefined
      if (!this.#unsent) done()
    }
  }

  override _final(done: () => void): void {
    this.#ended.here = true
    this.#options.send(END, Buffer.alloc(0))
    done()
  }

  override _destroy(error: Error | null, done: (error: Error | null) => void): void {
    // After both ends the other side may still read, and must not be cut short.
    const isOver = this.#isGoneThere || (this.#ended.here && this.#ended.there)
    if (!isOver) this.#options.send(GONE, Buffer.alloc(0))
    this.#options.onClosed()
    done(error)
  }
}
