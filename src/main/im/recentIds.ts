import { BoundedMap } from '@marnu/maker-shared/boundedMap'

/** Which messages were taken already. Platforms send again what they think nobody has received. */
export function createRecentIds(capacity = 2000) {
  const known = new BoundedMap<string, true>(capacity)
  return {
    has: (id: string): boolean => known.has(id),
    /** False for one that came before. */
    add: (id: string): boolean => !known.has(id) && Boolean(known.set(id, true)),
    /** It was not kept after all, and may come again. */
    forget: (id: string) => void known.delete(id),
  }
}
