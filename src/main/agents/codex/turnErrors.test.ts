import { expect, it } from 'vitest'
import { isLastingRefusal } from './appServer/appServerClient'
import { isRefusal } from './turnErrors'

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

it.each([
  ['because your refresh token was already used. Please log out and sign in again.', true],
  ['. Please log out and sign in again.', true],
  // There is a new login already.
  ['because you have since logged out or signed in to another account. Please sign in again.', false],
])('the login is lost when the token could not be refreshed %s %s', (reason, isLost) => {
  expect(isLastingRefusal(`Your access token could not be refreshed ${reason}`)).toBe(isLost)
})
