/**
 * Derives the kind of a window and a name for it from the query of its address. The parameters are
 * asked in a fixed order and the first match wins, so "sidebarWindow=1&ghostPanelWindow=g" is a
 * sidebar.
 */
export interface WindowEntry {
  readonly entry: string
  readonly windowKind: 'main' | 'sidebar' | 'ghost-panel' | 'secondary' | 'utility'
  readonly appVersion: string | undefined
}

/** What kind of window this page is, from the query of its address. */
export function resolveWindowEntry(address: string, appVersion?: string): WindowEntry {
  // An address that can't be parsed gives an empty query, and so the main window instead of an
  // exception.
  const query = URL.canParse(address) ? new URL(address).searchParams : new URLSearchParams()
  const view = query.get('view')
  if (query.get('sidebarWindow') === '1') return { entry: 'sidebar-window', windowKind: 'sidebar', appVersion }
  if (query.get('ghostPanelWindow')) return { entry: 'ghost-panel', windowKind: 'ghost-panel', appVersion }
  if (query.get('secondaryWindow') === '1') return { entry: 'secondary-window', windowKind: 'secondary', appVersion }
  if (view) return { entry: `view:${view}`, windowKind: 'utility', appVersion }
  return { entry: 'main', windowKind: 'main', appVersion }
}
