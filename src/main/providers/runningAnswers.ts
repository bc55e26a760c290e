/** Which providers are answering just now, for whoever would break that off. */
export function createRunningAnswers() {
  const counts = new Map<string, number>()
  return {
    isAnswering: (providerId: string): boolean => counts.has(providerId),
    /** The answer runs until the function that comes back is called, once or more. */
    begin(providerId: string): () => void {
      counts.set(providerId, (counts.get(providerId) ?? 0) + 1)
      let hasEnded = false
      return () => {
        if (hasEnded) return
        hasEnded = true
        const left = (counts.get(providerId) ?? 1) - 1
        if (left) counts.set(providerId, left)
        else counts.delete(providerId)
      }
    },
  }
}
