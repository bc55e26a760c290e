/*
 * Keeps the agents' tabs in memory, one list per session, and offers them through the same keeper
 * interface as the sidebar's tabs. Lists are replaced and never changed in place. Every way of
 * closing runs through `remove`, which updates the list, drops the tab's names and then tells the
 * listeners.
 */
import { MAX_SIDEBAR_TABS, type SidebarTab, type SidebarTabs } from '@marnu/maker-shared/sidebarTabs'
import { Listeners } from '../../foundation/listeners'
import type { Logger } from '../../foundation/types'
import type { SidebarTabKeeper } from '../../sidebarTabs'
import { TabRegistry } from './tabNames'

const NONE: SidebarTabs = { tabs: [], activeTabId: null }

/** The tabs that agents have in the browser with its own window. They live as long as that; the user's own aren't among them. */
export function createManagedTabs(log: Logger) {
  const sessions = new Map<string, SidebarTabs>()
  const registries = new Map<string, TabRegistry>()
  const closed = new Listeners<[SidebarTab, string]>('closed tab', log)
  // Asking about an unknown session stores nothing, so a mere look doesn't affect `isEmpty`.
  const of = (sessionId: string) => sessions.get(sessionId) ?? NONE

  function remove(sessionId: string, isGone: (tab: SidebarTab) => boolean): void {
    const { tabs, activeTabId } = of(sessionId)
    const rest = tabs.filter((tab) => !isGone(tab))
    // A session without tabs loses its entry, because `isEmpty` counts entries and not tabs.
    if (rest.length === 0) sessions.delete(sessionId)
    else
      sessions.set(sessionId, {
        tabs: rest,
        activeTabId: rest.some(({ id }) => id === activeTabId) ? activeTabId : null,
      })
    // The new list is in place by now, so a listener that asks for the tabs no longer finds the
    // closed one.
    for (const tab of tabs.filter(isGone)) {
      registries.get(sessionId)?.forget(tab.id)
      closed.call(tab, sessionId)
    }
  }

  const keeper: SidebarTabKeeper = {
    list: async (sessionId) => of(sessionId),
    async open(sessionId, tab, { isInFront }) {
      const { tabs, activeTabId } = of(sessionId)
      if (tabs.length >= MAX_SIDEBAR_TABS) throw new Error('too many tabs are open: close some first')
      sessions.set(sessionId, { tabs: [...tabs, tab], activeTabId: isInFront ? tab.id : activeTabId })
    },
    async setActive(sessionId, activeTabId) {
      sessions.set(sessionId, { ...of(sessionId), activeTabId })
    },
    async change(sessionId, tabId, update) {
      const { tabs, activeTabId } = of(sessionId)
      // The tab may have closed in the meantime; a late update must not bring it back.
      if (!tabs.some(({ id }) => id === tabId)) return
      const changed = tabs.map((tab) => (tab.id === tabId ? { ...tab, state: update(tab.state) } : tab))
      sessions.set(sessionId, { tabs: changed, activeTabId })
    },
    close: async (sessionId, tabId) => remove(sessionId, ({ id }) => id === tabId),
    onClosed: (listener) => closed.add(listener),
  }
  return {
    keeper,
    isEmpty: () => sessions.size === 0,
    // The registry stays when the session's tabs are gone, so numbers go on: after t1 and t2 have
    // closed, the next is t3.
    names(sessionId: string): TabRegistry {
      const registry = registries.get(sessionId) ?? new TabRegistry()
      registries.set(sessionId, registry)
      return registry
    },
    /** The browser has ended, and all pages with it. */
    clear() {
      // Goes over a copy of the keys, since `remove` deletes entries from the map meanwhile.
      for (const sessionId of [...sessions.keys()]) remove(sessionId, () => true)
    },
  }
}
