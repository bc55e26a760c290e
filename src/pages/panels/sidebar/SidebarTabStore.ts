import type { HostBridge } from '@marnu/maker-shared/channels'
import { isRecord } from '@marnu/maker-shared/records'
import {
  DEFAULT_SIDEBAR_TABS,
  type SidebarTab,
  type SidebarTabKind,
  type SidebarTabs,
  validateTabState,
} from '@marnu/maker-shared/sidebarTabs'
import { Store } from '../../ui/Store'

export interface SidebarTabStoreDeps {
  readonly bridge: HostBridge['rightSidebarTabs']
  readonly report: (what: 'read' | 'write', failure: unknown) => void
}

interface SessionWrites {
  /** The tabs as the host last told them. */
  confirmed: SidebarTabs
  /** Changes that the host hasn't answered yet. */
  open: number
}

/**
 * The tabs of the right sidebar, by session. What the user does shows at once and then goes to the host, which tells all
 * windows. They have the same tabs; which one is in front is each window's own, and the last choice is where the next
 * window begins.
 */
export class SidebarTabStore extends Store<ReadonlyMap<string, SidebarTabs>> {
  readonly #deps: SidebarTabStoreDeps
  readonly #loads = new Map<string, Promise<void>>()
  readonly #writes = new Map<string, SessionWrites>()

  constructor(deps: SidebarTabStoreDeps) {
    super(new Map())
    this.#deps = deps
    // Lives as long as the page.
    deps.bridge.onChanged(({ sessionId, tabs, activeTabId }) => {
      const writes = this.#writes.get(sessionId)
      if (!writes) return
      writes.confirmed = { tabs, activeTabId }
      this.#settle(sessionId)
    })
  }

  /** Loads a session's tabs once. */
  readonly ensureSessionTabs = (sessionId: string): Promise<void> => {
    const load = this.#loads.get(sessionId) ?? this.#load(sessionId)
    this.#loads.set(sessionId, load)
    return load
  }

  /** Undefined until they are loaded. */
  readonly getSessionTabs = (sessionId: string): SidebarTabs | undefined => this.getSnapshot().get(sessionId)

