import { throwIpcError } from './ipcErrors'
import { isRecord } from './records'

/** What a tab of the right sidebar can show, in the order in which they are offered. */
export const SIDEBAR_TAB_KINDS = ['review', 'file-browser', 'web-browser', 'resource-usage', 'team', 'ghost'] as const
export type SidebarTabKind = (typeof SIDEBAR_TAB_KINDS)[number]

export interface SidebarTab {
  readonly id: string
  readonly kind: SidebarTabKind
  /** Belongs to the tab's kind. JSON of bounded size. */
  readonly state: unknown
}

export interface SidebarTabs {
  /** In their order. */
  readonly tabs: readonly SidebarTab[]
  readonly activeTabId: string | null
}

const IN_EVERY_SESSION: readonly SidebarTabKind[] = ['review', 'file-browser']

/** What a session has until somebody changes it. The ids are the same everywhere, so that all windows mean the same tab. */
export const DEFAULT_SIDEBAR_TABS: SidebarTabs = {
  tabs: IN_EVERY_SESSION.map((kind) => ({ id: kind, kind, state: {} })),
  activeTabId: null,
}

export const MAX_SIDEBAR_TABS = 50
export const MAX_TAB_STATE_BYTES = 64 * 1024

/** Fails unless the state can be stored. */
export function validateTabState(state: unknown): void {
  const text = jsonOf(state)
  if (text === undefined) throwIpcError('INVALID_PARAMS', 'tab state must be JSON-serializable')
  const size = new TextEncoder().encode(text).length
  if (size > MAX_TAB_STATE_BYTES) {
    const message = `tab state JSON too large: ${size} bytes (limit ${MAX_TAB_STATE_BYTES})`
    throwIpcError('RIGHT_SIDEBAR_STATE_TOO_LARGE', message)
  }
}

function jsonOf(state: unknown): string | undefined {
  try {
    return JSON.stringify(state ?? {})
  } catch {
    return undefined // a circle, say
  }
}

/** The file that a tab of files shows, relative to the working directory; null while it shows none. */
export function selectedFileOf(state: unknown): string | null {
  const path = isRecord(state) ? state.selectedFilePath : undefined
  return typeof path === 'string' && path ? path : null
}
