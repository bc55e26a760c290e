// How full the context window of an agent is, and from when on that matters.

/** Agents summarize their context by themselves at this part of the window, in percent, unless the user wants another. */
export const DEFAULT_AUTO_COMPACT_PCT = 80
export const MIN_AUTO_COMPACT_PCT = 50
export const MAX_AUTO_COMPACT_PCT = 95

const WARN_RATIO = 0.6

export interface ModelSwitchContextAssessment {
  readonly level: 'ok' | 'warn' | 'danger' | 'overflow'
  /** In percent of the window. */
  readonly projectedPct: number
}

/** How much of a context window a conversation fills, or would fill after a change of the model. */
export function assessModelSwitchContext(conversation: {
  readonly contextTokens: number
  readonly targetContextWindow?: number | null
  readonly autoCompactThresholdPct?: number
}): ModelSwitchContextAssessment {
  const { contextTokens, targetContextWindow, autoCompactThresholdPct } = conversation
  if (!isPositive(contextTokens) || !isPositive(targetContextWindow)) return { level: 'ok', projectedPct: 0 }
  const ratio = contextTokens / targetContextWindow
  const wanted = Math.round(autoCompactThresholdPct ?? Number.NaN)
  const dangerPct = wanted >= MIN_AUTO_COMPACT_PCT && wanted <= MAX_AUTO_COMPACT_PCT ? wanted : DEFAULT_AUTO_COMPACT_PCT
  const level = ratio >= 1 ? 'overflow' : ratio >= dangerPct / 100 ? 'danger' : ratio >= WARN_RATIO ? 'warn' : 'ok'
  return { level, projectedPct: Math.round(ratio * 100) }
}

/** From this part of a smaller context window on, in percent, a conversation does not go on in it as it is. */
const MODEL_WINDOW_SWITCH_FORCE_REBUILD_PCT = 90

export function fitsWindow(contextTokens: number, targetContextWindow: number): boolean {
  const autoCompactThresholdPct = MODEL_WINDOW_SWITCH_FORCE_REBUILD_PCT
  const { level } = assessModelSwitchContext({ contextTokens, targetContextWindow, autoCompactThresholdPct })
  return level !== 'danger' && level !== 'overflow'
}

const isPositive = (value: number | null | undefined): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0