  /** Puts a new tab in front. */
  readonly createTab = (sessionId: string, kind: SidebarTabKind, state: unknown = {}): SidebarTab | undefined => {
    const present = this.getSessionTabs(sessionId)
    if (!present) return undefined
    validateTabState(state)
    const tab = { id: crypto.randomUUID(), kind, state }
    const next = { tabs: [...present.tabs, tab], activeTabId: tab.id }
    this.#change(sessionId, next, async ({ create, setActive }) => {
      await create({ sessionId, ...tab })
      await setActive({ sessionId, id: tab.id })
    })
    return tab
  }

  /** Puts the session's tab of this kind in front; there will be one. */
  readonly openSessionTab = (sessionId: string, kind: SidebarTabKind): void => {
    const present = this.getSessionTabs(sessionId)
    const tabs = present?.tabs.filter((tab) => tab.kind === kind) ?? []
    if (tabs.some(({ id }) => id === present?.activeTabId)) return
    if (tabs[0]) this.setActiveTab(sessionId, tabs[0].id)
    else this.createTab(sessionId, kind)
  }

  readonly setActiveTab = (sessionId: string, id: string): void => {
    const present = this.getSessionTabs(sessionId)
    if (!present || id === present.activeTabId || !present.tabs.some((tab) => tab.id === id)) return
    this.#change(sessionId, { ...present, activeTabId: id }, ({ setActive }) => setActive({ sessionId, id }))
  }

  readonly updateTabState = (sessionId: string, id: string, update: (state: unknown) => unknown): void => {
    const present = this.getSessionTabs(sessionId)
    const tab = present?.tabs.find((one) => one.id === id)
    if (!present || !tab) return
    const state = update(tab.state)
    validateTabState(state)
    const tabs = present.tabs.map((one) => (one === tab ? { ...one, state } : one))
    this.#change(sessionId, { ...present, tabs }, ({ write }) => write({ sessionId, id, state }))
  }

  /** Nothing unless these are all tabs of the session. */
  readonly reorderTabs = (sessionId: string, orderedIds: readonly string[]): void => {
    const present = this.getSessionTabs(sessionId)
    const tabs = new Set(orderedIds.flatMap((id) => present?.tabs.find((tab) => tab.id === id) ?? []))
    if (!present || tabs.size !== present.tabs.length || orderedIds.length !== tabs.size) return
    if (orderedIds.every((id, place) => present.tabs[place]?.id === id)) return
    const next = { ...present, tabs: [...tabs] }
    this.#change(sessionId, next, ({ reorder }) => reorder({ sessionId, orderedIds }))
  }

  /** The neighbour takes the place of the tab in front. */
  readonly closeTab = (sessionId: string, id: string): void => {
    const present = this.getSessionTabs(sessionId)
    if (!present?.tabs.some((tab) => tab.id === id)) return
    const next = { tabs: present.tabs.filter((tab) => tab.id !== id), activeTabId: activeAfter(present, id) }
    this.#change(sessionId, next, async ({ close, setActive }) => {
      // Both are on their way at once: the window may be closing, too.
      const isOther = next.activeTabId !== present.activeTabId
      await Promise.all([isOther && setActive({ sessionId, id: next.activeTabId }), close({ sessionId, id })])
    })
  }

  async #load(sessionId: string): Promise<void> {
    const { bridge, report } = this.#deps
    // What other windows do meanwhile counts, too.
    const writes: SessionWrites = { confirmed: DEFAULT_SIDEBAR_TABS, open: 1 }
    this.#writes.set(sessionId, writes)
    try {
      writes.confirmed = await bridge.list({ sessionId })
      writes.open--
      this.#settle(sessionId)
    } catch (failure) {
      report('read', failure)
      // They work all the same, as long as the window is there.
      this.#writes.delete(sessionId)
      this.#show(sessionId, DEFAULT_SIDEBAR_TABS)
    }
  }

  #change(sessionId: string, next: SidebarTabs, write: (bridge: HostBridge['rightSidebarTabs']) => Promise<void>) {
    this.#show(sessionId, next)
    const writes = this.#writes.get(sessionId)
    if (!writes) return
    writes.open++
    write(this.#deps.bridge)
      .catch((failure: unknown) => this.#deps.report('write', failure))
      .finally(() => {
        writes.open--
        this.#settle(sessionId)
      })
  }

  /** The host's word holds once it has heard all that this window did; what it refused is undone with that. */
  #settle(sessionId: string) {
    const writes = this.#writes.get(sessionId)
    if (!writes || writes.open > 0) return
    const { tabs, activeTabId } = writes.confirmed
    const shown = this.getSessionTabs(sessionId)
    const isThere = (id: string | null | undefined) => tabs.some((tab) => tab.id === id)
    const inFront = [shown?.activeTabId, shown && activeNear(shown, isThere), activeTabId].find(isThere) ?? null
    this.#show(sessionId, { tabs, activeTabId: inFront })
  }

  #show(sessionId: string, tabs: SidebarTabs) {
    this.replace(new Map(this.getSnapshot()).set(sessionId, tabs))
  }
}

/** What stands in front when another window has closed the tab that did: the next one that is still there. */
function activeNear({ tabs, activeTabId }: SidebarTabs, isThere: (id: string) => boolean): string | undefined {
  const place = tabs.findIndex(({ id }) => id === activeTabId)
  if (place < 0) return undefined
  // A page that another one has opened leads back there.
  const { state } = tabs[place] ?? {}
  const opener = tabs.filter(({ id }) => isRecord(state) && id === state.openerId)
  return [...opener, ...tabs.slice(place), ...tabs.slice(0, place).reverse()].find(({ id }) => isThere(id))?.id
}

function activeAfter(tabs: SidebarTabs, closed: string): string | null {
  return tabs.activeTabId === closed ? (activeNear(tabs, (id) => id !== closed) ?? null) : tabs.activeTabId
}
