/*
 * Builds the assistant message of a response from deltas of text and refusal, and emits its events
 * through the ResponseOutput it is given. Nothing is opened before the first delta, which takes an
 * output index, adds the item and opens a content part. finish closes the parts and then the item.
 * Annotations are gathered on the side and appear only in the finished text part.
 */
import { itemId } from '../shared/itemIds'
import { isObject, isText, numberOr, objectsOf } from '../shared/json'
import { GatheredText, type ResponseOutput, type TextPlace } from '../shared/responseOutput'
import type { JsonObject } from '../types'

interface Part {
  readonly kind: 'output_text' | 'refusal'
  readonly place: TextPlace
  readonly text: GatheredText
}

/** The one message of an answer, with its text and a refusal. */
export class MessageItem {
  readonly #output: ResponseOutput
  readonly #parts: Part[] = []
  readonly #annotations = new Map<string, JsonObject>()
  /**
   * -1 means that no item has been opened; the index and the id are set together with the first
   * part.
   */
  #outputIndex = -1
  #itemId = ''

  constructor(output: ResponseOutput) {
    this.#output = output
  }

  get outputIndex(): number {
    return this.#outputIndex
  }

  addText(delta: string): void {
    this.#add('output_text', delta, 'response.output_text.delta')
  }

  addRefusal(delta: string): void {
    this.#add('refusal', delta, 'response.refusal.delta')
  }

  annotate(annotations: readonly JsonObject[]): void {
    // The JSON text is the key, so a citation that the upstream repeats is kept once, at its first
    // place.
    for (const annotation of annotations) this.#annotations.set(JSON.stringify(annotation), annotation)
  }

  finish(status: 'completed' | 'incomplete'): void {
    // An answer without text or refusal gets no message item and uses up no index, even if
    // annotations came.
    if (this.#outputIndex < 0) return
    // The parts have to send their done events before the item that holds them is finished.
    const content = this.#parts.map((part) => this.#finishPart(part))
    const item = { id: this.#itemId, type: 'message', status, role: 'assistant', content }
    this.#output.finishItem(this.#outputIndex, item)
  }

  #add(kind: Part['kind'], delta: string, event: string): void {
    // There is at most one part of each kind: text, refusal, text gives parts 0 and 1, and the
    // last text joins part 0.
    const part = this.#parts.find((one) => one.kind === kind) ?? this.#openPart(kind)
    part.text.add(delta)
    this.#output.emitDelta(event, part.place, delta)
  }

  #openPart(kind: Part['kind']): Part {
    if (this.#outputIndex < 0) {
      // Taken only now, so the message stands behind items that took their index earlier. The id
      // is made from the index and needs it first.
      this.#outputIndex = this.#output.takeIndex()
      this.#itemId = itemId('msg', this.#output.responseId, this.#outputIndex)
      const item = { id: this.#itemId, type: 'message', status: 'in_progress', role: 'assistant', content: [] }
      this.#output.addItem(this.#outputIndex, item)
    }
    // The length before the push is the new part's index: 0 for the first, 1 for the second.
    const place = { item_id: this.#itemId, output_index: this.#outputIndex, content_index: this.#parts.length }
    const part = { kind, place, text: new GatheredText() }
    this.#parts.push(part)
    const empty = kind === 'refusal' ? { type: kind, refusal: '' } : { type: kind, text: '', annotations: [] }
    // Has to go out before the part's first delta, which #add emits after this method returns.
    this.#output.emit('response.content_part.added', { ...part.place, part: empty })
    return part
  }

  #finishPart(part: Part): JsonObject {
    const text = part.text.toString()
    if (part.kind === 'refusal') {
      const whole = { type: 'refusal', refusal: text }
      this.#output.emit('response.refusal.done', { ...part.place, refusal: text })
      this.#output.emit('response.content_part.done', { ...part.place, part: whole })
      return whole
    }
    // The same object goes into the done event and into the finished item, so the two can't
    // differ.
    const whole = { type: 'output_text', text, annotations: [...this.#annotations.values()] }
    this.#output.emit('response.output_text.done', { ...part.place, text })
    this.#output.emit('response.content_part.done', { ...part.place, part: whole })
    return whole
  }
}

export function annotationsFrom(annotations: unknown): JsonObject[] {
  return objectsOf(annotations).flatMap((annotation) => {
    // The citation's fields may be nested under `url_citation` or stand on the annotation itself.
    const citation = isObject(annotation.url_citation) ? annotation.url_citation : annotation
    if (!isText(citation.url)) return []
    const title = typeof citation.title === 'string' ? { title: citation.title } : {}
    // A missing position becomes 0, whereas a missing title is left out and a citation without an
    // address is dropped.
    const range = { start_index: numberOr(citation.start_index, 0), end_index: numberOr(citation.end_index, 0) }
    return [{ type: 'url_citation', url: citation.url, ...title, ...range }]
  })
}
