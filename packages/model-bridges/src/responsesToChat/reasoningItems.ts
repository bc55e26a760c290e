/*
 * Turns reasoning deltas into the events and items of a Responses stream. The first delta opens an
 * item, later ones extend it, and close sends the done events with the full text. The caller must
 * close the item when the reasoning ends, since nothing here does so for readable text on its own.
 */
import { itemId } from '../shared/itemIds'
import { GatheredText, type ResponseOutput, summaryText, type TextPlace } from '../shared/responseOutput'
import { READABLE_REASONING } from './keepsakes'

/**
 * An item under way: where its events belong, and the text so far.
 */
interface ReasoningItem {
  readonly place: TextPlace
  readonly text: GatheredText
}

/** What the model thought, shown as summaries. One item is open at most. */
export class ReasoningItems {
  readonly #output: ResponseOutput
  readonly #isSigned: boolean
  #open: ReasoningItem | undefined

  constructor(output: ResponseOutput, isSigned: boolean) {
    this.#output = output
    this.#isSigned = isSigned
  }

  add(delta: string): void {
    const item = this.#open ?? this.#start()
    item.text.add(delta)
    this.#output.emitDelta('response.reasoning_summary_text.delta', item.place, delta)
  }

  close(): void {
    const item = this.#open
    if (!item) return
    // Cleared first, so a second close does nothing and the next delta starts a new item.
    this.#open = undefined
    const text = item.text.toString()
    const part = summaryText(text)
    this.#output.emit('response.reasoning_summary_text.done', { ...item.place, text })
    this.#output.emit('response.reasoning_summary_part.done', { ...item.place, part })
    // The marker goes on the finished item only, and only when the output is signed.
    const signed = this.#isSigned ? { encrypted_content: READABLE_REASONING } : {}
    const { output_index: index, item_id: id } = item.place
    this.#output.finishItem(index, { id, type: 'reasoning', summary: [part], ...signed })
  }

  /** An item that shows nothing and that only its own service can read again. */
  addEncrypted(content: string): void {
    // Ends the readable item first, so its done events come before this item opens.
    this.close()
    const index = this.#output.takeIndex()
    const item = { id: itemId('rs', this.#output.responseId, index), type: 'reasoning', summary: [] }
    this.#output.addItem(index, item)
    this.#output.finishItem(index, { ...item, encrypted_content: content })
  }

  #start(): ReasoningItem {
    const outputIndex = this.#output.takeIndex()
    const id = itemId('rs', this.#output.responseId, outputIndex)
    const place = { item_id: id, output_index: outputIndex, summary_index: 0 }
    const item = { place, text: new GatheredText() }
    this.#open = item
    // The item must be announced before its part, and the part before the first delta.
    this.#output.addItem(outputIndex, { id, type: 'reasoning', status: 'in_progress', summary: [] })
    this.#output.emit('response.reasoning_summary_part.added', { ...item.place, part: summaryText('') })
    return item
  }
}
