import { itemId } from '../shared/itemIds'
import type { JsonObject } from '../types'
import { GatheredText, type ResponseOutput } from './output'

interface ReasoningItem {
  readonly outputIndex: number
  readonly itemId: string
  readonly text: GatheredText
}

/** What the model thought, shown as summaries. One item is open at most. */
export class ReasoningItems {
  readonly #output: ResponseOutput
  #open: ReasoningItem | undefined

  constructor(output: ResponseOutput) {
    this.#output = output
  }

  add(delta: string): void {
    const item = this.#open ?? this.#start()
    item.text.add(delta)
    this.#output.emit('response.reasoning_summary_text.delta', { ...place(item), delta })
  }

  close(): void {
    const item = this.#open
    if (!item) return
    this.#open = undefined
    const text = item.text.toString()
    const part = summaryText(text)
    this.#output.emit('response.reasoning_summary_text.done', { ...place(item), text })
    this.#output.emit('response.reasoning_summary_part.done', { ...place(item), part })
    this.#output.finishItem(item.outputIndex, { id: item.itemId, type: 'reasoning', summary: [part] })
  }

  /** An item that shows nothing and that only its own service can read again. */
  addEncrypted(content: string): void {
    this.close()
    const index = this.#output.takeIndex()
    const item = { id: itemId('rs', this.#output.responseId, index), type: 'reasoning', summary: [] }
    this.#output.addItem(index, item)
    this.#output.finishItem(index, { ...item, encrypted_content: content })
  }

  #start(): ReasoningItem {
    const outputIndex = this.#output.takeIndex()
    const id = itemId('rs', this.#output.responseId, outputIndex)
    const item = { outputIndex, itemId: id, text: new GatheredText() }
    this.#open = item
    this.#output.addItem(outputIndex, { id, type: 'reasoning', status: 'in_progress', summary: [] })
    this.#output.emit('response.reasoning_summary_part.added', { ...place(item), part: summaryText('') })
    return item
  }
}

const place = (item: ReasoningItem) => ({ item_id: item.itemId, output_index: item.outputIndex, summary_index: 0 })
const summaryText = (text: string): JsonObject => ({ type: 'summary_text', text })
