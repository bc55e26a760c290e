import { isRecord, textOf } from '../records'
import type { SidebarTab, SidebarTabs } from '../sidebarTabs'
import { type Parse, push, request, send, sync } from './define'

export interface SidebarWindowState {
  /** The sidebar of the main window lives in a window of its own. */
  readonly detached: boolean
  readonly open: boolean
  /** The session that the main window shows, and whose tabs the other window has. */
  readonly hostSessionId: string | null
}

/** What another part of the app wants to see in the sidebar. */
export type SidebarCommand =
  | {
      readonly type: 'open-turn-review'
      readonly sessionId: string
      readonly changeSetIds: readonly string[]
      readonly selectedPath: string | null
    }
  | {
      readonly type: 'open-file-browser'
      readonly sessionId: string
      readonly absPath: string
      readonly line: number | null
    }
  | { readonly type: 'open-web-browser'; readonly sessionId: string; readonly url: string }
  | { readonly type: 'open-tab'; readonly sessionId: string; readonly tabId: string }

const parseState: Parse<SidebarWindowState> = (value) =>
  isRecord(value)
    ? {
        detached: value.detached === true,
        open: value.open === true,
        hostSessionId: textOf(value.hostSessionId) ?? null,
      }
    : undefined

/** The right sidebar: each session's tabs, and the windows that it and the usage of the computer can have. */
export const sidebarWindowChannels = {
  rightSidebarTabs: {
    list: request<(of: { sessionId: string }) => SidebarTabs>('right-sidebar-tabs:list'),
    /** At the end. */
    create: request<(tab: SidebarTab & { sessionId: string }) => void>('right-sidebar-tabs:create'),
    /** A tab that another window has closed meanwhile stays closed. */
    write: request<(tab: { sessionId: string; id: string; state: unknown }) => void>('right-sidebar-tabs:write'),
    close: request<(tab: { sessionId: string; id: string }) => void>('right-sidebar-tabs:close'),
    setActive: request<(tab: { sessionId: string; id: string | null }) => void>('right-sidebar-tabs:set-active'),
    reorder:
      request<(tabs: { sessionId: string; orderedIds: readonly string[] }) => void>('right-sidebar-tabs:reorder'),
    /** Comes to every window before the request is answered that has changed them. */
    onChanged: push<SidebarTabs & { readonly sessionId: string }>('right-sidebar-tabs:changed'),
  },
  rightSidebarWindow: {
    getState: sync<() => SidebarWindowState>('maker:rsb-window:get-state', parseState, {
      detached: false,
      open: false,
      hostSessionId: null,
    }),
    onStateChanged: push<SidebarWindowState>('maker:rsb-window:state-changed', { parse: parseState }),
    /** Gives the sidebar a window of its own, or takes it back. */
    setDetached: request<(detached: boolean) => void>('maker:rsb-window:set-detached'),
    /** For a sidebar that is detached. */
    open: request<() => void>('maker:rsb-window:open'),
    close: request<() => void>('maker:rsb-window:close'),
    /** The main window shows this session. */
    setContext: send<(context: { sessionId: string | null }) => void>('maker:rsb-window:set-context'),
    /** "attached": whoever asks shows it in its own sidebar. Otherwise the other window does, as soon as it can. */
    routeCommand: request<(command: SidebarCommand) => 'attached' | 'routed' | 'queued'>(
      'maker:rsb-window:route-command',
    ),
    onCommand: push<SidebarCommand>('maker:rsb-window:command'),
    /** The window takes commands from now on. */
    presentationReady: request<() => void>('maker:rsb-window:presentation-ready'),
  },
  resourceUsageWindow: {
    open: request<() => void>('resource-usage-window:open'),
    close: request<() => void>('resource-usage-window:close'),
  },
}
