import { expect, test } from 'vitest'
import { isInterruptedTurnError } from './interruptedTurn'

test.each([
  [true, { message: '', errorStatus: 529 }],
  [true, { message: 'socket hang up' }],
  [true, { message: 'nothing came', reason: 'empty-response', errorStatus: 400 }],
  [false, { message: 'overloaded', errorStatus: 429 }],
  [false, { message: '', errorStatus: 503, sdkError: 'rate_limit' }],
  [false, { message: 'ECONNRESET', reason: 'tool_use_loop_detected' }],
  [false, { message: 'no such model', errorStatus: 500 }],
])('interrupted %s: %j', (isInterrupted, error) => {
  expect(isInterruptedTurnError(error)).toBe(isInterrupted)
})
