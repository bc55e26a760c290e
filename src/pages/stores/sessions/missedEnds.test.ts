/*
 * Plays three lives of a page against one shared `seenUntil` and checks which sessions
 * `reportMissedEnds` names in each. `live` feeds it a list that loads and may then change, and
 * each life begins with the time that the one before it left.
 */
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import { expect, test } from 'vitest'
import { Store } from '../../ui/Store'
import { reportMissedEnds } from './missedEnds'

class Kept<Value> extends Store<Value> {
  readonly set = (value: Value) => this.replace(value)
}

test('only ends that no page has seen are reported, and none to who has never been here', () => {
  const seenUntil = new Kept('')
  // Newest first, since `reportMissedEnds` stops at the first row that is not newer than the known
  // time.
  const rowsOf = (ends: Readonly<Record<string, string>>) =>
    Object.entries(ends)
      .map(([id, turnEndedAt]) => ({ id, turnEndedAt, updatedAt: turnEndedAt }) as SessionRow)
      .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1))

  /** One life of the page: what it finds, and what ends before its eyes. */
  const live = (found: Readonly<Record<string, string>>, ...later: readonly Readonly<Record<string, string>>[]) => {
    const missed: string[] = []
    // Not loaded yet, so the look at the start returns early and the first loaded list still
    // counts as the first look.
    const list = new Kept<{ rows: readonly SessionRow[]; isLoaded: boolean }>({ rows: [], isLoaded: false })
    const stop = reportMissedEnds({ list, seenUntil, onMissed: (id) => missed.push(id) })
    for (const ends of [found, ...later]) list.set({ rows: rowsOf(ends), isLoaded: true })
    stop()
    return missed
  }

  expect(live({ old: '2026-01-01' }, { old: '2026-01-01', seen: '2026-01-02' })).toEqual([])
  // The life before moved the known time to 2026-01-02, so only `night` lies after it.
  expect(live({ old: '2026-01-01', seen: '2026-01-02', night: '2026-01-03' })).toEqual(['night'])
  expect(live({ night: '2026-01-03' })).toEqual([])
})
