import { Bot, Download, FolderCog, Info, Keyboard, Layers, Package, SlidersHorizontal } from 'lucide-react'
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

const PiPackageSettings = lazy(async () => ({ default: (await import('./piPackages')).PiPackageSettings }))

/** The tabs of the settings in their order. A new one is one line here; give it a component that loads on demand if it is large. */
export const SETTINGS_SECTIONS = [
  { id: 'general', titleKey: 'settings.general.title', icon: SlidersHorizontal, Panel: GeneralSettings },
  { id: 'providers', titleKey: 'settings.providers.title', icon: Layers, Panel: ProviderSettings },
  { id: 'shortcuts', titleKey: 'settings.shortcuts.title', icon: Keyboard, Panel: ShortcutSettings },
  { id: 'agents', titleKey: 'settings.agents.title', icon: Bot, Panel: AgentSettings },
  { id: 'customizations', titleKey: 'customizations.title', icon: FolderCog, Panel: CustomizationSettings },
  { id: 'pi-packages', titleKey: 'settings.piPackages.title', icon: Package, Panel: PiPackageSettings },
  { id: 'import', titleKey: 'settings.sessionImport.title', icon: Download, Panel: ImportSettings },
  { id: 'about', titleKey: 'settings.about.title', icon: Info, Panel: AboutSettings },
] as const
