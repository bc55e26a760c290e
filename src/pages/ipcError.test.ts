/*
 * Pins down how a failure becomes a code, a text and a message key. The table feeds plain Error
 * messages to the text pattern; the tests after it cover an error that carries a code field, and
 * the choice between namespace, fallback and default key.
 */
import { IpcError } from '@marnu/maker-shared/ipcErrors'
import { expect, test } from 'vitest'
import { extractIpcError, ipcErrorMessageKey } from './ipcError'

// The last row matches at its start, so the unknown code decides and the later NOT_FOUND is never
// looked at.
test.each([
  ['[INVALID_PARAMS] bad input', { code: 'INVALID_PARAMS', message: 'bad input' }],
  ["Error invoking 'x': Error: [NOT_FOUND] gone\nfor good", { code: 'NOT_FOUND', message: 'gone\nfor good' }],
  ['[NOT_FOUND]at once', { code: 'NOT_FOUND', message: 'at once' }],
  ['[NOT_FOUND]', { code: 'NOT_FOUND', message: '' }],
  ['Error: [NOT_FOUND] gone', undefined],
  ['[not_found] gone', undefined],
  ['[NO_SUCH_CODE] then: Error: [NOT_FOUND] gone', undefined],
])('reads the code out of "%s"', (message, expected) => {
  expect(extractIpcError(new Error(message))).toEqual(expected)
})

test('an error with a code field keeps its whole message; a text is no error', () => {
  expect(extractIpcError(new IpcError('PERMISSION_DENIED', 'no'))).toEqual({
    code: 'PERMISSION_DENIED',
    message: '[PERMISSION_DENIED] no',
  })
  expect(extractIpcError('[NOT_FOUND] gone')).toBeUndefined()
})

test('the message key follows namespace and fallback', () => {
  const paused = new Error('[REMOTE_AGENT_SHARE_PAUSED] paused')
  expect(ipcErrorMessageKey(paused, { namespace: 'chat.remoteError' })).toBe(
    'chat.remoteError.REMOTE_AGENT_SHARE_PAUSED',
  )
  // There is no code in '?', so the fallback is returned whole, without a namespace in front.
  expect(ipcErrorMessageKey(new Error('?'), { fallback: 'ipcError.INTERNAL' })).toBe('ipcError.INTERNAL')
  expect(ipcErrorMessageKey(new Error('?'))).toBe('ipcError.unknown')
})
