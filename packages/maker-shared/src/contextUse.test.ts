/*
 * Checks the level and the rounded percentage for a conversation in a given window.
 */
import { expect, test } from 'vitest'
import { assessModelSwitchContext } from './contextUse'

// 79% is a warning below the default of 80 and a danger from 70; 5 is out of range, so the default
// holds.
test.each([
  [0, 100_000, undefined, 'ok', 0],
  [150_000, 100_000, undefined, 'overflow', 150],
  [59_000, 100_000, undefined, 'ok', 59],
  [79_000, 100_000, undefined, 'warn', 79],
  [79_000, 100_000, 70, 'danger', 79],
  [79_000, 100_000, 5, 'warn', 79],
])('%i tokens in a window of %i', (contextTokens, targetContextWindow, threshold, level, projectedPct) => {
  const conversation = { contextTokens, targetContextWindow, ...(threshold && { autoCompactThresholdPct: threshold }) }
  expect(assessModelSwitchContext(conversation)).toEqual({ level, projectedPct })
})
