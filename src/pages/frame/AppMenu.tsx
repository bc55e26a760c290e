import { Menu as MenuIcon } from 'lucide-react'
import { useNavigate } from 'react-router'
import { helpPanel } from '../common/helpPanel'
import { settingsPath } from '../common/settingsPath'
import { hostBridge } from '../host'
import { openUsageWindow } from '../panels/sidebar'
import { translate, useText } from '../texts'
import { IconButton } from '../ui/IconButton'
import { Menu } from '../ui/Menu'
import { notices } from '../ui/notices'
import { isMainWindow } from './boot/isMainWindow'
import { updateEntries } from './updates/updateEntries'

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
        {
          kind: 'submenu',
          label: t('appMenu.help'),
          entries: [
            { label: t('appMenu.ask'), onSelect: helpPanel.open },
            ...updateEntries(t),
            { label: t('appMenu.openLogs'), onSelect: () => void openLogs() },
          ],
        },
        { label: t('appMenu.about'), onSelect: () => void navigate(settingsPath('about')) },
        { kind: 'separator' },
        { label: t('settings.windowBehavior.closeBehavior.quit'), onSelect: () => hostBridge.appMenu.quit() },
      ]}
    >
      <IconButton label={t('appMenu.label')} icon={<MenuIcon size={16} />} />
    </Menu>
  )
}

async function openLogs(): Promise<void> {
  const { success } = await hostBridge.openLogsDirectory().catch(() => ({ success: false }))
  if (!success) notices.error(translate('settings.about.openLogsDirError'))
}
