/*
 * Judges whether a conversation can move to another model's window: only a smaller, known window
 * is weighed, and then by the level that the tokens reach in it.
 */
import { assessModelSwitchContext } from '@marnu/maker-shared/contextUse'
import { MODEL_WINDOW_SWITCH_FORCE_REBUILD_PCT } from './limits'

/** A window of zero is one that nobody knows. */
export function shouldRebuildForModelWindowSwitch(change: {
  readonly currentContextWindow: number
  readonly targetContextWindow: number
  readonly contextTokens: number
}): boolean {
  const { currentContextWindow, targetContextWindow, contextTokens } = change
  // An unknown current window is zero, which no positive target can be smaller than.
  if (!(targetContextWindow > 0 && targetContextWindow < currentContextWindow)) return false
  return !fitsWindow(contextTokens, targetContextWindow)
}

export function fitsWindow(contextTokens: number, targetContextWindow: number): boolean {
  const autoCompactThresholdPct = MODEL_WINDOW_SWITCH_FORCE_REBUILD_PCT
  const { level } = assessModelSwitchContext({ contextTokens, targetContextWindow, autoCompactThresholdPct })
  return level !== 'danger' && level !== 'overflow'
}
