import { isRecord, textOf } from '@marnu/maker-shared/records'
import {
  SIDEBAR_TAB_KINDS,
  type SidebarTab,
  type SidebarTabKind,
  selectedFileOf,
} from '@marnu/maker-shared/sidebarTabs'
import type { TextKey } from '@marnu/maker-shared/texts'
import { Files, Gauge, GitCompare, Globe, type LucideIcon, Puzzle, Users } from 'lucide-react'
import type { ComponentType } from 'react'
import { isOffered, type SessionBridge, sessionPlaces } from './host'
import { ghostPages } from './stores/ghostPages'

export interface RightPanelProps {
  readonly sessionId: string
  readonly tab: SidebarTab
}

/** What the user has written in a tab and not saved. It is kept, but nobody sees it once the tab is gone. */
export interface UnsavedWork {
  readonly name: string
  /** False when it could not be saved, or should not be after all. */
  readonly save: () => Promise<boolean>
}

export interface RightPanel {
  readonly id: SidebarTabKind
  readonly title: TextKey
  readonly icon: LucideIcon
  /** What it asks of the session's computer. Without it the panel is for sessions of this computer alone. */
  readonly asks?: (bridge: SessionBridge) => object
  /** Loads the panel when its tab is first opened. */
  readonly load: () => Promise<{ readonly default: ComponentType<RightPanelProps> }>
  /** A session can have several of these tabs; each is called like what it shows. */
  readonly several?: {
    readonly titleIn: (state: unknown) => string | null
    /** Its own sign, as data: windows of the app ask no foreign site for one. */
    readonly iconIn: (state: unknown) => string | null
    readonly isAudibleIn: (state: unknown) => boolean
    /** An agent has opened it, and nobody has looked at it yet. */
    readonly isNewIn: (state: unknown) => boolean
  }
  /** The same for files. */
  readonly files?: {
    /** The file that the tab shows now. */
    readonly shownIn: (state: unknown) => string | null
    readonly unsavedIn: (sessionId: string, state: unknown) => Promise<UnsavedWork | null>
  }
}

/** An empty page is called like its panel. */
const nameOf = (url: string | undefined) => (url === 'about:blank' ? undefined : url)

/** What the tabs of the right sidebar can show. */
const PANELS: Readonly<Record<SidebarTabKind, Omit<RightPanel, 'id'>>> = {
  review: {
    title: 'rightSidebar.review.title',
    icon: GitCompare,
    asks: ({ review }) => review.data,
    load: () => import('./panels/review'),
  },
  'file-browser': {
    title: 'rightSidebar.files',
    icon: Files,
    asks: ({ fileBrowser }) => fileBrowser.listDir,
    load: () => import('./panels/files'),
    files: {
      shownIn: selectedFileOf,
      unsavedIn: async (sessionId, state) => (await import('./panels/files/unsaved')).unsavedIn(sessionId, state),
    },
  },
  'web-browser': {
    title: 'rightSidebar.browser.title',
    icon: Globe,
    load: () => import('./panels/browser'),
    several: {
      titleIn: (state) => (isRecord(state) && (textOf(state.title) || nameOf(textOf(state.url)))) || null,
      iconIn: (state) => {
        const icon = isRecord(state) ? textOf(state.favicon) : undefined
        return icon?.startsWith('data:image/') ? icon : null
      },
      isAudibleIn: (state) => isRecord(state) && state.isAudible === true,
      isNewIn: (state) => isRecord(state) && state.isUnseen === true,
    },
  },
  'resource-usage': {
    title: 'rightSidebar.resourceUsage.title',
    icon: Gauge,
    load: () => import('./panels/resources'),
  },
  team: {
    title: 'teams.title',
    icon: Users,
    asks: ({ localDb }) => localDb.orcaWorkflows.getByLead,
    load: () => import('./chat/team'),
  },
  ghost: {
    title: 'ghostPages.panel',
    icon: Puzzle,
    load: () => import('./panels/ghosts/GhostPanelTab'),
    several: {
      titleIn: (state) => (isRecord(state) && textOf(state.name)) || null,
      iconIn: (state) => {
        const ghost = ghostPages.getSnapshot()?.find(({ key }) => isRecord(state) && key === state.ghostKey)
        return ghost?.iconDataUrl ?? null
      },
      isAudibleIn: () => false,
      isNewIn: () => false,
    },
  },
}

export const RIGHT_PANELS: readonly RightPanel[] = SIDEBAR_TAB_KINDS.map((id) => ({ id, ...PANELS[id] }))

/** Those that a session can have: another computer may not let this one see its files, say. */
export const panelsOf = (sessionId: string): readonly RightPanel[] =>
  sessionPlaces.deviceOf(sessionId)
    ? RIGHT_PANELS.filter(({ asks }) => asks && isOffered(sessionId, asks))
    : RIGHT_PANELS
