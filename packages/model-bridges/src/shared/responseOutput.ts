import type { JsonObject } from '../types'

/** Where in the output a piece of text belongs. Messages have contents, reasoning has summaries, calls have neither. */
export interface TextPlace {
  readonly item_id: string
  readonly output_index: number
  readonly content_index?: number
  readonly summary_index?: number
}

/** The output of one response: its events in order, and its finished items. */
export class ResponseOutput {
  readonly items = new Map<number, JsonObject>()
  /** Part of the ids of all items. */
  responseId: string
  #events: JsonObject[] = []
  #sequence = 0
  #nextIndex = 0

  constructor(responseId = '') {
    this.responseId = responseId
  }

  /** Items take their places in the order in which they open. */
  takeIndex(): number {
    return this.#nextIndex++
  }

  emit(type: string, fields: JsonObject): void {
    this.#events.push({ type, sequence_number: this.#sequence++, ...fields })
  }

  /** Nearly all events are deltas, so these are built without a copy of anything. */
  emitDelta(type: string, { item_id, output_index, content_index, summary_index }: TextPlace, delta: string): void {
    const sequence_number = this.#sequence++
    this.#events.push({ type, sequence_number, item_id, output_index, content_index, summary_index, delta })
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

export const outputText = (text: string): JsonObject => ({ type: 'output_text', text, annotations: [] })
export const summaryText = (text: string): JsonObject => ({ type: 'summary_text', text })
