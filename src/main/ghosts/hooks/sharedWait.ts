import { steadyNow } from '../../foundation/clock'

/** A message of the user waits so long for all plug-ins together, their start included. */
const WAIT_LIMIT_MS = 10_000
/** Then the user reads for whom. */
const TELL_AFTER_MS = 1_000

export type SharedWait = ReturnType<typeof createSharedWait>

/** The time that several may take one after the other. One that hangs leaves the others theirs. */
export function createSharedWait(tell: (who: string) => void = () => {}, limitMs = WAIT_LIMIT_MS) {
  const endsAt = steadyNow() + limitMs
  return {
    /** Does the work with its share of the time that is left. So many come after it. */
    async share<T>(who: string, others: number, work: (limitMs: number) => Promise<T>): Promise<T> {
      const telling = setTimeout(tell, TELL_AFTER_MS, who)
      try {
        return await work(Math.max(1, Math.ceil((endsAt - steadyNow()) / (others + 1))))
      } finally {
        clearTimeout(telling)
      }
    },
  }
}
