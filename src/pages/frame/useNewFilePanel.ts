/*
 * Registers a handler that opens a file in the file browser of the right sidebar, as long as there
 * is a session and the panel is possible. It answers true once the file is shown, and false for a
 * path outside the session's folder.
 */
import { useEffect } from 'react'
import { newFilePanel } from '../common/fileOpening'
import { pathWithin } from '../common/pathWithin'
import { requestFile } from '../panels/files/requestedFile'
import { sidebarTabs } from '../panels/sidebar'
import { sessionStore } from '../stores/sessions'
import { frameState } from './frameState'

/** A file that the open session names is shown beside it, in a panel that opens for it. */
export function useNewFilePanel(sessionId: string | null, isPossible: boolean): void {
  useEffect(() => {
    if (!sessionId || !isPossible) return
    return newFilePanel.set(async (path, line) => {
      const folder = sessionStore.getSnapshot(sessionId).row?.workingDir
      if (!folder || pathWithin(path, folder) === undefined) return false
      // The session's tabs have to be there before one of them is opened.
      await sidebarTabs.ensureSessionTabs(sessionId)
      requestFile(path, line)
      sidebarTabs.openSessionTab(sessionId, 'file-browser')
      frameState.openRightSidebar()
      return true
    })
  }, [sessionId, isPossible])
}
