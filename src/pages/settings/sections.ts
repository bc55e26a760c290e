import {
  Bot,
  ChartColumn,
  Download,
  FolderCog,
  GitBranch,
  GitPullRequest,
  Info,
  Keyboard,
  Layers,
  Package,
  SlidersHorizontal,
  Sparkles,
  Wrench,
} from 'lucide-react'
import { lazy } from 'react'
import { AboutSettings } from './AboutSettings'
import { AgentSettings } from './AgentSettings'
import { GeneralSettings } from './GeneralSettings'
import { ShortcutSettings } from './ShortcutSettings'

const ProviderSettings = lazy(async () => ({
  default: (await import('./providers/ProviderSettings')).ProviderSettings,
}))

const ImportSettings = lazy(async () => ({ default: (await import('./import')).ImportSettings }))

const CustomizationSettings = lazy(async () => ({
  default: (await import('./customizations')).CustomizationSettings,
}))

const GithubSettings = lazy(async () => ({ default: (await import('./github')).GithubSettings }))

const WorktreeSettings = lazy(async () => ({ default: (await import('./worktrees')).WorktreeSettings }))

const ToolServerSettings = lazy(async () => ({ default: (await import('./toolServers')).ToolServerSettings }))

const SkillSettings = lazy(async () => ({ default: (await import('./skills')).SkillSettings }))

const PiPackageSettings = lazy(async () => ({ default: (await import('./piPackages')).PiPackageSettings }))

const UsageSettings = lazy(async () => ({ default: (await import('./usage')).UsageSettings }))

/** The tabs of the settings in their order. A new one is one line here; give it a component that loads on demand if it is large. */
export const SETTINGS_SECTIONS = [
  { id: 'general', titleKey: 'settings.general.title', icon: SlidersHorizontal, Panel: GeneralSettings },
  { id: 'providers', titleKey: 'settings.providers.title', icon: Layers, Panel: ProviderSettings },
  { id: 'usage', titleKey: 'spending.title', icon: ChartColumn, Panel: UsageSettings },
  { id: 'shortcuts', titleKey: 'settings.shortcuts.title', icon: Keyboard, Panel: ShortcutSettings },
  { id: 'agents', titleKey: 'settings.agents.title', icon: Bot, Panel: AgentSettings },
  { id: 'customizations', titleKey: 'customizations.title', icon: FolderCog, Panel: CustomizationSettings },
  { id: 'skills', titleKey: 'skills.title', icon: Sparkles, Panel: SkillSettings },
  { id: 'tools', titleKey: 'toolServers.title', icon: Wrench, Panel: ToolServerSettings },
  { id: 'pi-packages', titleKey: 'settings.piPackages.title', icon: Package, Panel: PiPackageSettings },
  { id: 'worktrees', titleKey: 'worktreeSettings.title', icon: GitBranch, Panel: WorktreeSettings },
  { id: 'github', titleKey: 'github.title', icon: GitPullRequest, Panel: GithubSettings },
  { id: 'import', titleKey: 'settings.sessionImport.title', icon: Download, Panel: ImportSettings },
  { id: 'about', titleKey: 'settings.about.title', icon: Info, Panel: AboutSettings },
] as const
