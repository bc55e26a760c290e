/*
 * Collects the finished items of one stream by their place and hands them out in that order. Their
 * source texts are measured and charged to the budget as they come; the caller reads the items
 * first and then calls finish, which empties the collector and gives all bytes back.
 */
import { isObject } from '../shared/json'
import type { JsonObject, MemoryBudget } from '../types'

const MAX_COMPLETED_OUTPUT_ITEMS = 512
const MAX_COMPLETED_OUTPUT_ITEM_SOURCE_BYTES = 8 * 1024 * 1024

/**
 * Keeps the finished items of a stream for its closing event. Once one had to go the list would be wrong without saying so,
 * so from then on there is none.
 */
export function createOutputCollector(budget?: MemoryBudget) {
  const entries = new Map<number, { item: JsonObject; bytes: number }>()
  let total = 0
  let isFinished = false
  let isOverflown = false

  // Keeps the total and the budget in step; a negative number gives bytes back.
  const account = (bytes: number) => {
    total += bytes
    if (bytes > 0) budget?.charge('retained_collectors', bytes)
    else if (bytes < 0) budget?.release('retained_collectors', -bytes)
  }
  const remove = (index: number) => {
    account(-(entries.get(index)?.bytes ?? 0))
    entries.delete(index)
  }

  return {
    add(index: unknown, item: unknown, source: string): void {
      if (isFinished || !isObject(item) || typeof index !== 'number') return
      const bytes = Buffer.byteLength(source)
      if (bytes > MAX_COMPLETED_OUTPUT_ITEM_SOURCE_BYTES) {
        remove(index)
        isOverflown = true
        return
      }
      // An item sent again replaces the old one, so only the difference counts: 130 bytes after
      // 100 add 30.
      account(bytes - (entries.get(index)?.bytes ?? 0))
      entries.set(index, { item, bytes })
      if (entries.size > MAX_COMPLETED_OUTPUT_ITEMS || total > MAX_COMPLETED_OUTPUT_ITEM_SOURCE_BYTES) {
        // The item with the highest place goes, which need not be the newest.
        remove(Math.max(...entries.keys()))
        isOverflown = true
      }
    },
    items: (): JsonObject[] => (isOverflown ? [] : [...entries].sort(([a], [b]) => a - b).map(([, { item }]) => item)),
    finish(): void {
      isFinished = true
      entries.clear()
      account(-total)
    },
  }
}
