/** Which messages were taken already. Platforms send again what they think nobody has received. */
export function createRecentIds(capacity = 2000) {
  const known = new Set<string>()
  return {
    has: (id: string): boolean => known.has(id),
    /** False for one that came before. */
    add(id: string): boolean {
      if (known.has(id)) return false
      known.add(id)
      const [oldest] = known
      if (known.size > capacity && oldest !== undefined) known.delete(oldest)
      return true
    },
    /** It was not kept after all, and may come again. */
    forget: (id: string) => void known.delete(id),
  }
}
