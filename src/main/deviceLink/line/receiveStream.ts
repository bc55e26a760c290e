import { FLYING_BYTES, FLYING_MESSAGES, MAX_MESSAGE_BYTES, MAX_PARTIAL_BYTES } from './limits'
import type { TransportHeader } from './reliableFrames'
import type { RoutedKind } from './wireFrames'

export interface Received {
  readonly kind: RoutedKind
  readonly id?: string
  readonly text: string
}

interface Incomplete {
  readonly kind: RoutedKind
  readonly id?: string
  readonly total: number
  readonly pieces: Map<number, string>
  chars: number
}

/** What messages of all devices take of which only a part is there. */
export interface PartialRoom {
  used: number
}

/** Puts what one stream brings in order again. Each message comes out once. */
export class ReceiveStream {
  readonly id: string
  readonly #room: PartialRoom
  readonly #partials = new Map<number, Incomplete>()
  #chars = 0
  /** Everything up to there has come out. */
  delivered = 0
  /** The latest message of which something has arrived. */
  seen = 0

  constructor(id: string, room: PartialRoom) {
    this.id = id
    this.#room = room
  }

  /** Whatever doesn't fit is left out: it comes again. */
  accept(
    { seq, baseSeq, segment }: Omit<TransportHeader, 'to'>,
    { kind, id }: Pick<Received, 'kind' | 'id'>,
    data: string,
  ): readonly Received[] {
    if (baseSeq - 1 > this.delivered) this.#skipTo(baseSeq - 1)
    if (seq <= this.delivered || seq > this.delivered + FLYING_MESSAGES) return []
    this.seen = Math.max(this.seen, seq)
    const { index, total } = segment ?? { index: 0, total: 1 }
    const known = this.#partials.get(seq)
    // The sender can put something shorter in its place.
    if (known && known.total !== total) this.#forget(seq, known)
    const partial = this.#partials.get(seq) ?? {
      kind,
      total,
      pieces: new Map<number, string>(),
      chars: 0,
      ...(id && { id }),
    }
    const isNext = seq === this.delivered + 1
    if (partial.pieces.has(index) || !this.#makeRoom(data.length, isNext)) return []
    partial.pieces.set(index, data)
    partial.chars += data.length
    this.#count(data.length)
    this.#partials.set(seq, partial)
    return isNext ? this.#takeReady() : []
  }

  /** Whoever sends them begins them again. */
  forgetPartials(): void {
    this.#partials.clear()
    this.#count(-this.#chars)
  }

  #takeReady(): readonly Received[] {
    const ready: Received[] = []
    for (;;) {
      const partial = this.#partials.get(this.delivered + 1)
      if (!partial || partial.pieces.size < partial.total) return ready
      const { kind, id, total, pieces } = partial
      this.#forget(++this.delivered, partial)
      const text = Array.from({ length: total }, (_, index) => pieces.get(index)).join('')
      ready.push({ kind, text, ...(id && { id }) })
    }
  }

  /** The next message to come out has room before all later ones. */
  #makeRoom(chars: number, isNext: boolean): boolean {
    const fits = () =>
      this.#chars + chars <= MAX_MESSAGE_BYTES + FLYING_BYTES && this.#room.used + chars <= MAX_PARTIAL_BYTES
    while (!fits()) {
      const latest = Math.max(...this.#partials.keys())
      const partial = this.#partials.get(latest)
      if (!isNext || !partial || latest === this.delivered + 1) return false
      this.#forget(latest, partial)
    }
    return true
  }

  #skipTo(seq: number): void {
    for (const [at, partial] of this.#partials) if (at <= seq) this.#forget(at, partial)
    this.delivered = seq
  }

  #forget(seq: number, { chars }: Incomplete): void {
    this.#partials.delete(seq)
    this.#count(-chars)
  }

  #count(chars: number): void {
    this.#chars += chars
    this.#room.used += chars
  }
}
