/*
 * Turns the plug-ins that have a panel into menu entries for a session. Choosing one either brings
 * up a tab in the sidebar store or asks for the panel through `ghostPanelOpening`, depending on
 * the panel's place.
 */
import type { GhostPages } from '@marnu/maker-shared/ghosts/pages'
import { isRecord } from '@marnu/maker-shared/records'
import { ghostPanelOpening } from '../../common/openGhostPanel'
import { PluginIcon } from '../../common/plugins/PluginIcon'
import { tellFailure } from '../../common/tellFailure'
import { visibleText } from '../../common/visibleText'
import { ghostPages } from '../../stores/ghostPages'
import { useStore } from '../../ui/useStore'
import { sidebarTabs } from './sidebarTabs'

/** An entry for each plug-in that has something to show beside the conversation. */
export function useGhostPanels(sessionId: string) {
  // No entries while the store has no value yet.
  const pages = useStore(ghostPages) ?? []
  return pages.flatMap((ghost) => {
    const { name, panel, iconDataUrl } = ghost
    if (!panel) return []
    return {
      label: visibleText(name),
      icon: <PluginIcon manifest={{ id: ghost.key, name }} iconDataUrl={iconDataUrl} size={14} />,
      onSelect: () =>
        panel.place === 'tab'
          ? openGhostTab(sessionId, ghost)
          : void tellFailure(() => ghostPanelOpening.call(ghost.key)),
    }
  })
}

/** Each plug-in has one tab in a session. */
function openGhostTab(sessionId: string, { key: ghostKey, name }: GhostPages): void {
  // Compared by key, since the name is only for display. Until the session's tabs are loaded
  // nothing is found, and `createTab` then does nothing either.
  const present = sidebarTabs
    .getSessionTabs(sessionId)
    ?.tabs.find(({ kind, state }) => kind === 'ghost' && isRecord(state) && state.ghostKey === ghostKey)
  if (present) sidebarTabs.setActiveTab(sessionId, present.id)
  else sidebarTabs.createTab(sessionId, 'ghost', { ghostKey, name })
}
