/*
 * Checks with tables of cases which selection an address yields and where the chat goes after a
 * deletion.
 */
import { expect, test } from 'vitest'
import { selectionForPath, sessionAfterDeletion } from './chatSelection'

test.each([
  ['/cc-agent/new', { kind: 'new' }],
  ['/cc-agent/s-1', { kind: 'session', sessionId: 's-1' }],
  ['/cc-agent/orca/s-1', { kind: 'session', sessionId: 's-1' }],
  ['/cc-agent/scheduled', undefined],
  ['/cc-agent/boot', undefined],
  ['/cc-agent/files/s-1', undefined],
  ['/cc-agent', undefined],
  ['/settings/new', undefined],
])('the address %s selects', (path, expected) => {
  expect(selectionForPath(path)).toEqual(expected)
})

// The search goes forward first. With d active at the end and c deleted too, nothing follows, so
// it turns back and finds b.
test.each([
  ['b', ['b', 'c'], 'd'],
  ['d', ['d'], 'c'],
  ['d', ['c', 'd'], 'b'],
  ['a', ['a', 'b', 'c', 'd'], undefined],
])('deleting the active %s with %j leads to %s', (active, deleted, expected) => {
  expect(sessionAfterDeletion(['a', 'b', 'c', 'd'], active, new Set(deleted))).toBe(expected)
})
