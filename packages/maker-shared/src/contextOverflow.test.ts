/*
 * Runs error texts through hasOutgrownModel and checks which ones call for a new conversation. A
 * request too large per minute matches the wording for size, yet its status 429 must win.
 */
import { expect, test } from 'vitest'
import { hasOutgrownModel } from './contextOverflow'

// As Claude Code, Codex and pi tell what Anthropic and OpenAI answer.
test.each([
  [true, { message: 'Prompt is too long', sdkError: 'invalid_request' }],
  [true, { message: 'Codex ran out of room in the model’s context window.', sdkError: 'context_length_exceeded' }],
  [true, { message: 'API Error: 400 input length and `max_tokens` exceed context limit: 188240 + 21333 > 200000' }],
  [true, { message: '400 This model’s maximum context length is 128000 tokens. However, your messages …' }],
  [true, { message: 'Request too large (max 32MB). Accumulated images pushed it over the limit.' }],
  [false, { message: 'Request too large for gpt-5 on tokens per min (TPM)', errorStatus: 429 }],
  [false, { message: 'API Error: 400 messages: invalid', sdkError: 'invalid_request', errorStatus: 400 }],
  [false, { message: 'overloaded', reason: 'upstream-overload' }],
])('%s: a new conversation helps against %o', (helps, error) => {
  // The code 'invalid_request' stands in a row that helps and in one that doesn't, so there the
  // message decides.
  expect(hasOutgrownModel(error)).toBe(helps)
})
