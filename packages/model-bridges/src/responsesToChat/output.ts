import type { JsonObject } from '../types'

/** The output of one response: its events in order, and its finished items. */
export class ResponseOutput {
  readonly items = new Map<number, JsonObject>()
  readonly #responseId: string
  #events: JsonObject[] = []
  #sequence = 0
  #nextIndex = 0

  constructor(responseId: string) {
    this.#responseId = responseId
  }

  get responseId(): string {
    return this.#responseId
  }

  /** Items take their places in the order in which they open. */
  takeIndex(): number {
    return this.#nextIndex++
  }

  emit(type: string, fields: JsonObject): void {
    this.#events.push({ type, sequence_number: this.#sequence++, ...fields })
  }

  addItem(index: number, item: JsonObject): void {
    this.emit('response.output_item.added', { output_index: index, item })
  }

  finishItem(index: number, item: JsonObject): void {
    this.items.set(index, item)
    this.emit('response.output_item.done', { output_index: index, item })
  }

  sortedItems(): JsonObject[] {
    return [...this.items].sort(([a], [b]) => a - b).map(([, item]) => item)
  }

  takeEvents(): JsonObject[] {
    const events = this.#events
    this.#events = []
    return events
  }
}

const JOIN_AFTER = 1024

/** Gathers a long text from many small pieces without keeping each of them alive. */
export class GatheredText {
  #text = ''
  #pieces: string[] = []

  add(piece: string): void {
    this.#pieces.push(piece)
    if (this.#pieces.length >= JOIN_AFTER) this.#join()
  }

  toString(): string {
    this.#join()
    return this.#text
  }

  get isEmpty(): boolean {
    return !this.#text && !this.#pieces.length
  }

  #join(): void {
    if (!this.#pieces.length) return
    this.#text += this.#pieces.join('')
    this.#pieces = []
  }
}
