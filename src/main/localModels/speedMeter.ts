const WINDOW_MS = 3000
const SHORTEST_SPAN_MS = 400
/** The last figure stays for a moment when nothing comes. */
const HOLD_MS = 2000
/** A download that goes on reports at once what had come before. */
const RESUME_JUMP_BYTES = 512 * 1024 * 1024

/** How fast the parts of a download come together. */
export class SpeedMeter {
  readonly #seen = new Map<string, number>()
  #samples: { readonly at: number; readonly bytes: number }[] = []
  #last = { at: Number.NEGATIVE_INFINITY, speed: 0 }

  note(part: string, completed: number, now: number): void {
    const gained = completed - (this.#seen.get(part) ?? completed)
    this.#seen.set(part, completed)
    if (gained >= 0 && gained < RESUME_JUMP_BYTES) this.#samples.push({ at: now, bytes: gained })
    this.#samples = this.#samples.filter(({ at }) => at > now - WINDOW_MS)
  }

  /** Bytes per second. */
  read(now: number): number | undefined {
    const recent = this.#samples.filter(({ at }) => at > now - WINDOW_MS)
    const [first] = recent
    const span = first ? now - first.at : 0
    if (span >= SHORTEST_SPAN_MS) {
      // What the first sample brought had come before it.
      const bytes = recent.slice(1).reduce((sum, sample) => sum + sample.bytes, 0)
      if (bytes) this.#last = { at: now, speed: Math.round((bytes * 1000) / span) }
    }
    return now - this.#last.at <= HOLD_MS ? this.#last.speed : undefined
  }
}
