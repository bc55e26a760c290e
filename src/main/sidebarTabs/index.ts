import path from 'node:path'
import { sidebarWindowChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import {
  DEFAULT_SIDEBAR_TABS,
  MAX_SIDEBAR_TABS,
  SIDEBAR_TAB_KINDS,
  type SidebarTabs,
  validateTabState,
} from '@marnu/maker-shared/sidebarTabs'
import type { Accounts } from '../accounts'
import { DraftFolder } from '../drafts'
import { requireObject, requireString } from '../foundation/arguments'
import { createLogger } from '../foundation/logger'
import type { CaptureOwner } from '../foundation/ownerWork'
import type { Router } from '../foundation/router'
import { parseStoredTabs } from './storedTabs'

export interface SidebarTabsOptions {
  readonly accounts: Pick<Accounts, 'getActiveAppSession' | 'ownerDir'>
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
}

/** Keeps the tabs that each session has in the right sidebar, for each owner apart. */
export function createSidebarTabs({ accounts, router, captureOwner }: SidebarTabsOptions) {
  const log = createLogger('sidebar-tabs')
  const { rightSidebarTabs } = sidebarWindowChannels
  const owners = new Map<string, DraftFolder>()

  function folderOfOwner(): DraftFolder {
    const ownerId = accounts.getActiveAppSession().dataOwnerId
    if (ownerId === null) throwIpcError('PRECONDITION_FAILED', 'no data owner is active')
    const folder = owners.get(ownerId) ?? new DraftFolder(path.join(accounts.ownerDir(ownerId), 'sidebar-tabs'), log)
    owners.set(ownerId, folder)
    return folder
  }
  const read = (sessionId: string): SidebarTabs =>
    parseStoredTabs(folderOfOwner().text(sessionId)) ?? DEFAULT_SIDEBAR_TABS

  function change(sessionId: string, update: (tabs: SidebarTabs) => SidebarTabs): void {
    const tabs = update(read(sessionId))
    folderOfOwner().save(sessionId, JSON.stringify(tabs))
    captureOwner().push(rightSidebarTabs.onChanged, { sessionId, ...tabs })
  }

  const stop = router.serve(rightSidebarTabs, {
    list: (_caller, of) => read(requireSession(requireObject(of, 'session'))),
    create(_caller, value) {
      const tab = requireObject(value, 'tab')
      const kind = SIDEBAR_TAB_KINDS.find((known) => known === tab.kind)
      if (!kind) throwIpcError('RIGHT_SIDEBAR_UNKNOWN_KIND', 'the right sidebar has no tabs of this kind')
      const created = { id: requireId(tab), kind, state: requireState(tab) }
      change(requireSession(tab), ({ tabs, activeTabId }) => {
        if (tabs.length >= MAX_SIDEBAR_TABS) throwIpcError('RIGHT_SIDEBAR_TOO_MANY_TABS', 'too many tabs are open')
        if (tabs.some(({ id }) => id === created.id)) throwIpcError('ALREADY_EXISTS', 'there is such a tab')
        return { tabs: [...tabs, created], activeTabId }
      })
    },
    write(_caller, value) {
      const tab = requireObject(value, 'tab')
      const [id, state] = [requireId(tab), requireState(tab)]
      change(requireSession(tab), ({ tabs, activeTabId }) => ({
        tabs: tabs.map((one) => (one.id === id ? { ...one, state } : one)),
        activeTabId,
      }))
    },
    close(_caller, value) {
      const tab = requireObject(value, 'tab')
      const id = requireId(tab)
      change(requireSession(tab), ({ tabs, activeTabId }) => ({
        tabs: tabs.filter((one) => one.id !== id),
        activeTabId: activeTabId === id ? null : activeTabId,
      }))
    },
    setActive(_caller, value) {
      const tab = requireObject(value, 'tab')
      const id = tab.id === null ? null : requireId(tab)
      change(requireSession(tab), ({ tabs, activeTabId }) => ({
        tabs,
        activeTabId: id === null || tabs.some((one) => one.id === id) ? id : activeTabId,
      }))
    },
    reorder(_caller, value) {
      const { orderedIds, ...rest } = requireObject(value, 'tabs')
      const wanted: readonly unknown[] = Array.isArray(orderedIds) ? orderedIds : []
      change(requireSession(rest), ({ tabs, activeTabId }) => {
        const ordered = wanted.flatMap((id) => tabs.find((tab) => tab.id === id) ?? [])
        // Another window has opened or closed one meanwhile.
        if (new Set(ordered).size !== tabs.length || wanted.length !== tabs.length) {
          throwIpcError('CONFLICT', 'these are not the tabs of the session')
        }
        return { tabs: ordered, activeTabId }
      })
    },
  })

  return {
    /** Writes what is left. */
    async dispose(): Promise<void> {
      stop()
      await Promise.all([...owners.values()].map((folder) => folder.flush()))
    },
  }
}

const requireSession = (of: Record<string, unknown>) => requireString(of.sessionId, 'sessionId', { maxLength: 128 })
const requireId = (tab: Record<string, unknown>) => requireString(tab.id, 'id', { maxLength: 128 })

function requireState({ state = {} }: Record<string, unknown>): unknown {
  validateTabState(state)
  return state
}
