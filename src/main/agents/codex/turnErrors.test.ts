import { expect, it } from 'vitest'
import { isLastingRefusal } from './appServer/appServerClient'
import { isRefusal, turnError } from './turnErrors'

it.each([
  { url: 'http://gateway/v1/responses', status: 404, isRefused: true },
  { url: 'http://gateway/v1/responses', status: 429, isRefused: false },
  // Codex then asks without a web socket.
  { url: 'ws://gateway/v1/responses', status: 404, isRefused: false },
])('status $status from $url ends the turn: $isRefused', ({ url, status, isRefused }) => {
  const error = {
    message: 'Reconnecting... 1/5',
    codexErrorInfo: { responseStreamDisconnected: { httpStatusCode: status } },
    additionalDetails: `unexpected status ${status}: no, url: ${url}`,
  }
  expect(isRefusal(error)).toBe(isRefused)
})

it.each<[string, string, string?]>([
  ['{"detail":"The model is not supported with this account."}', 'The model is not supported with this account.'],
  ['{"error":{"message":"Too much.","code":"too_much"}}', 'Too much.', 'too_much'],
  ['{"count":1}', '{"count":1}'],
  [
    'Quota exceeded. Check your plan and billing details.',
    'Quota exceeded. Check your plan and billing details.',
    'billing_error',
  ],
])('tells what the provider says in %s', (message, said, sdkError) => {
  expect(turnError({ message, codexErrorInfo: 'other' })).toEqual({ message: said, ...(sdkError && { sdkError }) })
})

const notRefreshed = 'Your access token could not be refreshed'

it.each([
  [`${notRefreshed} because your refresh token was already used. Please log out and sign in again.`, true],
  [`${notRefreshed}. Please log out and sign in again.`, true],
  [
    'unexpected status 401 Unauthorized: Your authentication token has been revoked. Please try signing in again.',
    true,
  ],
  ['401 Unauthorized; body={"error":{"message":"No.","code":"token_invalidated"}}', true],
  ['401 Unauthorized; body={"error":{"code":"app_session_terminated"}}', true],
  // There is a new login already.
  [`${notRefreshed} because you have since logged out or signed in to another account. Please sign in again.`, false],
  ['required MCP servers failed to initialize: notes: token_revoked', false],
  ['Incorrect API key provided', false],
])('another login is needed after "%s": %s', (reason, isLost) => {
  expect(isLastingRefusal(reason)).toBe(isLost)
})
