/*
 * Defines the sections of the settings, each with an id, a title and a panel, and the pages that
 * gather them into the list at the side. Four panels are imported directly; the others are lazy
 * and load when first rendered, so they need a Suspense boundary above them. Pages and search
 * entries refer to sections by id. The search reads only ids and titles, so it does not cause a
 * lazy panel to load.
 */
import type { Area } from '@marnu/maker-shared/inUse'
import type { TextKey } from '@marnu/maker-shared/texts'
import {
  AppWindow,
  Bot,
  ChartColumn,
  FolderCog,
  Info,
  Keyboard,
  Layers,
  type LucideIcon,
  MessagesSquare,
  Mic,
  MonitorSmartphone,
  NotebookPen,
  Puzzle,
  SlidersHorizontal,
  UserRound,
  Wrench,
} from 'lucide-react'
import { type ComponentType, lazy } from 'react'
import { AgentSettings } from './AgentSettings'
import { AboutSettings } from './about'
import { GeneralSettings } from './GeneralSettings'
import { ShortcutSettings } from './ShortcutSettings'

/**
 * React's lazy expects a default export, while these modules export by name, so each loader wraps
 * the named one. The calls stand at module level because a lazy component created during a render
 * would be a new one each time and lose its state.
 */
const AccountSettings = lazy(async () => ({ default: (await import('./account')).AccountSettings }))

const ProviderSettings = lazy(async () => ({
  default: (await import('./providers/ProviderSettings')).ProviderSettings,
}))

/**
 * No row in settingEntries.ts belongs to this section, so the search finds it by its title alone.
 */
const ImportSettings = lazy(async () => ({ default: (await import('./import')).ImportSettings }))

const CustomizationSettings = lazy(async () => ({
  default: (await import('./customizations')).CustomizationSettings,
}))

const GithubSettings = lazy(async () => ({ default: (await import('./github')).GithubSettings }))

const WorktreeSettings = lazy(async () => ({ default: (await import('./worktrees')).WorktreeSettings }))

const ToolServerSettings = lazy(async () => ({ default: (await import('./toolServers')).ToolServerSettings }))

const ComputerUseSettings = lazy(async () => ({ default: (await import('./computerUse')).ComputerUseSettings }))

const MemoryNoteSettings = lazy(async () => ({ default: (await import('./memory')).MemoryNoteSettings }))

const VoiceSettings = lazy(async () => ({ default: (await import('./voice')).VoiceSettings }))

/**
 * The panel of 'remote-control'. Its name and the id have nothing in common, so follow it through
 * SETTINGS_SECTIONS.
 */
const DevicesAndHosts = lazy(async () => ({ default: (await import('./devices')).DevicesAndHosts }))

const ChatAppSettings = lazy(async () => ({ default: (await import('./chatApps')).ChatAppSettings }))

/**
 * Its section has the id 'ghosts', and that id is what pages and search entries must use.
 */
const PluginSettings = lazy(async () => ({ default: (await import('./ghosts')).PluginSettings }))

const SkillSettings = lazy(async () => ({ default: (await import('./skills')).SkillSettings }))

const PiPackageSettings = lazy(async () => ({ default: (await import('./piPackages')).PiPackageSettings }))

const UsageSettings = lazy(async () => ({ default: (await import('./usage')).UsageSettings }))

