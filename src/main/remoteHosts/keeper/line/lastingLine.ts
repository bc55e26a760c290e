import type { Duplex } from 'node:stream'

// Between this computer and a host everything goes in frames: the length of the payload, a kind, a channel, the payload.
// Each side counts the frames that it has got and says so; what the other one may not have is sent again after a break.

const HEADER_BYTES = 9
/** Nobody sends larger ones. */
const MAX_PAYLOAD_BYTES = 64 * 1024 * 1024
const CONFIRMATION = 0

export interface Frame {
  /** From 1 on. */
  readonly kind: number
  readonly channel: number
  readonly payload: Buffer
}

/** A line that outlives its connections: what is sent arrives once and in order, however often they break. */
export class LastingLine {
  readonly #onFrame: (frame: Frame) => void
  #stream: Duplex | undefined
  /** What the other side has not confirmed. */
  readonly #waiting: Buffer[] = []
  #confirmed = 0
  #received = 0

  constructor(onFrame: (frame: Frame) => void) {
    this.#onFrame = onFrame
  }

  /** How many frames have come. */
  get received(): number {
    return this.#received
  }

  get isOpen(): boolean {
    return this.#stream !== undefined
  }

  send({ kind, channel, payload }: Frame): void {
    if (payload.length > MAX_PAYLOAD_BYTES) throw new Error('this is too much for one message')
    const frame = encode(kind, channel, payload)
    this.#waiting.push(frame)
    this.#stream?.write(frame)
  }

  /** Goes on over another connection. `heard`: as many frames the other side has. */
  open(stream: Duplex, heard: number): void {
    this.#confirm(heard)
    this.#stream = stream
    const read = createFrameReader((frame) => this.#take(frame))
    stream.on('data', (bytes: Buffer) => {
      if (this.#stream !== stream) return
      const before = this.#received
      try {
        read(bytes)
      } catch (error) {
        return void stream.destroy(error as Error)
      }
      if (this.#received === before) return
      const count = Buffer.alloc(8)
      count.writeBigUInt64BE(BigInt(this.#received))
      stream.write(encode(CONFIRMATION, 0, count))
    })
    stream.on('close', () => this.close(stream))
    for (const frame of this.#waiting) stream.write(frame)
    // Whoever has read the greeting has stopped it.
    stream.resume()
  }

  close(stream = this.#stream): void {
    if (this.#stream !== stream) return
    this.#stream = undefined
    stream?.destroy()
  }

  #take(frame: Frame): void {
    if (frame.kind === CONFIRMATION) this.#confirm(Number(frame.payload.readBigUInt64BE()))
    else {
      this.#received += 1
      this.#onFrame(frame)
    }
  }

  #confirm(count: number): void {
    const sent = this.#confirmed + this.#waiting.length
    if (!(count >= this.#confirmed && count <= sent)) throw new Error('the other side confirms what was never sent')
    this.#waiting.splice(0, count - this.#confirmed)
    this.#confirmed = count
  }
}

function encode(kind: number, channel: number, payload: Buffer): Buffer {
  const frame = Buffer.allocUnsafe(HEADER_BYTES + payload.length)
  frame.writeUInt32BE(payload.length, 0)
  frame.writeUInt8(kind, 4)
  frame.writeUInt32BE(channel, 5)
  payload.copy(frame, HEADER_BYTES)
  return frame
}

/** Puts frames together again from pieces of any size. */
function createFrameReader(onFrame: (frame: Frame) => void): (bytes: Buffer) => void {
  let parts: Buffer[] = []
  let size = 0
  let wanted = HEADER_BYTES
  return (bytes) => {
    parts.push(bytes)
    size += bytes.length
    if (size < wanted) return
    let all = Buffer.concat(parts)
    for (;;) {
      wanted = HEADER_BYTES
      if (all.length < wanted) break
      const length = all.readUInt32BE(0)
      if (length > MAX_PAYLOAD_BYTES) throw new Error('a frame is too long')
      wanted += length
      if (all.length < wanted) break
      const payload = all.subarray(HEADER_BYTES, wanted)
      onFrame({ kind: all.readUInt8(4), channel: all.readUInt32BE(5), payload })
      all = all.subarray(wanted)
    }
    parts = [all]
    size = all.length
  }
}
