export interface SidebarOverflowRequest<Entry> {
  readonly entries: readonly Entry[]
  readonly minVisibleCount: number
  /** Entries that were active so recently stay visible. */
  readonly recentWindowMs: number
  readonly nowMs: number
  readonly getActivityMs: (entry: Entry) => number
  readonly showAll: boolean
  readonly isActiveEntry: (entry: Entry) => boolean
  readonly hasAttentionEntry: (entry: Entry) => boolean
}

export interface SidebarOverflow<Entry> {
  readonly visibleEntries: readonly Entry[]
  readonly hiddenCount: number
}

/** What of a long list shows before the user asks for more. The open entry is never hidden: then all are shown. */
export function computeSidebarOverflow<Entry>(request: SidebarOverflowRequest<Entry>): SidebarOverflow<Entry> {
  const { entries, minVisibleCount, recentWindowMs, nowMs, showAll } = request
  const recentSince = nowMs - Math.max(0, recentWindowMs)
  const isVisible = (entry: Entry, place: number) =>
    place < minVisibleCount || request.getActivityMs(entry) >= recentSince || request.hasAttentionEntry(entry)
  const visibleEntries = entries.filter(isVisible)
  const isAllShown = showAll || entries.some((entry, place) => request.isActiveEntry(entry) && !isVisible(entry, place))
  if (isAllShown) return { visibleEntries: entries, hiddenCount: 0 }
  return { visibleEntries, hiddenCount: entries.length - visibleEntries.length }
}
