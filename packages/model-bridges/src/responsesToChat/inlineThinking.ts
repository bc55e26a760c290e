/**
 * Splits a model's text, arriving in pieces of any length, into reasoning and visible text. An
 * instance that is switched on begins undecided, goes over to reasoning at an opening tag and to
 * text behind the closing one, and never leaves text again. Characters that may belong to an
 * unfinished tag wait in a buffer, so the caller has to flush when the text ends or something else
 * begins. partInlineThinking does both steps for a text that is already whole.
 */
export interface InlinePiece {
  readonly kind: 'reasoning' | 'text'
  readonly text: string
}

const OPEN = '<think>'
const CLOSE = '</think>'

/** Takes out reasoning that a model writes into its text, between think tags at the very beginning. */
export class InlineThinking {
  inlineThinkMode: 'undecided' | 'reasoning' | 'text'
  #buffer = ''
  #skipsBlank = false

  constructor(isOn: boolean) {
    this.inlineThinkMode = isOn ? 'undecided' : 'text'
  }

  push(text: string): InlinePiece[] {
    if (this.inlineThinkMode === 'text') return this.#text(text)
    this.#buffer += text
    if (this.inlineThinkMode === 'undecided') {
      const start = this.#buffer.trimStart()
      // A blank or empty start counts as a possible tag as well, so `\n<thi` waits for more. With
      // `\n<b` the whole buffer leaves as text, its line break included.
      if (OPEN.startsWith(start)) return []
      if (!start.startsWith(OPEN)) return this.#leave('text')
      this.inlineThinkMode = 'reasoning'
      this.#buffer = start.slice(OPEN.length).trimStart()
    }
    const end = this.#buffer.indexOf(CLOSE)
    if (end >= 0) {
      const reasoning = this.#buffer.slice(0, end)
      const rest = this.#buffer.slice(end + CLOSE.length)
      this.#buffer = ''
      this.inlineThinkMode = 'text'
      // Holds over several pushes until something visible comes: `</think>\n`, then `\n`, then
      // `Hi` shows just `Hi`.
      this.#skipsBlank = true
      return [...piece('reasoning', reasoning), ...this.#text(rest)]
    }
    // `plan</th` gives out `plan` and keeps `</th`. Were that given out too, the tag could not be
    // recognised when `ink>` follows.
    const kept = partialTagLength(this.#buffer)
    const reasoning = this.#buffer.slice(0, this.#buffer.length - kept)
    this.#buffer = this.#buffer.slice(reasoning.length)
    return piece('reasoning', reasoning)
  }

  /** Something else than text begins, or nothing more comes. */
  flushInlineThinkAtBoundary(): InlinePiece[] {
    // An undecided buffer such as `<thi` comes out as text, and the mode stays undecided.
    const kind = this.inlineThinkMode === 'reasoning' ? 'reasoning' : 'text'
    const pieces = piece(kind, this.#buffer)
    this.#buffer = ''
    if (kind === 'reasoning') this.inlineThinkMode = 'text'
    return pieces
  }

  #leave(kind: InlinePiece['kind']): InlinePiece[] {
    const text = this.#buffer
    this.#buffer = ''
    this.inlineThinkMode = 'text'
    return piece(kind, text)
  }

  #text(text: string): InlinePiece[] {
    const shown = this.#skipsBlank ? text.trimStart() : text
    if (shown) this.#skipsBlank = false
    return piece('text', shown)
  }
}

/** A whole text, parted into what the model thought and what it says. */
export function partInlineThinking(text: string): { readonly thought: string; readonly said: string } {
  const inline = new InlineThinking(true)
  const pieces = [...inline.push(text), ...inline.flushInlineThinkAtBoundary()]
  const join = (kind: InlinePiece['kind']) => pieces.flatMap((one) => (one.kind === kind ? one.text : [])).join('')
  return { thought: join('reasoning'), said: join('text') }
}

const piece = (kind: InlinePiece['kind'], text: string): InlinePiece[] => (text ? [{ kind, text }] : [])

/** How many of the last characters may be the beginning of the closing tag. */
function partialTagLength(text: string): number {
  // The longest match is tried first. Seven characters are the most, since the caller has already
  // looked for the whole tag of eight.
  for (let length = Math.min(CLOSE.length - 1, text.length); length > 0; length--) {
    if (text.endsWith(CLOSE.slice(0, length))) return length
  }
  return 0
}
