/*
 * Checks which lines toTreeItems gives for one group of nine sessions, folded or not. The lines
 * are written as one text: the key of each heading and session, and for the line of the rest a
 * plus with the number it hides. Every case lays its own part of the view over a common base.
 */
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { expect, test } from 'vitest'
import type { SessionGroup } from './groupSessions'
import { type TreeView, toTreeItems } from './treeItems'

const hour = 60 * 60 * 1000
const nowMs = 1000 * hour

/** A session every five hours: the newest five are within a day, the sixth is not. */
const group = (key: string, count: number, more: Partial<SessionGroup> = {}): SessionGroup => ({
  key,
  kind: 'project',
  directory: key,
  name: key,
  isPinned: false,
  sessions: Array.from(
    { length: count },
    (_, index) => ({ id: `${key}${index}`, updatedAt: new Date(nowMs - index * 5 * hour).toISOString() }) as SessionRow,
  ),
  ...more,
})

// In the last case the clock of the view stands 15 hours earlier: a7, updated 35 hours before
// nowMs, is then 20 hours old and shows, while a8 is 25 hours old and stays hidden.
test.each<[string, Partial<TreeView>, string]>([
  ['the newest and a way to the others', {}, 'a a0 a1 a2 a3 a4 +4'],
  ['what wants to be seen, however old', { phases: { a7: 'error' } }, 'a a0 a1 a2 a3 a4 a7 +3'],
  ['everything when the open session is an old one', { openId: 'a8' }, 'a a0 a1 a2 a3 a4 a5 a6 a7 a8'],
  ['everything on demand, and a way back', { wholeGroups: ['a'] }, 'a a0 a1 a2 a3 a4 a5 a6 a7 a8 +0'],
  ['the heading alone when folded', { foldedGroups: ['a'], openId: 'a8' }, 'a'],
  ['all that were active of late', { nowMs: nowMs - 15 * hour }, 'a a0 a1 a2 a3 a4 a5 a6 a7 +1'],
])('a group shows %s', (_, view, lines) => {
  const items = toTreeItems([group('a', 9)], {
    foldedGroups: [],
    wholeGroups: [],
    openId: null,
    phases: {},
    nowMs,
    ...view,
  })
  expect(items.map((item) => (item.kind === 'more' ? `+${item.hiddenCount}` : item.key)).join(' ')).toBe(lines)
})
