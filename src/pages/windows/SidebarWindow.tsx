/*
 * Shows the right sidebar in its own window and carries out the commands that the host sends to
 * it. The session to show comes from the sidebar window's store, and without one there is an empty
 * state. Commands take another way: each names its own session and acts on the tab store,
 * whichever session is on view.
 */
import type { SidebarCommand } from '@marnu/maker-shared/channels'
import { PanelRight } from 'lucide-react'
import { useEffect } from 'react'
import { openReview } from '../common/openReview'
import { hostBridge } from '../host'
import { createPageLogger } from '../log'
import { requestFile } from '../panels/files/requestedFile'
import { openWebPage, RightSidebar, sidebarTabs, sidebarWindow } from '../panels/sidebar'
import { sessionStore, useSession } from '../stores/sessions'
import { useText } from '../texts'
import { EmptyState } from '../ui/EmptyState'
import { useStore } from '../ui/useStore'
import { useTitle } from './useTitle'
import styles from './windows.module.css'

/** The right sidebar of the main window, for whichever session is open there. */
export function SidebarWindow() {
  const sessionId = useStore(sidebarWindow, ({ hostSessionId }) => hostSessionId)
  useEffect(() => {
    // The listener stands before the host hears that the window is ready, so a command sent in
    // answer finds it.
    const stop = hostBridge.rightSidebarWindow.onCommand((command) => void follow(command))
    hostBridge.rightSidebarWindow
      .presentationReady()
      .catch((failure: unknown) => createPageLogger('renderer/sidebar-window').warn('no commands come:', failure))
    return stop
  }, [])
  // The key makes React mount a new sidebar for another session, so no component state passes from
  // one to the other.
  return sessionId === null ? <NoSession /> : <SessionSidebar key={sessionId} sessionId={sessionId} />
}

function NoSession() {
  const t = useText()
  useTitle([t('rightSidebar.label')])
  return (
    <main className={styles.window}>
      <EmptyState icon={<PanelRight size={24} />} title={t('rightSidebar.window.noSession')} />
    </main>
  )
}

function SessionSidebar({ sessionId }: { readonly sessionId: string }) {
  const t = useText()
  const name = useSession(sessionId, ({ row }) => row?.title)
  // `||` and not `??`: an empty title gets the fallback too.
  useTitle([name || t('sessionList.untitled'), t('rightSidebar.label')])
  // What `activate` returns goes to React as the cleanup, for a change of session or the end of
  // the view.
  useEffect(() => sessionStore.activate(sessionId), [sessionId])
  return (
    <main className={styles.window}>
      <RightSidebar sessionId={sessionId} home="own-window" />
    </main>
  )
}

async function follow(command: SidebarCommand): Promise<void> {
  const { sessionId } = command
  // The session's tabs have to be there before one of them can be opened or made active.
  await sidebarTabs.ensureSessionTabs(sessionId)
  if (command.type === 'open-tab') {
    sidebarTabs.setActiveTab(sessionId, command.tabId)
  } else if (command.type === 'open-turn-review') {
    sidebarTabs.openSessionTab(sessionId, 'review')
    openReview(sessionId, { kind: 'turns', changeSetIds: command.changeSetIds }, command.selectedPath)
  } else if (command.type === 'open-web-browser') {
    await openWebPage(sessionId, command.url)
  } else {
    // What remains is a command for a file. Its tab is opened first, then the file is requested; a
    // line of null is passed on as undefined.
    sidebarTabs.openSessionTab(sessionId, 'file-browser')
    requestFile(command.absPath, command.line ?? undefined)
  }
}
