/*
 * Checks which usage windows count for a model, in which order, and when a model that is used up
 * can work again. All cases share a fixed NOW, so expiry doesn't depend on the real clock.
 */
import { expect, test } from 'vitest'
import { type UsageWindow, usageLimitEnd, windowsOfModel } from './subscriptionUsage'

const NOW = 1_000_000
const window = (id: string, usedPercent: number, more: Partial<UsageWindow> = {}): UsageWindow => ({
  id,
  usedPercent,
  resetsAtMs: NOW + 5,
  ...more,
})
const limits = (windows: readonly UsageWindow[], model: string) =>
  windowsOfModel({ windows, updatedAtMs: NOW }, model, NOW).map(({ id }) => id)

test('the limits of a model are the general ones and its own, the tightest first', () => {
  // "old" resets exactly at NOW, which no longer counts as current, so it is missing below despite
  // its 99 percent.
  const windows = [window('day', 10), window('opus', 50, { models: 'Opus' }), window('old', 99, { resetsAtMs: NOW })]
  expect(limits(windows, 'claude-opus-5-6')).toEqual(['opus', 'day'])
  expect(limits(windows, 'claude-sonnet-5')).toEqual(['day'])
})

test('a model with limits apart has no others, and the closest name counts', () => {
  const apart = (models: string) => ({ models, isSeparate: true }) as const
  const windows = [
    window('general', 100),
    window('short', 2, apart('GPT-5.3')),
    window('long', 1, apart('GPT-5.3-Codex-Spark')),
  ]
  // Both separate names are contained in this model's; the longer one wins, and even the exhausted
  // general window is left out.
  expect(limits(windows, 'gpt-5.3-codex-spark')).toEqual(['long'])
  expect(limits(windows, 'gpt-6')).toEqual(['general'])
})

test('work can go on when everything that stops it has begun anew', () => {
  const usage = { updatedAtMs: NOW, windows: [window('day', 100), window('week', 100, { resetsAtMs: NOW + 9 })] }
  expect(usageLimitEnd(usage, 'any', NOW)).toBe(NOW + 9)
  expect(usageLimitEnd({ ...usage, windows: [window('day', 99)] }, 'any', NOW)).toBe(null)
  // Without a reset time the window still counts as current for its usual length, but its end is
  // unknown, hence null.
  expect(
    usageLimitEnd({ ...usage, windows: [window('day', 100, { resetsAtMs: undefined } as never)] }, 'any', NOW),
  ).toBe(null)
})
