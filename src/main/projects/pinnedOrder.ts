import type { PinnedMutation } from '@marnu/maker-shared/channels'
import { projectKeyComparisonKey } from '@marnu/maker-shared/projectKeys'

type Order = readonly string[]

/** The order of the pins after a change, whatever other windows have done since the page last heard of it. */
export function applyPinnedMutation(current: Order, mutation: PinnedMutation): Order {
  if (mutation.kind === 'reorder') return rebasePinnedReorder(current, mutation.baseOrder, mutation.order)
  const key = projectKeyComparisonKey(mutation.entryId)
  const others = current.filter((entry) => projectKeyComparisonKey(entry) !== key)
  if (mutation.kind === 'remove') return others
  const [first] = current
  const isFirst = first !== undefined && projectKeyComparisonKey(first) === key
  return [isFirst ? first : mutation.entryId, ...others]
}

/** The wished order with what was added meanwhile in its place, and without what was removed meanwhile. */
export function rebasePinnedReorder(current: Order, base: Order, wished: Order): Order {
  const baseKeys = new Set(base.map(projectKeyComparisonKey))
  const present = new Map<string, string>()
  for (const entry of current) {
    const key = projectKeyComparisonKey(entry)
    if (!present.has(key)) present.set(key, entry)
  }
  const placed = new Map<string, string>()
  for (const entry of wished) {
    const key = projectKeyComparisonKey(entry)
    const isRemoved = baseKeys.has(key) && !present.has(key)
    if (!placed.has(key) && !isRemoved) placed.set(key, present.get(key) ?? entry)
  }
  const order = [...placed.values()]
  for (const [place, [key, entry]] of [...present].entries()) {
    if (!baseKeys.has(key) && !placed.has(key)) order.splice(Math.min(place, order.length), 0, entry)
  }
  return order
}
