/*
 * Checks the order and the grouping that groupRunsBySession gives.
 */
import type { ScheduleRunRecord } from '@marnu/maker-shared/schedules'
import { expect, test } from 'vitest'
import { groupRunsBySession } from './groupRuns'

test('runs of one session stand together at the place of the first, the others by themselves', () => {
  // Each text is taken apart by character: "1a" is run 1 in session a, while "4" has no second
  // character and gets null.
  const runs = ['1a', '2b', '3a', '4', '5c', '6'].map(([id, sessionId = null]) => ({ id, sessionId }))
  const groups = groupRunsBySession(runs as unknown as ScheduleRunRecord[])
  expect(groups.map((item) => (item.kind === 'run' ? item.run.id : item.runs.map(({ id }) => id)))).toEqual([
    ['1', '3'],
    '2',
    '4',
    '5',
    '6',
  ])
})
