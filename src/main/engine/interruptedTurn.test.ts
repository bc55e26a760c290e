/*
 * Pins down which turn errors count as an interruption, by running one table of error objects
 * through `isInterruptedTurnError`; each row puts the expected verdict first.
 */
import { expect, test } from 'vitest'
import { isInterruptedTurnError } from './interruptedTurn'

// No single field decides: status 500 counts with "Internal server error" but not with "no such
// model", and `rate_limit` outweighs a 503. "5030 tokens" guards against finding 503 inside a
// longer number.
test.each([
  [true, { message: '', errorStatus: 529 }],
  [true, { message: 'socket hang up' }],
  [true, { message: 'nothing came', reason: 'empty-response', errorStatus: 400 }],
  [true, { message: 'API Error: Connection refused — a firewall or proxy may be blocking it (ECONNREFUSED)' }],
  [true, { message: 'terminated: other side closed (UND_ERR_SOCKET)' }],
  [true, { message: 'getaddrinfo ENOTFOUND api.example.com' }],
  [true, { message: 'stream disconnected before completion: network error', sdkError: 'responseStreamDisconnected' }],
  [true, { message: 'Connection failed: error sending request', sdkError: 'httpConnectionFailed' }],
  [true, { message: 'API Error: 500 Internal server error.', errorStatus: 500 }],
  [true, { message: 'exceeded retry limit, last status: 503 Service Temporarily Unavailable' }],
  [true, { message: "The model's availability is currently degraded." }],
  [false, { message: 'The limit is 5030 tokens' }],
  [false, { message: 'overloaded', errorStatus: 429 }],
  [false, { message: '', errorStatus: 503, sdkError: 'rate_limit' }],
  [false, { message: 'ECONNRESET', reason: 'tool_use_loop_detected' }],
  [false, { message: 'no such model', errorStatus: 500 }],
])('interrupted %s: %j', (isInterrupted, error) => {
  // `toBe` compares strictly, so a merely truthy or undefined result fails too.
  expect(isInterruptedTurnError(error)).toBe(isInterrupted)
})
