/*
 * Checks when findOtherClaude names a substitute: only if a Claude was chosen, none of its family
 * took part, and another Claude did. A single output token of the chosen family outweighs 900 of
 * another.
 */
import { expect, test } from 'vitest'
import { findOtherClaude } from './modelFamilies'

test.each([
  ['claude-opus-5', { 'claude-haiku-4-5': 900, 'claude-opus-5-20260101': 1 }, undefined],
  ['claude-opus-5[1m]', { 'us.anthropic.claude-opus-5': 1 }, undefined],
  ['anthropic/claude-opus-4.8', { 'claude-opus-4-8': 1 }, undefined],
  ['claude-opus-5', { 'claude-haiku-4-5': 3, 'claude-sonnet-5': 9 }, 'claude-sonnet-5'],
  ['claude-opus-5', { 'glm-5': 9 }, undefined],
  ['gpt-9', { 'claude-sonnet-5': 9 }, undefined],
])('who chose %s and got %j is told of %s', (chosen, tokens, other) => {
  // Zeros suffice here, since the ranking looks at output tokens alone.
  const none = { inputTokens: 0, cacheReadTokens: 0, cacheCreateTokens: 0 }
  const uses = Object.entries(tokens).map(([model, outputTokens]) => ({ model, outputTokens, ...none }))
  expect(findOtherClaude(chosen, uses)).toBe(other)
})
