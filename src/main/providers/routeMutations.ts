export interface RouteMutations {
  /** One after another for each provider; a failed one doesn't keep the next from its turn. */
  run<T>(providerId: string, work: () => Promise<T>): Promise<T>
  isInProgress(providerId: string): boolean
}

export function createRouteMutations(onDone: (providerId: string) => void): RouteMutations {
  const last = new Map<string, Promise<unknown>>()
  return {
    async run(providerId, work) {
      const earlier = last.get(providerId)
      // Waiting counts as well: nobody may take a route that is about to change.
      const mine = earlier ? earlier.then(work, work) : work()
      last.set(providerId, mine)
      try {
        return await mine
      } finally {
        if (last.get(providerId) === mine) last.delete(providerId)
        onDone(providerId)
      }
    },
    isInProgress: (providerId) => last.has(providerId),
  }
}
