import type { MemoryBudget } from '@marnu/model-bridges/types'
import { MAX_RETAINED_BYTES } from './limits'

/** What the repairs of one answer may keep in memory. A stream that wants more ends with an error. */
export function createMemoryBudget(limit = MAX_RETAINED_BYTES): MemoryBudget {
  let used = 0
  const charge = (bytes: number) => {
    if (used + bytes > limit) throw new Error('the answer holds back more than can be kept')
    used += bytes
  }
  const release = (bytes: number) => {
    used -= bytes
  }
  return {
    charge: (_kind, bytes) => charge(bytes),
    release: (_kind, bytes) => release(bytes),
    reserve(_kind, bytes) {
      charge(bytes)
      return { commit() {}, cancel: () => release(bytes) }
    },
  }
}
