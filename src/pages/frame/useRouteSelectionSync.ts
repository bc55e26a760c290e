import { useEffect } from 'react'
import { useLocation } from 'react-router'
import { chatSelection, selectionForPath } from '../stores/chatSelection'

/** Keeps the chat selection in step with the address. */
export function useRouteSelectionSync(): void {
  const { pathname } = useLocation()
  useEffect(() => {
    const selection = selectionForPath(pathname)
    if (selection) chatSelection.select(selection)
  }, [pathname])
}
