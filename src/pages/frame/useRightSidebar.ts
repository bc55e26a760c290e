/*
 * Joins the state of the right sidebar with what opens something in it. The sidebar lives in this
 * window, or detached in its own, and `useRightSidebar` reads whether it is open from the store
 * that fits. Requests for a tab, a web page or a review first try the sidebar window; if that
 * doesn't take them, the session's tabs are loaded, the right one is chosen and the sidebar opens
 * here.
 */
import { useEffect } from 'react'
import { type ReviewRequest, reviewRequests } from '../common/openReview'
import { useAppShortcut } from '../common/shortcuts'
import { sidebarTabPanel } from '../common/sidebarTabPanel'
import { showFailure } from '../common/tellFailure'
import { hostBridge } from '../host'
import { openWebPage, showInSidebarWindow, sidebarFocus, sidebarTabs, sidebarWindow } from '../panels/sidebar'
import { panelsOf, RIGHT_PANELS } from '../rightPanels'
import { useStore } from '../ui/useStore'
import { isMainWindow } from './boot/isMainWindow'
import { frameState } from './frameState'
import { useNewFilePanel } from './useNewFilePanel'
import { useSessionInUse } from './useSessionInUse'
import { useWebPanel } from './useWebPanel'

/** The right sidebar of the open session: in this window, or in a window of its own that belongs to the main one. */
export function useRightSidebar(sessionId: string | null) {
  const { rightSidebarOpen: isOpenHere, isRightSidebarWide } = useStore(frameState)
  const { detached, open } = useStore(sidebarWindow)
  // Only the main window heeds the detached state; in other windows the sidebar stays inside.
  const isDetached = isMainWindow && detached
  const isOpen = isDetached ? open : isOpenHere
  const panels = sessionId === null ? [] : panelsOf(sessionId)
  const exists = panels.length > 0
  // The file handler opens the sidebar of this window, so it is not registered while that is
  // detached.
  useNewFilePanel(sessionId, panels.some(({ id }) => id === 'file-browser') && !isDetached)
  // A tab that the sidebar of this session doesn't show would swallow the page.
  useWebPanel(
    sessionId,
    panels.some(({ id }) => id === 'web-browser'),
  )
  useSessionInUse(sessionId)

  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever goes to another session wants to see it.
  useEffect(() => frameState.widenRightSidebar(false), [sessionId])
  useEffect(() => {
    if (isMainWindow) hostBridge.rightSidebarWindow.setContext({ sessionId })
  }, [sessionId])
  useEffect(
    () =>
      reviewRequests.subscribe(() => {
        // The store may also change to having no request, and then there is nothing to show.
        const request = reviewRequests.getSnapshot()
        if (request) showReview(request).catch(showFailure)
      }),
    [],
  )
  useEffect(() => sidebarTabPanel.set(showTab), [])
  const hasNews = useNewTab(sessionId)

  const toggle = () => {
    if (!isDetached) {
      // `isOpen` is still the state before the toggle: an open sidebar is about to close, so the
      // focus leaves it, and a closed one gets it.
      if (isOpen) sidebarFocus.leave()
      else sidebarFocus.enter()
      return frameState.toggleRightSidebar()
    }
    const { rightSidebarWindow } = hostBridge
    const change = isOpen ? rightSidebarWindow.close() : rightSidebarWindow.open()
    change.catch(showFailure)
  }
  useAppShortcut(
    'toggle-right-sidebar',
    () => {
      toggle()
      return true
    },
    { enabled: exists },
  )
  const isHere = exists && !isDetached && isOpen
  return {
    state: exists ? (isOpen ? 'open' : 'closed') : 'none',
    isHere,
    isWide: isHere && isRightSidebarWide,
    /** A tab is there that nobody has looked at yet. */
    hasNews: !isOpen && hasNews,
    home: isMainWindow ? 'main-window' : 'session-window',
    toggle,
  } as const
}

/** Whether somebody else has opened a tab there. A sidebar that was never shown learns of its tabs by this. */
function useNewTab(sessionId: string | null): boolean {
  useEffect(
    () =>
      hostBridge.rightSidebarTabs.onChanged((changed) => {
        // Loading the tabs fills the store read below, so that the mark for news can appear while
        // the sidebar is closed.
        if (changed.sessionId === sessionId) void sidebarTabs.ensureSessionTabs(sessionId)
      }),
    [sessionId],
  )
  // A session whose tabs aren't loaded counts as having none, and so has no news. A kind without
  // `isNewIn` in its panel has none either.
  return useStore(sidebarTabs, (all) => {
    const { tabs = [] } = (sessionId !== null && all.get(sessionId)) || {}
    return tabs.some(({ kind, state }) => RIGHT_PANELS.find(({ id }) => id === kind)?.several?.isNewIn(state))
  })
}

async function showTab(sessionId: string, tabId: string, webPage?: string): Promise<void> {
  await sidebarTabs.ensureSessionTabs(sessionId)
  const isThere = sidebarTabs.getSessionTabs(sessionId)?.tabs.some(({ id }) => id === tabId)
  // The page is opened anew only when its tab is gone. With the tab still there, or without a
  // page, the tab itself is chosen.
  if (webPage !== undefined && !isThere) {
    if (await showInSidebarWindow.webPage(sessionId, webPage)) return
    await openWebPage(sessionId, webPage)
  } else {
    // True means that the sidebar window has taken it, and nothing must open here as well.
    if (await showInSidebarWindow.tab(sessionId, tabId)) return
    sidebarTabs.setActiveTab(sessionId, tabId)
  }
  sidebarFocus.enter()
  frameState.openRightSidebar()
}

async function showReview({ sessionId }: ReviewRequest): Promise<void> {
  if (await showInSidebarWindow.review()) return
  await sidebarTabs.ensureSessionTabs(sessionId)
  sidebarTabs.openSessionTab(sessionId, 'review')
  sidebarFocus.enter()
  frameState.openRightSidebar()
}
