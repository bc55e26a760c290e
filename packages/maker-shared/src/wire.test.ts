/*
 * Sends each message through `encodeMessage` and `decodeMessage` and compares the outcome. A row
 * without a third item expects the message back unchanged; the others give the different form in
 * which it arrives.
 */
import { expect, test } from 'vitest'
import { decodeMessage, EncodedValue, encodeMessage } from './wire'

/**
 * 255 cannot occur in UTF-8, so these bytes would not survive a detour through text.
 */
const bytes = new Uint8Array([0, 255, 7])

test.each<[string, unknown[], unknown[]?]>([
  ['plain values', ['a', 1, null, { b: [true, 'ü€'] }]],
  ['missing arguments', [undefined, 1, undefined]],
  ['nested bytes, also empty ones', [{ image: bytes }, [[new Uint8Array()]], bytes]],
  ['a view of a larger buffer', [new Uint8Array([1, 2, 3, 4]).subarray(1, 3)], [new Uint8Array([2, 3])]],
  ['a Node buffer', [Buffer.from([1, 2])], [new Uint8Array([1, 2])]],
  [
    'values that are JSON already',
    [{ answer: new EncodedValue(Buffer.from('{"path":"ü\\udc80"}')), bytes }],
    [{ answer: { path: 'ü\udc80' }, bytes }],
  ],
  ['a whole buffer', [new Uint8Array([5]).buffer], [new Uint8Array([5])]],
])('%s arrive on the other side', (_, message, expected = message) => {
  expect(decodeMessage(encodeMessage(message))).toEqual(expected)
})
