import { useEffect } from 'react'
import { webPanel } from '../common/linkOpening'
import { pathWithin } from '../common/pathWithin'
import { openWebPage, showInSidebarWindow } from '../panels/sidebar'
import { sessionStore } from '../stores/sessions'
import { frameState } from './frameState'

/** Links of the open session can open beside it, in this window or in that of the sidebar. */
export function useWebPanel(sessionId: string | null, isPossible: boolean): void {
  useEffect(() => {
    if (!sessionId || !isPossible) return
    return webPanel.set(async (address) => {
      const folder = sessionStore.getSnapshot(sessionId).row?.workingDir
      // Of this computer's files the panel shows those of the project.
      if (!/^https?:/i.test(address) && (!folder || pathWithin(address, folder) === undefined)) return false
      if (await showInSidebarWindow.webPage(sessionId, address)) return true
      await openWebPage(sessionId, address)
      frameState.openRightSidebar()
      return true
    })
  }, [sessionId, isPossible])
}
