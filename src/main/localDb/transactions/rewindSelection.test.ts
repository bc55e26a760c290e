/*
 * Checks which rows a rewind selects, by transcript parent and by time, and in which order they
 * come out.
 */
import { expect, test } from 'vitest'
import { selectRewindMessageIds } from './rewindSelection'

/**
 * JSON.stringify leaves out undefined fields, so a row without ids gets '{}'.
 */
const row = (id: string, created_at: number, uuid?: string, transcriptParentUuid?: string) => ({
  id,
  client_id: `c-${id}`,
  created_at,
  agent_meta: JSON.stringify({ uuid, transcriptParentUuid }),
})

test('with a transcript id a rewind follows the transcript, wherever its rows stand', () => {
  const rows = [
    row('grandchild', 1, 'u4', 'u3'),
    row('before', 1, 'u0'),
    row('target', 2, 'u1', 'u0'),
    row('child', 3, 'u3', 'u1'),
    row('other branch', 4, 'u5', 'u0'),
    row('notice', 5),
    row('kept', 6, 'keep', 'u1'),
    row('below kept', 7, 'u6', 'keep'),
    { id: 'unreadable', client_id: 'x', created_at: 8, agent_meta: '{' },
  ]
  const target = { targetMessageUuid: 'u1', targetCreatedAt: 2, targetMessageId: 'target', preserveMessageUuid: 'keep' }
  // The grandchild comes last: the first pass meets it before u3 is reached. The row below the
  // kept one stays, because its parent is never reached.
  expect(selectRewindMessageIds(rows, target)).toEqual(['target', 'child', 'notice', 'unreadable', 'grandchild'])
})

test('of two rows with the time of the target, the one before it stays', () => {
  const rows = [row('a', 5), row('b', 5), row('c', 5)]
  // Ids compare as strings here, so 'a' comes before 'b'.
  expect(selectRewindMessageIds(rows, { targetCreatedAt: 5, targetMessageId: 'b' })).toEqual(['b', 'c'])
  expect(selectRewindMessageIds(rows, { targetCreatedAt: 5 })).toEqual(['a', 'b', 'c'])
})
