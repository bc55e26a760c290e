import { Menu as MenuIcon } from 'lucide-react'
import { useNavigate } from 'react-router'
import { settingsPath } from '../common/settingsPath'
import { hostBridge } from '../host'
import { openUsageWindow } from '../panels/sidebar'
import { useText } from '../texts'
import { IconButton } from '../ui/IconButton'
import { Menu } from '../ui/Menu'
import { isMainWindow } from './boot/isMainWindow'

/** What has no place of its own in the window. */
export function AppMenu() {
  const t = useText()
  const navigate = useNavigate()
  return (
    <Menu
      side="top"
      align="end"
      entries={[
        ...(isMainWindow ? [{ label: t('rightSidebar.resourceUsage.title'), onSelect: openUsageWindow }] : []),
        { label: t('appMenu.about'), onSelect: () => void navigate(settingsPath('about')) },
        { kind: 'separator' },
        { label: t('settings.windowBehavior.closeBehavior.quit'), onSelect: () => hostBridge.appMenu.quit() },
      ]}
    >
      <IconButton label={t('appMenu.label')} icon={<MenuIcon size={16} />} />
    </Menu>
  )
}
