import { Menu as MenuIcon } from 'lucide-react'
import { COMMAND_NAMES } from '../common/commandNames'
import { comboLabel } from '../common/shortcutLabels'
import { appShortcuts } from '../common/shortcuts'
import { hostBridge } from '../host'
import { openUsageWindow } from '../panels/sidebar'
import { useText } from '../texts'
import { IconButton } from '../ui/IconButton'
import { Menu, type MenuEntry } from '../ui/Menu'
import { useStore } from '../ui/useStore'
import { isMainWindow } from './boot/isMainWindow'
import { useCommands } from './frameCommands'

/** The application menu, which other desktops have at the top of the screen or the window. */
export function AppMenu() {
  const t = useText()
  const commands = useCommands()
  const { effective, platform } = useStore(appShortcuts)
  const entryOf = (id: 'new-maker' | 'toggle-sidebar' | 'open-settings'): MenuEntry => {
    const [name, combo] = [COMMAND_NAMES[id], effective[id]?.[0]]
    return {
      label: name ? t(name) : id,
      ...(combo && { shortcut: comboLabel(combo, platform) }),
      onSelect: commands[id],
    }
  }
  return (
    <Menu
      side="top"
      align="end"
      entries={[
        entryOf('new-maker'),
        entryOf('toggle-sidebar'),
        entryOf('open-settings'),
        ...(isMainWindow ? [{ label: t('rightSidebar.resourceUsage.title'), onSelect: openUsageWindow }] : []),
        { label: t('appMenu.about'), onSelect: commands['open-about'] },
        { kind: 'separator' },
        { label: t('settings.windowBehavior.closeBehavior.quit'), onSelect: () => hostBridge.appMenu.quit() },
      ]}
    >
      <IconButton label={t('appMenu.label')} icon={<MenuIcon size={16} />} />
    </Menu>
  )
}
