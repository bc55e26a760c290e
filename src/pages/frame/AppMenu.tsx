import { Menu as MenuIcon } from 'lucide-react'
import { useShortcutLabel } from '../common/shortcutLabels'
import { hostBridge } from '../host'
import { useText } from '../texts'
import { IconButton } from '../ui/IconButton'
import { Menu } from '../ui/Menu'
import { useMenuCommands } from './menuCommands'

/** The application menu, which other desktops have at the top of the screen or the window. */
export function AppMenu() {
  const t = useText()
  const commands = useMenuCommands()
  const newSessionKeys = useShortcutLabel('new-maker')
  const settingsKeys = useShortcutLabel('open-settings')
  const sidebarKeys = useShortcutLabel('toggle-sidebar')
  return (
    <Menu
      side="top"
      align="end"
      entries={[
        { label: t('sidebar.newSession'), shortcut: newSessionKeys, onSelect: commands['new-maker'] },
        { label: t('contentHeader.collapseSidebar'), shortcut: sidebarKeys, onSelect: commands['toggle-sidebar'] },
        { label: t('sidebar.settings'), shortcut: settingsKeys, onSelect: commands['open-settings'] },
        { label: t('appMenu.about'), onSelect: commands['open-about'] },
        { kind: 'separator' },
        { label: t('settings.windowBehavior.closeBehavior.quit'), onSelect: () => hostBridge.appMenu.quit() },
      ]}
    >
      <IconButton label={t('appMenu.label')} icon={<MenuIcon size={16} />} />
    </Menu>
  )
}
