import { steadyNow } from '../../foundation/clock'

interface Rate {
  readonly burst: number
  readonly refillMs: number
}

/** How often each plug-in may do something: so many at once, and one more after each interval. */
export function createAllowance({ burst, refillMs }: Rate, now: () => number = steadyNow) {
  const buckets = new Map<string, { tokens: number; at: number }>()
  return {
    take(ghostKey: string): boolean {
      const time = now()
      const bucket = buckets.get(ghostKey)
      if (!bucket) {
        buckets.set(ghostKey, { tokens: burst - 1, at: time })
        return true
      }
      const refills = Math.floor((time - bucket.at) / refillMs)
      // What has begun of the next interval counts on, unless nothing was missing.
      bucket.at = bucket.tokens + refills >= burst ? time : bucket.at + refills * refillMs
      bucket.tokens = Math.min(burst, bucket.tokens + refills)
      if (bucket.tokens <= 0) return false
      bucket.tokens--
      return true
    },
  }
}
