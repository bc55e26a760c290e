/*
 * Checks how error texts of a model are sorted: each one goes through piAssistantErrorOf, and
 * isInterruptedTurnError then judges the result, so the two must agree on the fields that pass
 * between them.
 */
import { expect, it } from 'vitest'
import { isInterruptedTurnError } from '../../engine/interruptedTurn'
import { piAssistantErrorOf } from './errors'

/**
 * The status goes straight before the JSON, so '401 ' brings its own blank and '' leaves a bare
 * body.
 */
const answer = (status: string, type: string, message: string, more = {}) =>
  status + JSON.stringify({ type: 'error', error: { type, message, ...more } })

// Where the last column is {}, only the verdict is checked, as toMatchObject ignores fields that
// aren't named.
it.each([
  [answer('', 'api_error', 'the answer broke off: it ended'), true, { message: 'the answer broke off: it ended' }],
  [answer('', 'overloaded_error', 'Overloaded'), true, { message: 'Overloaded' }],
  ['terminated', true, {}],
  ['Connection error.', true, {}],
  ['503 status code (no body)', true, { errorStatus: 503 }],
  ['Your account was terminated.', false, {}],
  [answer('401 ', 'authentication_error', 'bad key'), false, { message: 'bad key', errorStatus: 401 }],
  [
    answer('429 ', 'rate_limit_error', 'slow down', { resets_at: 4e9 }),
    false,
    { sdkError: 'rate_limit', resetAtMs: 4e12 },
  ],
  [answer('429 ', 'insufficient_quota', 'Pay first.'), false, { sdkError: 'insufficient_quota' }],
  [answer('400 ', 'invalid_request_error', 'prompt is too long'), false, { reason: 'context_overflow' }],
])('tells of "%s" whether it is over soon (%s), and what it is', (text, isPassing, told) => {
  const error = piAssistantErrorOf(text)
  expect(error).toMatchObject(told)
  expect(isInterruptedTurnError(error)).toBe(isPassing)
})
