/*
 * Stores the sidebar tabs of each session as JSON text in a folder of the active data owner, and
 * offers them both to the windows and to code of the main process. Requests through the router
 * check their arguments first; calls through the keeper come in directly. Both end in the same few
 * helpers, and every alteration takes one path: read the stored tabs, compute new ones, save them,
 * push them to the windows, then tell listeners which tabs have gone. No copy is held here between
 * calls, so a change of owner takes effect with the next call.
 */
import path from 'node:path'
import { sidebarWindowChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import {
  DEFAULT_SIDEBAR_TABS,
  MAX_SIDEBAR_TABS,
  SIDEBAR_TAB_KINDS,
  type SidebarTab,
  type SidebarTabs,
  validateTabState,
} from '@marnu/maker-shared/sidebarTabs'
import type { Unsubscribe } from '../../shell/types'
import type { Accounts } from '../accounts'
import { DraftFolder } from '../drafts'
import { requireObject, requireString } from '../foundation/arguments'
import { Listeners } from '../foundation/listeners'
import { createLogger } from '../foundation/logger'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import { parseStoredTabs } from './storedTabs'

export interface SidebarTabsOptions {
  readonly accounts: Pick<Accounts, 'getActiveAppSession' | 'ownerDir'>
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
}

interface TabPlace {
  readonly isInFront: boolean
  /** The tab beside which it belongs. Without one it comes last. */
  readonly after?: string
}

/** The tabs of sessions, for whatever lives in them without a window. */
export interface SidebarTabKeeper {
  list(sessionId: string): Promise<SidebarTabs>
  open(sessionId: string, tab: SidebarTab, place: TabPlace): Promise<void>
  setActive(sessionId: string, tabId: string): Promise<void>
  /**
   * `update` must answer at once, since what it returns is stored as the new state without being
   * awaited. It isn't called when the session has no such tab.
   */
  change(sessionId: string, tabId: string, update: (state: unknown) => unknown): Promise<void>
  close(sessionId: string, tabId: string): Promise<void>
  /** Whoever has closed it. */
  onClosed(listener: (tab: SidebarTab, sessionId: string) => void): Unsubscribe
}

/** Keeps the tabs that each session has in the right sidebar, for each owner apart. */
export function createSidebarTabs({ accounts, router, captureOwner }: SidebarTabsOptions) {
  const log = createLogger('sidebar-tabs')
  const { rightSidebarTabs } = sidebarWindowChannels
  const owners = new Map<string, DraftFolder>()
  const closed = new Listeners<[SidebarTab, string]>('closed tab', log)

  // Asks for the owner anew on each call. The folder of an earlier owner stays in the map, so that
  // `dispose` can still flush it.
  function folderOfOwner(): DraftFolder {
    const ownerId = accounts.getActiveAppSession().dataOwnerId
    if (ownerId === null) throwIpcError('PRECONDITION_FAILED', 'no data owner is active')
    const folder = owners.get(ownerId) ?? new DraftFolder(path.join(accounts.ownerDir(ownerId), 'sidebar-tabs'), log)
    owners.set(ownerId, folder)
    return folder
  }
  const read = (sessionId: string): SidebarTabs =>
    parseStoredTabs(folderOfOwner().text(sessionId)) ?? DEFAULT_SIDEBAR_TABS

  // Nothing in here awaits, so two changes can't both start from the same stored tabs. When
  // `update` throws, nothing is saved or pushed.
  function change(sessionId: string, update: (tabs: SidebarTabs) => SidebarTabs): void {
    const before = read(sessionId)
    const tabs = update(before)
    folderOfOwner().save(sessionId, JSON.stringify(tabs))
    captureOwner().push(rightSidebarTabs.onChanged, { sessionId, ...tabs })
    // Closing shows only by comparing ids, so a new order or a new state tells the listeners
    // nothing.
    for (const tab of before.tabs) if (!tabs.tabs.some(({ id }) => id === tab.id)) closed.call(tab, sessionId)
  }

  const add = (sessionId: string, created: SidebarTab, { isInFront, after }: TabPlace = { isInFront: false }) =>
    change(sessionId, ({ tabs, activeTabId }) => {
      if (tabs.length >= MAX_SIDEBAR_TABS) throwIpcError('RIGHT_SIDEBAR_TOO_MANY_TABS', 'too many tabs are open')
      if (tabs.some(({ id }) => id === created.id)) throwIpcError('ALREADY_EXISTS', 'there is such a tab')
      // With `after` at index 1 the tab goes to index 2. When `after` is missing or unknown, -1 +
      // 1 gives 0, and the length takes its place: the tab comes last.
      const place = tabs.findIndex(({ id }) => id === after) + 1 || tabs.length
      return { tabs: tabs.toSpliced(place, 0, created), activeTabId: isInFront ? created.id : activeTabId }
    })
  const write = (sessionId: string, id: string, update: (state: unknown) => unknown) =>
    change(sessionId, ({ tabs, activeTabId }) => ({
      tabs: tabs.map((one) => (one.id === id ? { ...one, state: update(one.state) } : one)),
      activeTabId,
    }))
  // Closing the active tab leaves none active; no neighbour moves up.
  const close = (sessionId: string, id: string) =>
    change(sessionId, ({ tabs, activeTabId }) => ({
      tabs: tabs.filter((one) => one.id !== id),
      activeTabId: activeTabId === id ? null : activeTabId,
    }))
  // An unknown id keeps the present choice, while null clears it.
  const setActive = (sessionId: string, id: string | null) =>
    change(sessionId, ({ tabs, activeTabId }) => ({
      tabs,
      activeTabId: id === null || tabs.some((one) => one.id === id) ? id : activeTabId,
    }))

  const stop = router.serve(rightSidebarTabs, {
    list: (_caller, of) => read(requireSession(requireObject(of, 'session'))),
    create(_caller, value) {
      const tab = requireObject(value, 'tab')
      const kind = SIDEBAR_TAB_KINDS.find((known) => known === tab.kind)
      if (!kind) throwIpcError('RIGHT_SIDEBAR_UNKNOWN_KIND', 'the right sidebar has no tabs of this kind')
      // Without a place the tab comes last and the active one stays in front.
      add(requireSession(tab), { id: requireId(tab), kind, state: requireState(tab) })
    },
    write(_caller, value) {
      const tab = requireObject(value, 'tab')
      const [id, state] = [requireId(tab), requireState(tab)]
      write(requireSession(tab), id, () => state)
    },
    close(_caller, value) {
      const tab = requireObject(value, 'tab')
      close(requireSession(tab), requireId(tab))
    },
    setActive(_caller, value) {
      const tab = requireObject(value, 'tab')
      setActive(requireSession(tab), tab.id === null ? null : requireId(tab))
    },
    reorder(_caller, value) {
      const { orderedIds, ...rest } = requireObject(value, 'tabs')
      const wanted: readonly unknown[] = Array.isArray(orderedIds) ? orderedIds : []
      change(requireSession(rest), ({ tabs, activeTabId }) => {
        // Unknown ids drop out here, and the set uncovers repeated ones. With tabs a and b, the
        // order a, a leaves one distinct tab, and a, b, x has three ids for two tabs: both are
        // refused.
        const ordered = wanted.flatMap((id) => tabs.find((tab) => tab.id === id) ?? [])
        // Another window has opened or closed one meanwhile.
        if (new Set(ordered).size !== tabs.length || wanted.length !== tabs.length) {
          throwIpcError('CONFLICT', 'these are not the tabs of the session')
        }
        return { tabs: ordered, activeTabId }
      })
    },
  })

  // The helpers throw synchronously; `async` turns that into a rejected promise for the callers.
  const keeper: SidebarTabKeeper = {
    list: async (sessionId) => read(sessionId),
    open: async (sessionId, tab, place) => add(sessionId, tab, place),
    setActive: async (sessionId, tabId) => setActive(sessionId, tabId),
    change: async (sessionId, tabId, update) => write(sessionId, tabId, update),
    close: async (sessionId, tabId) => close(sessionId, tabId),
    onClosed: (listener) => closed.add(listener),
  }
  return {
    keeper,
    /** Writes what is left. */
    async dispose(): Promise<void> {
      // Requests end first, so that no window adds a save behind the flush.
      stop()
      await Promise.all([...owners.values()].map((folder) => folder.flush()))
    },
  }
}

const requireSession = (of: Record<string, unknown>) => requireString(of.sessionId, 'sessionId', { maxLength: 128 })
const requireId = (tab: Record<string, unknown>) => requireString(tab.id, 'id', { maxLength: 128 })

/**
 * Only a state left out becomes an empty object; null goes to the validation as it is.
 */
function requireState({ state = {} }: Record<string, unknown>): unknown {
  validateTabState(state)
  return state
}
