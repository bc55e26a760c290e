/*
 * Checks which text a failure leads to, with one code and one message per row. Only 'app-exit' is
 * found by its code alone; the other rows go through the word patterns, which search the code and
 * the message together. Many rows fit several patterns, so they also hold the order of that list
 * in place.
 */
import { expect, test } from 'vitest'
import { adviceFor } from './turnFailures'

// The words of Claude Code for what a provider answers, and the host's own codes.
test.each([
  ['signIn', 'Not logged in · Please run /login', 'authentication_failed'],
  ['providerOut', 'API Error: 400 "Mine" is switched off in the settings. Switch it on.', 'unknown'],
  ['sharePaused', 'API Error: 400 "Ours · Ada" is paused: its owner has done that. Ask them.', 'unknown'],
  ['noModel', 'no model is chosen', 'SEND_FAILED'],
  ['wrongAddress', 'API Error: 400 no model API (HTTP 404); check the address of the provider', 'unknown'],
  ['refused', 'API Error: 403 Your account may not use this model', 'authentication_failed'],
  ['noCredit', 'Credit balance is too low', 'billing_error'],
  ['modelMissing', "There's an issue with the selected model (x). It may not exist.", 'model_not_found'],
  ['contextFull', 'Prompt is too long · the request is ~250000 tokens (limit 200000)', 'invalid_request'],
  ['tooLarge', 'Request too large (max 32MB). Accumulated images pushed it over the limit.', 'invalid_request'],
  ['usageLimit', "API Error: Request rejected (429) · This would exceed your account's rate limit", 'rate_limit'],
  ['providerFault', 'API Error: 500 Internal server error. Check your gateway (127.0.0.1:38472).', 'server_error'],
  ['notUnderstood', 'API Error: 400 messages: invalid', 'unknown'],
  ['network', 'connect ECONNREFUSED 127.0.0.1:443', 'LAZY_CREATE_FAILED'],
  ['network', 'workspace routing discovery failed', 'unknown'],
  ['notStarted', 'spawn EACCES', 'LAZY_CREATE_FAILED'],
  ['closed', 'The app was closed before this turn had finished.', 'app-exit'],
  ['programMissing', 'the program could not be fetched: fetch failed', 'LAZY_CREATE_FAILED'],
  ['signIn', 'Nobody is signed in to "xAI".', 'SEND_FAILED'],
  ['messageTooLong', 'The message is too long. Save its text as a file and attach that instead.', 'SEND_FAILED'],
  ['attachmentGone', 'An attachment has no file on this computer. Remove it or attach it again.', 'SEND_FAILED'],
  ['movedAway', 'This session goes on on another computer.', 'SEND_FAILED'],
  ['queueFull', 'Too many messages are waiting in this session.', 'SEND_FAILED'],
  ['diskFull', 'database or disk is full', 'SEND_FAILED'],
  ['skillCommand', 'Shell command permission check failed for pattern "!`curl x`"', 'skill_command_refused'],
  ['general', 'Something new', 'unknown'],
])('%s is what the user reads for "%s"', (text, message, code) => {
  // Moving a pattern can break a row: 'connect ECONNREFUSED' with LAZY_CREATE_FAILED has to reach
  // the network pattern before the one for a failed start, while 'spawn EACCES' with the same code
  // fits only the latter. Likewise the 403 row carries 'authentication_failed' and would read as a
  // missing sign-in if that pattern came first, and the wrong address also contains a 404.
  expect(adviceFor({ message, codes: [code] }).textKey).toBe(`chat.error.${text}`)
})