/** What the settings hold. Give a new one a component that loads on demand if it is large, and a place in `SETTINGS_PAGES`. */
export const SETTINGS_SECTIONS = [
  { id: 'general', titleKey: 'settings.general.title', Panel: GeneralSettings },
  { id: 'account', titleKey: 'account.title', Panel: AccountSettings },
  { id: 'shortcuts', titleKey: 'settings.shortcuts.title', Panel: ShortcutSettings },
  { id: 'voice-input', titleKey: 'voice.settings.title', Panel: VoiceSettings },
  { id: 'providers', titleKey: 'settings.providers.title', Panel: ProviderSettings },
  { id: 'usage', titleKey: 'spending.title', Panel: UsageSettings },
  { id: 'agents', titleKey: 'settings.agents.title', Panel: AgentSettings },
  { id: 'pi-packages', titleKey: 'settings.piPackages.title', Panel: PiPackageSettings },
  { id: 'import', titleKey: 'settings.sessionImport.title', Panel: ImportSettings },
  { id: 'customizations', titleKey: 'customizations.title', Panel: CustomizationSettings },
  { id: 'worktrees', titleKey: 'worktreeSettings.title', Panel: WorktreeSettings },
  { id: 'github', titleKey: 'github.title', Panel: GithubSettings },
  { id: 'ghosts', titleKey: 'plugins.title', Panel: PluginSettings },
  { id: 'skills', titleKey: 'skills.title', Panel: SkillSettings },
  { id: 'tools', titleKey: 'toolServers.title', Panel: ToolServerSettings },
  { id: 'computer-use', titleKey: 'settings.computerUse.title', Panel: ComputerUseSettings },
  { id: 'personalization', titleKey: 'memory.title', Panel: MemoryNoteSettings },
  { id: 'remote-control', titleKey: 'devices.title', Panel: DevicesAndHosts },
  { id: 'im-bot', titleKey: 'im.title', Panel: ChatAppSettings },
  { id: 'about', titleKey: 'settings.about.title', Panel: AboutSettings },
] as const satisfies readonly { readonly id: string; readonly titleKey: TextKey; readonly Panel: ComponentType }[]

/**
 * Taken from the ids, so a new section extends the union by itself, and a page or search entry
 * that names a removed one no longer compiles. Without 'as const' above, the type would widen to
 * string.
 */
export type SettingsTab = (typeof SETTINGS_SECTIONS)[number]['id']

/**
 * Pages and sections are not one to one: 'ghosts' and 'skills' share a page, while 'general' has
 * its own. The types do not demand that each section is on a page, so a new one has to be added by
 * hand.
 */
export interface SettingsPage {
  /** The first one of a group. */
  readonly groupKey?: TextKey
  /**
   * Independent of the titles of the sections: 'settings.projects' names a page of three sections
   * and is the title of none. The search index takes its tab names from the sections, not from
   * here.
   */
  readonly titleKey: TextKey
  /**
   * The component, not a finished element, so whoever draws the list creates the element and sets
   * its props.
   */
  readonly icon: LucideIcon
  /** Several stand side by side on the page. An address that names one of them leads there. */
  readonly sections: readonly [SettingsTab, ...SettingsTab[]]
  /** Listed once this is in use, and while it shows. */
  readonly area?: Area | 'devices'
  /** Where the app knows no cloud there is no such page. */
  readonly needsCloud?: boolean
}

/** The list at the side, in its order. */
export const SETTINGS_PAGES: readonly SettingsPage[] = [
  { titleKey: 'settings.general.title', icon: SlidersHorizontal, sections: ['general'] },
  { titleKey: 'account.title', icon: UserRound, sections: ['account'], area: 'account', needsCloud: true },
  { titleKey: 'settings.shortcuts.title', icon: Keyboard, sections: ['shortcuts'] },
  { titleKey: 'voice.settings.title', icon: Mic, sections: ['voice-input'], area: 'voice' },
  {
    groupKey: 'settings.groups.agents',
    titleKey: 'settings.providers.title',
    icon: Layers,
    sections: ['providers'],
  },
  { titleKey: 'spending.title', icon: ChartColumn, sections: ['usage'] },
  { titleKey: 'settings.agents.title', icon: Bot, sections: ['agents', 'pi-packages', 'import'] },
  { titleKey: 'settings.projects', icon: FolderCog, sections: ['customizations', 'worktrees', 'github'] },
  {
    groupKey: 'settings.groups.tools',
    titleKey: 'settings.ghosts.title',
    icon: Puzzle,
    sections: ['ghosts', 'skills'],
  },
  { titleKey: 'toolServers.title', icon: Wrench, sections: ['tools'] },
  { titleKey: 'settings.computerUse.title', icon: AppWindow, sections: ['computer-use'], area: 'computer' },
  { titleKey: 'memory.title', icon: NotebookPen, sections: ['personalization'], area: 'memory' },
  {
    groupKey: 'settings.groups.elsewhere',
    titleKey: 'devices.title',
    icon: MonitorSmartphone,
    sections: ['remote-control'],
    area: 'devices',
  },
  {
    groupKey: 'settings.groups.elsewhere',
    titleKey: 'im.title',
    icon: MessagesSquare,
    sections: ['im-bot'],
    area: 'chats',
  },
  { titleKey: 'settings.about.title', icon: Info, sections: ['about'] },
]
