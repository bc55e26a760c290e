import type { AppShortcutId } from '@marnu/maker-shared/appShortcuts'
import type { TextKey } from '@marnu/maker-shared/texts'
import { RIGHT_PANELS } from '../rightPanels'

/**
 * The names of the commands that something answers to, for menu and settings. Their keys stand in `appShortcuts` of the
 * shared package, what they do in `frame/commands.ts` or in the view they are about.
 */
export const COMMAND_NAMES: Readonly<Partial<Record<AppShortcutId, TextKey>>> = {
  'new-maker': 'settings.shortcuts.names.newSession',
  'open-settings': 'settings.shortcuts.names.openSettings',
  'search-conversations': 'sessionList.search',
  'find-in-page': 'find.label',
  'toggle-sidebar': 'settings.shortcuts.names.toggleSidebar',
  ...(RIGHT_PANELS.length > 0 && {
    'toggle-right-sidebar': 'settings.shortcuts.names.toggleRightSidebar',
    'close-right-tab': 'rightSidebar.tabs.closeCommand',
  }),
}
