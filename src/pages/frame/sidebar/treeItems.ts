import type { SessionRow } from '@marnu/maker-shared/sessionRecords'
import type { SessionPhases } from '../../stores/sessions/sessionActivity'
import type { SessionGroup } from './groupSessions'
import { computeSidebarOverflow } from './sidebarOverflow'

/** One line of the list. */
export type TreeItem =
  | { readonly kind: 'group'; readonly key: string; readonly group: SessionGroup; readonly isFolded: boolean }
  | SessionTreeItem
  /** Shows the rest of its group, or puts it away again when nothing is hidden. */
  | { readonly kind: 'more'; readonly key: string; readonly group: SessionGroup; readonly hiddenCount: number }
  /** Begins a session in a project that has none. */
  | { readonly kind: 'begin'; readonly key: string; readonly group: SessionGroup }

interface SessionTreeItem {
  readonly kind: 'session'
  readonly key: string
  readonly group: SessionGroup
  readonly row: SessionRow
  /** Where it stands is told below its title. */
  readonly hasSummary: boolean
}

export interface TreeView {
  readonly foldedGroups: readonly string[]
  /** The groups whose rest the user wants to see. */
  readonly wholeGroups: readonly string[]
  readonly openId: string | null
  readonly phases: SessionPhases
  readonly nowMs: number
  /** The user looks for something: all that is left shows. */
  readonly isFiltered?: boolean
  readonly showsSummaries?: boolean
}

const MIN_VISIBLE = 5
const RECENT_MS = 24 * 60 * 60 * 1000

export function toTreeItems(groups: readonly SessionGroup[], view: TreeView): readonly TreeItem[] {
  return groups.flatMap((group): TreeItem[] => {
    const isFolded = view.foldedGroups.includes(group.key)
    const heading: TreeItem = { kind: 'group', key: group.key, group, isFolded }
    return isFolded ? [heading] : [heading, ...sessionsOf(group, view)]
  })
}

function sessionsOf(group: SessionGroup, view: TreeView): TreeItem[] {
  if (!group.sessions.length) return [{ kind: 'begin', key: `begin:${group.key}`, group }]
  const isWhole = view.wholeGroups.includes(group.key)
  const { visibleEntries, hiddenCount } = computeSidebarOverflow({
    entries: group.sessions,
    minVisibleCount: MIN_VISIBLE,
    recentWindowMs: RECENT_MS,
    nowMs: view.nowMs,
    getActivityMs: ({ updatedAt }) => Date.parse(updatedAt),
    // What the user has pinned is there to be seen.
    showAll:
      isWhole ||
      group.kind === 'pinned' ||
      group.kind === 'all' ||
      group.kind === 'computer' ||
      view.isFiltered === true,
    isActiveEntry: ({ id }) => id === view.openId,
    hasAttentionEntry: ({ id }) => view.phases[id] !== undefined,
  })
  const hasSummary = group.kind === 'pinned' && view.showsSummaries === true
  const sessions = visibleEntries.map((row): TreeItem => ({ kind: 'session', key: row.id, group, row, hasSummary }))
  return hiddenCount || isWhole
    ? [...sessions, { kind: 'more', key: `more:${group.key}`, group, hiddenCount }]
    : sessions
}
