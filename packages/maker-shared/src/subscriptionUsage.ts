// A subscription allows so much work in a stretch of time. What the agents' programs tell of it, in one form for all.

export interface UsageWindow {
  /** The same in every report. */
  readonly id: string
  readonly usedPercent: number
  readonly minutes?: number
  readonly resetsAtMs?: number
  /** It counts for these models only, named as the service does. */
  readonly models?: string
  /** The work of these models counts here and in no other window. */
  readonly isSeparate?: true
}

export interface SubscriptionUsage {
  readonly windows: readonly UsageWindow[]
  readonly updatedAtMs: number
}

const USUAL_MINUTES = 300

/** Those that have not begun anew since they were reported. */
export const currentWindows = ({ windows, updatedAtMs }: SubscriptionUsage, now: number): readonly UsageWindow[] =>
  windows.filter(({ resetsAtMs, minutes = USUAL_MINUTES }) => (resetsAtMs ?? updatedAtMs + minutes * 60_000) > now)

const plain = (name: string) => name.toLowerCase().replace(/[^a-z0-9]/g, '')

/** What limits the work with a model, the tightest first. */
export function windowsOfModel(usage: SubscriptionUsage, model: string, now: number): readonly UsageWindow[] {
  const wanted = plain(model)
  const fitting = currentWindows(usage, now).filter(({ models }) => !models || wanted.includes(plain(models)))
  const separate = fitting.flatMap(({ isSeparate, models = '' }) => (isSeparate ? plain(models) : []))
  const closest = separate.sort((a, b) => b.length - a.length)[0]
  const counting = closest ? fitting.filter(({ models = '' }) => plain(models) === closest) : fitting
  return counting.toSorted((a, b) => b.usedPercent - a.usedPercent)
}

export const isUsedUp = ({ usedPercent }: UsageWindow): boolean => usedPercent >= 100

/** When the model can work again: all that stop it have begun anew. Null when nothing does, or nobody knows. */
export function usageLimitEnd(usage: SubscriptionUsage, model: string, now: number): number | null {
  const ends = windowsOfModel(usage, model, now).filter(isUsedUp)
  if (!ends.length || ends.some(({ resetsAtMs }) => !resetsAtMs)) return null
  return Math.max(...ends.map(({ resetsAtMs = 0 }) => resetsAtMs))
}
