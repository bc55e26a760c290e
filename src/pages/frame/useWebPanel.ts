import { useEffect } from 'react'
import { webPanel } from '../common/linkOpening'
import { openWebPage, showInSidebarWindow } from '../panels/sidebar'
import { frameState } from './frameState'

/** Links of the open session can open beside it, in this window or in that of the sidebar. */
export function useWebPanel(sessionId: string | null, isPossible: boolean): void {
  useEffect(() => {
    if (!sessionId || !isPossible) return
    return webPanel.set(async (address) => {
      if (await showInSidebarWindow.webPage(sessionId, address)) return true
      await openWebPage(sessionId, address)
      frameState.openRightSidebar()
      return true
    })
  }, [sessionId, isPossible])
}
