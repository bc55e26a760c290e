import { Outlet } from 'react-router'
import { GhostHost } from './GhostHost'
import { useGhostNews } from './useGhostNews'
import { useHiddenWindowMarker } from './useHiddenWindowMarker'
import { useSuppressNativeContextMenu } from './useSuppressNativeContextMenu'

/** What holds in the small windows beside the main one. */
export function WindowRoot() {
  useSuppressNativeContextMenu()
  useHiddenWindowMarker()
  useGhostNews()
  return (
    <>
      <Outlet />
      <GhostHost />
    </>
  )
}
