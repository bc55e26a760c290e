import { isObject, isText } from '../shared/json'
import type { JsonObject } from '../types'

/** Which item of the answer an event belongs to. Some services leave the number out that says so. */
export class OutputPlaces {
  readonly #byId = new Map<string, number>()
  #next = 0
  /** The item that pieces without any name go on with. */
  #open: number | undefined

  /** Nothing for an event that belongs to no item. */
  of({ type, output_index: told, item_id: itemId, item }: JsonObject): number | undefined {
    if (typeof told === 'number') {
      if (isObject(item)) this.#remember([item.id, item.call_id], told, type)
      return told
    }
    if (!/\.(added|delta|done)$/.test(String(type))) return undefined
    const ids = [itemId, ...(isObject(item) ? [item.id, item.call_id] : [])]
    const known = ids.map((id) => this.#byId.get(String(id))).find((index) => index !== undefined)
    const isNew = type === 'response.output_item.added' || this.#open === undefined
    const index = known ?? (isNew ? this.#next : this.#open) ?? 0
    this.#remember(ids, index, type)
    return index
  }

  #remember(ids: readonly unknown[], index: number, type: unknown): void {
    for (const id of ids) if (isText(id)) this.#byId.set(id, index)
    this.#next = Math.max(this.#next, index + 1)
    this.#open = type === 'response.output_item.done' ? undefined : index
  }
}
