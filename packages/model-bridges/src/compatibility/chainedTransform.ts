/*
 * Writes enter the head, pipes carry them through the stages, and what the tail emits is pushed to
 * the reader. Backpressure crosses both ends: a full read side pauses the tail until _read resumes
 * it, and a full head delays done until it drains.
 */
import { Duplex } from 'node:stream'

/** Several stream stages that work as one. */
export class ChainedTransform extends Duplex {
  readonly head: Duplex
  readonly tail: Duplex
  readonly stages: readonly Duplex[]

  constructor(stages: readonly [Duplex, ...Duplex[]]) {
    super()
    this.stages = stages
    this.head = stages[0]
    this.tail = stages.at(-1) ?? this.head
    for (const [index, stage] of stages.entries()) {
      // pipe doesn't forward errors, so each stage reports its own here, and _destroy then ends
      // the others.
      stage.on('error', (error) => this.destroy(error))
      const next = stages[index + 1]
      if (next) stage.pipe(next)
    }
    this.tail.on('data', (bytes) => {
      if (!this.push(bytes)) this.tail.pause()
    })
    this.tail.on('end', () => this.push(null))
  }

  override _read(): void {
    this.tail.resume()
  }

  override _write(bytes: Buffer, encoding: BufferEncoding, done: (error?: Error | null) => void): void {
    if (this.head.write(bytes, encoding)) done()
    else this.head.once('drain', () => done())
  }

  override _final(done: (error?: Error | null) => void): void {
    this.tail.once('end', () => done())
    this.head.end()
  }

  override _destroy(error: Error | null, done: (error?: Error | null) => void): void {
    for (const stage of this.stages) if (!stage.destroyed) stage.destroy()
    done(error)
  }
}
