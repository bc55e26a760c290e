import { MAX_KEPT_CHARS, MAX_PIECE_CHARS, MAX_RECORD_CHARS } from './limits'

/** What one side has said and the other may not have yet. Places are counted from the beginning, in characters. */
export class OutgoingText {
  #pieces: string[] = []
  #start = 0
  #end = 0
  #wake: (() => void)[] = []

  add(text: string): void {
    if (this.#end - this.#start + text.length > MAX_KEPT_CHARS) throw new Error('the other computer takes nothing more')
    this.#pieces.push(text)
    this.#end += text.length
    this.wake()
  }

  /** Nobody waits any longer. */
  wake(): void {
    for (const wake of this.#wake.splice(0)) wake()
  }

  /** What lies before is forgotten. */
  get start(): number {
    return this.#start
  }

  get end(): number {
    return this.#end
  }

  /** The other side has all that lies before. */
  confirm(from: number): void {
    this.#assertKnown(from)
    let passed = 0
    for (const piece of this.#pieces) {
      if (this.#start + piece.length > from) break
      this.#start += piece.length
      passed += 1
    }
    this.#pieces.splice(0, passed)
  }

  /** What follows a place. */
  read(at: number): string {
    this.#assertKnown(at)
    let skipped = at - this.#start
    let text = ''
    for (const piece of this.#pieces) {
      text += piece.slice(skipped, skipped + MAX_PIECE_CHARS - text.length)
      skipped = Math.max(0, skipped - piece.length)
      if (text.length >= MAX_PIECE_CHARS) break
    }
    return text
  }

  whenMore(from: number): Promise<void> {
    if (this.#end > from) return Promise.resolve()
    return new Promise((resolve) => this.#wake.push(resolve))
  }

  #assertKnown(place: number): void {
    if (!(place >= this.#start && place <= this.#end)) throw new Error('there is no such place in the stream')
  }
}

/** Puts the lines of the other side together again. What comes twice counts once. */
export class IncomingText {
  #place = 0
  #rest: string[] = []
  #restChars = 0

  get place(): number {
    return this.#place
  }

  /** The lines that are whole now. */
  take(at: number, text: string): readonly string[] {
    if (at > this.#place) throw new Error('a part of the stream is missing')
    const news = text.slice(this.#place - at)
    this.#place += news.length
    const lines = news.split('\n')
    const last = lines.pop() ?? ''
    if (lines.length) {
      lines[0] = [...this.#rest, lines[0]].join('')
      this.#rest = []
      this.#restChars = 0
    }
    if (last) this.#rest.push(last)
    this.#restChars += last.length
    if (this.#restChars > MAX_RECORD_CHARS) throw new Error('a record of the stream is too long')
    return lines
  }
}
