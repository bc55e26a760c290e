/*
 * Tells whether a move to a model with a smaller known window needs a new conversation, because
 * the tokens in use no longer fit there.
 */
import { fitsWindow } from '@marnu/maker-shared/contextUse'

/** A window of zero is one that nobody knows. */
export function shouldRebuildForModelWindowSwitch(change: {
  readonly currentContextWindow: number
  readonly targetContextWindow: number
  readonly contextTokens: number
}): boolean {
  const { currentContextWindow, targetContextWindow, contextTokens } = change
  if (!(targetContextWindow > 0 && targetContextWindow < currentContextWindow)) return false
  return !fitsWindow(contextTokens, targetContextWindow)
}
