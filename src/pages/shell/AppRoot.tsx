/*
 * Wraps the routed screens of the main window and connects shortcuts and menu commands to them.
 * Both ways end in the same two callbacks, which navigate to the settings or to a new session; the
 * sidebar is toggled directly in frameState. It stays mounted while the Outlet changes its screen.
 */
import { useCallback, useEffect } from 'react'
import { Outlet, useNavigate } from 'react-router'
import { hostBridge } from '../host'
import { settingsPath } from '../settings/path'
import { OwnerSessionSync } from '../stores/sessions/OwnerSessionSync'
import { CloseQuestion } from './CloseQuestion'
import { frameState } from './frame/frameState'
import { useAppShortcut } from './shortcuts'
import { useHiddenWindowMarker } from './useHiddenWindowMarker'
import { useSuppressNativeContextMenu } from './useSuppressNativeContextMenu'

/** What holds in every screen of the main window: menu commands, shortcuts and the rules of the page. */
export function AppRoot() {
  const navigate = useNavigate()
  const openSettings = useCallback((tab?: string) => void navigate(settingsPath(tab)), [navigate])
  const startSession = useCallback(() => void navigate('/cc-agent/new'), [navigate])

  useSuppressNativeContextMenu()
  useHiddenWindowMarker()
  useAppShortcut('open-settings', () => {
    openSettings()
    return true
  })
  useAppShortcut('new-maker', () => {
    startSession()
    return true
  })
  // What onCommand returns becomes the cleanup of the effect. The callbacks are memoized, so the
  // subscription is renewed when navigate changes and not on each render.
  useEffect(
    () =>
      hostBridge.appMenu.onCommand((command) => {
        // Commands that match none of the branches are ignored here.
        if (command === 'open-settings') openSettings()
        else if (command === 'open-about') openSettings('about')
        else if (command === 'new-maker' || command === 'new-maker-shortcut') startSession()
        else if (command === 'toggle-sidebar') frameState.toggleSidebar()
      }),
    [openSettings, startSession],
  )

  return (
    <>
      <OwnerSessionSync />
      <Outlet />
      <CloseQuestion />
    </>
  )
}
