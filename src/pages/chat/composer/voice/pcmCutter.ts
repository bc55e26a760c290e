import { type AudioTrace, VOICE_SAMPLE_RATE } from '@marnu/maker-shared/voice/recognition'

export interface PcmChunk {
  /** 16-bit little-endian samples of one channel. */
  readonly pcm16k: Uint8Array<ArrayBuffer>
  readonly trace: AudioTrace
}

const CHUNK_SAMPLES = 640
/** The first piece is short, so that the service hears something soon. */
const FIRST_CHUNK_SAMPLES = 160

/** Turns blocks of sound at the rate of the microphone into pieces at the rate that the host wants. */
export class PcmCutter {
  readonly #ratio: number
  readonly #now: () => number
  #pending: number[] = []
  /** Where the next sample lies, counted from the begin of the next block: between the blocks it can be -1. */
  #carry = 0
  #previousSample = 0
  #chunkIndex = 0

  constructor(inputRate: number, now: () => number) {
    this.#ratio = inputRate / VOICE_SAMPLE_RATE
    this.#now = now
  }

  take(block: Float32Array): readonly PcmChunk[] {
    const capturedAt = this.#now()
    this.#resample(block)
    const chunks: PcmChunk[] = []
    for (;;) {
      const size = this.#chunkIndex === 0 ? FIRST_CHUNK_SAMPLES : CHUNK_SAMPLES
      if (this.#pending.length < size) return chunks
      chunks.push(this.#cut(size, capturedAt))
    }
  }

  /** What is left, however short. */
  flush(): PcmChunk | undefined {
    return this.#pending.length ? this.#cut(this.#pending.length, this.#now()) : undefined
  }

  #resample(block: Float32Array): void {
    if (!block.length) return
    const at = (index: number) => (index < 0 ? this.#previousSample : (block[Math.min(index, block.length - 1)] ?? 0))
    let place = this.#carry
    for (; place < block.length - 1; place += this.#ratio) {
      const left = Math.floor(place)
      this.#pending.push(at(left) + (at(left + 1) - at(left)) * (place - left))
    }
    this.#carry = place - block.length
    this.#previousSample = at(block.length - 1)
  }

  #cut(size: number, capturedAt: number): PcmChunk {
    const samples = this.#pending.splice(0, size)
    const pcm16k = new Uint8Array(size * 2)
    const written = new DataView(pcm16k.buffer)
    for (const [index, sample] of samples.entries()) {
      const value = Math.max(-1, Math.min(1, sample))
      written.setInt16(index * 2, value * (value < 0 ? 32768 : 32767), true)
    }
    const durationMs = (size / VOICE_SAMPLE_RATE) * 1000
    const chunkIndex = this.#chunkIndex++
    return {
      pcm16k,
      trace: { capturedAt, convertedAt: this.#now(), chunkIndex, sampleRate: VOICE_SAMPLE_RATE, durationMs },
    }
  }
}
