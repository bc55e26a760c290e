import type { UsageWindow } from '@marnu/maker-shared/subscriptionUsage'

/** Before so much of a window has passed, its pace says nothing. */
const LEAST_ELAPSED = 0.1

/**
 * How long a limit still lasts when the work goes on as it did since the limit began. Undefined when that is longer than
 * it has to last, or when nobody can say.
 */
export function timeUntilUsedUp({ usedPercent, minutes, resetsAtMs }: UsageWindow, now: number): number | undefined {
  const length = (minutes ?? 0) * 60_000
  const left = (resetsAtMs ?? 0) - now
  if (!length || left <= 0 || left > length || usedPercent <= 0 || usedPercent >= 100) return undefined
  const elapsed = length - left
  if (elapsed / length < LEAST_ELAPSED) return undefined
  const lasts = ((100 - usedPercent) * elapsed) / usedPercent
  return lasts < left ? lasts : undefined
}
