/*
 * Turns a flat list of runs into the items that RunList draws, without changing the order of the
 * runs.
 */
import { groupBy } from '@marnu/maker-shared/groupBy'
import type { ScheduleRunRecord } from '@marnu/maker-shared/schedules'

export type RunItem =
  | { readonly kind: 'run'; readonly key: string; readonly run: ScheduleRunRecord }
  | {
      readonly kind: 'session'
      readonly key: string
      readonly sessionId: string
      readonly runs: readonly ScheduleRunRecord[]
    }

/** Runs that went on in one session stand together, at the place of the first of them. */
export function groupRunsBySession(runs: readonly ScheduleRunRecord[]): readonly RunItem[] {
  // Runs without a session also land in one group here, under null, and must not be taken for a
  // session below.
  const bySession = groupBy(runs, ({ sessionId }) => sessionId)
  return runs.flatMap((run): RunItem | [] => {
    const { id, sessionId } = run
    const together = sessionId === null ? [] : (bySession.get(sessionId) ?? [])
    if (sessionId === null || together.length < 2) return { kind: 'run', key: id, run }
    // Only the first run of a session yields the group; the later ones yield nothing. Sessions a,
    // b, a thus become a group of two, then a single run.
    return together[0] === run ? { kind: 'session', key: `session:${sessionId}`, sessionId, runs: together } : []
  })
}
