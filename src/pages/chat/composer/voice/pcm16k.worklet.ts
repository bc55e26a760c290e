import { type PcmChunk, PcmCutter } from './pcmCutter'

// The audio thread has globals of its own, which no library of types for pages knows.
declare const sampleRate: number
declare const currentTime: number
declare const registerProcessor: (name: string, processor: new (options: ProcessorOptions) => object) => void
declare class AudioWorkletProcessor {
  readonly port: MessagePort
}
interface ProcessorOptions {
  readonly processorOptions: { readonly timeOriginMs: number }
}

/** Sends the microphone's sound to the page, piece by piece, until the page has all of it. */
class PCM16kWorklet extends AudioWorkletProcessor {
  readonly #cutter: PcmCutter
  #isOver = false

  constructor({ processorOptions: { timeOriginMs } }: ProcessorOptions) {
    super()
    this.#cutter = new PcmCutter(sampleRate, () => timeOriginMs + currentTime * 1000)
    this.port.onmessage = () => {
      const last = this.#cutter.flush()
      if (last) this.#send(last)
      this.#isOver = true
      this.port.postMessage('flushed')
    }
  }

  /** Called by the audio engine for each block. False ends the processor. */
  process([channels]: readonly (readonly Float32Array[])[]): boolean {
    const block = channels?.[0]
    if (block && !this.#isOver) for (const chunk of this.#cutter.take(block)) this.#send(chunk)
    return !this.#isOver
  }

  #send(chunk: PcmChunk): void {
    this.port.postMessage(chunk, [chunk.pcm16k.buffer])
  }
}

registerProcessor('pcm16k-worklet', PCM16kWorklet)
