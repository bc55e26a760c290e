import { useCallback, useEffect } from 'react'
import { Outlet, useNavigate } from 'react-router'
import { swallowsActivationClick } from '../common/activationClick'
import { SCREENS, sessionPath } from '../common/places'
import { useAppShortcut } from '../common/shortcuts'
import { hostBridge } from '../host'
import { debugLog } from '../stores/debugLog'
import { OwnerSessionSync } from '../stores/sessions/OwnerSessionSync'
import { useStore } from '../ui/useStore'
import { installActivationClickSwallowing } from './activationClick'
import { CloseQuestion } from './CloseQuestion'
import { type Commands, useCommands } from './frameCommands'
import { MaintenanceRun } from './MaintenanceRun'
import { useAttentionCount } from './useAttentionCount'
import { useDeepLinks } from './useDeepLinks'
import { useHiddenWindowMarker } from './useHiddenWindowMarker'
import { useHostNotices } from './useHostNotices'
import { useSelectAll } from './useSelectAll'
import { useSuppressNativeContextMenu } from './useSuppressNativeContextMenu'
import { useWindowTitle } from './useWindowTitle'

/** What holds in every screen of the main window: menu commands, shortcuts and the rules of the page. */
export function AppRoot() {
  const commands = useCommands()

  useSuppressNativeContextMenu()
  useSelectAll()
  useHiddenWindowMarker()
  useWindowTitle()
  useAttentionCount()
  useEffect(
    () =>
      installActivationClickSwallowing({
        window,
        platform: hostBridge.platform,
        isEnabled: swallowsActivationClick.getSnapshot,
      }),
    [],
  )
  useAppShortcut('open-settings', () => {
    commands['open-settings']()
    return true
  })
  useAppShortcut('new-maker', () => {
    commands['new-maker']()
    return true
  })
  useEffect(() => hostBridge.appMenu.onCommand((command) => (commands as Commands)[command]?.()), [commands])
  const navigate = useNavigate()
  useEffect(
    () => hostBridge.turnNotifications.onClicked(({ sessionId }) => void navigate(sessionPath(sessionId))),
    [navigate],
  )
  const openSchedules = useCallback(() => void navigate(SCREENS.schedules.path), [navigate])
  useHostNotices(commands['open-about'], openSchedules)
  useDeepLinks()
  const isDebugLogOn = useStore(debugLog)
  useEffect(() => {
    hostBridge.ccSetDebugNet(isDebugLogOn).catch(() => {}) // a host that is ending
  }, [isDebugLogOn])

  return (
    <>
      <OwnerSessionSync />
      <Outlet />
      <CloseQuestion />
      <MaintenanceRun />
    </>
  )
}
