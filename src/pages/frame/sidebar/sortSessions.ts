import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { SessionPhase, SessionPhases } from '../../stores/sessions/sessionActivity'
import type { SortMode } from './sidebarView'

/** What most wants to be seen comes first. */
export const BY_URGENCY: readonly SessionPhase[] = ['needs-interaction', 'error', 'running', 'completed', 'background']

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
    return phase ? BY_URGENCY.indexOf(phase) : BY_URGENCY.length
  }
  return rows.toSorted((a, b) => rankOf(a) - rankOf(b))
}
