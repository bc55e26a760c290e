/*
 * Orders the session rows by the chosen mode and picks the most pressing of several phases, both
 * from one table of ranks. Rows are never sorted in place, so the caller's list stays as it was.
 */
import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { SessionPhase, SessionPhases } from '../../stores/sessions/sessionActivity'
import type { SortMode } from './sidebarView'

/**
 * The smaller number comes first. The type demands a rank for each phase, so a new one can't be
 * forgotten here.
 */
const URGENCY: Readonly<Record<SessionPhase, number>> = {
  'needs-interaction': 0,
  error: 1,
  running: 2,
  completed: 3,
  waiting: 4,
  background: 5,
}
/**
 * Puts a session without a phase behind even `background` with its 5.
 */
const LEAST_URGENT = Number.POSITIVE_INFINITY

/** What most wants to be seen. */
export const mostUrgent = (phases: readonly SessionPhase[]): SessionPhase | undefined =>
  phases.toSorted((a, b) => URGENCY[a] - URGENCY[b])[0]

/** Of rows that come by their activity, the newest first. */
export function sortSidebarSessions(
  rows: readonly SessionRow[],
  sortBy: SortMode,
  phases: SessionPhases,
): readonly SessionRow[] {
  if (sortBy === 'created') return rows.toSorted((a, b) => (a.createdAt < b.createdAt ? 1 : -1))
  if (sortBy === 'activity') return rows
  const rankOf = ({ id }: SessionRow) => {
    const phase = phases[id]
    return phase ? URGENCY[phase] : LEAST_URGENT
  }
  // Equal ranks answer 0 before subtracting, since infinity minus infinity is NaN; such rows keep
  // the order they came in.
  return rows.toSorted((a, b) => (rankOf(a) === rankOf(b) ? 0 : rankOf(a) - rankOf(b)))
}
