/*
 * Joins the window's stores and hooks to what is drawn: a rail or sidebar on the left, then the
 * header above the workspace. The workspace reports its measured room to the session panes and
 * asks back how wide they must be. The route decides whether the conversations or a screen fill
 * the 'chat-main' panel, while the open session decides whether the right sidebar has content. The
 * subscriptions start with this component and last as long as it does.
 */
import { useEffect, useState } from 'react'
import { Outlet, useLocation } from 'react-router'
import { isOutsideChat } from '../common/places'
import { chatSection, useRememberedSection } from '../common/RouteHistory'
import { useCommand } from '../common/shortcuts'
import { RightSidebar } from '../panels/sidebar'
import { followInUse } from '../stores/inUse'
import { followPlugins } from '../stores/pluginPlaces'
import { useStore } from '../ui/useStore'
import { ContentHeader, HeaderSlotContext } from './ContentHeader'
import styles from './Frame.module.css'
import { frameState } from './frameState'
import { LeftSidebar } from './LeftSidebar'
import { sessionPanes } from './panes/SessionPaneStore'
import { SessionPanes } from './panes/SessionPanes'
import { SidebarRail } from './rail'
import { fitsInto, minimumSize } from './sessionSplitGeometry'
import { arrangement } from './sidebar/arrangement'
import { useSearchShortcut } from './sidebar/SearchField'
import { useOpenSessionId } from './sidebar/useOpenSessionId'
import { useGhostPanes } from './useGhostPanes'
import { useMarkedSessions } from './useMarkedSessions'
import { useRightSidebar } from './useRightSidebar'
import { useRouteSelectionSync } from './useRouteSelectionSync'
import { Workspace } from './Workspace'

/** The main window: sidebar, content header, and below it the workspace with its panes. */
export function Frame() {
  const { isSidebarShown, isSidebarOver, isRailShown } = useStore(frameState)
  const sessionId = useOpenSessionId()
  const panes = sessionPanes()
  // Needed for the least width of the conversations. Without a tree, or with one that doesn't fit
  // the room, that is 0 and Workspace falls back to CHAT_PANE_MIN_WIDTH; a tree that needs 900
  // pixels gives 900, to which Workspace adds its 1 for rounding.
  const paneTree = useStore(panes, ({ root }) => root)
  // State and not a ref: once the header hands over its element, the frame has to render again so
  // that the context carries it to the panels.
  const [headerSlot, setHeaderSlot] = useState<HTMLElement | null>(null)
  const rightSidebar = useRightSidebar(sessionId)
  const ghostPanes = useGhostPanes()

  useRememberedSection(chatSection)
  useRouteSelectionSync()
  useSearchShortcut()
  useMarkedSessions()
  // What start returns goes to React as the cleanup, so the braces are left out on purpose.
  useEffect(() => arrangement.start(), [])
  useEffect(followInUse, [])
  useEffect(followPlugins, [])
  useCommand('toggle-sidebar', frameState.toggleSidebar)
  // The key differs for each navigation, even to the same path. The effect below returns
  // hideSidebarOver as its cleanup, so the sidebar goes when the place is left and not when it is
  // first shown.
  const { key, pathname } = useLocation()
  const isScreen = isOutsideChat(pathname)
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever leaves this place has found what they came for.
  useEffect(() => frameState.hideSidebarOver, [key])

  return (
    <div className={styles.frame}>
      {isRailShown && <SidebarRail />}
      {isSidebarShown && <LeftSidebar isOver={isSidebarOver} />}
      <div className={styles.content}>
        <ContentHeader sessionId={sessionId} slotRef={setHeaderSlot} rightSidebar={rightSidebar} />
        <HeaderSlotContext value={headerSlot}>
          <Workspace
            chatMinWidthIn={(room) => (paneTree && fitsInto(paneTree, room) ? minimumSize(paneTree).width : 0)}
            onResize={panes.setRoom}
            isCovered={rightSidebar.isWide}
            onUncover={rightSidebar.isHere ? rightSidebar.toggle : ghostPanes.closeAll}
            isPanelVisible={(kind) =>
              kind === 'chat-main' || (kind === 'right-tabs' ? rightSidebar.isHere : kind in ghostPanes.panels)
            }
            names={ghostPanes.names}
            panels={{
              ...ghostPanes.panels,
              'chat-main': isScreen ? <Outlet /> : <SessionPanes />,
              'right-tabs': sessionId && (
                <RightSidebar
                  sessionId={sessionId}
                  home={rightSidebar.home}
                  isWide={rightSidebar.isWide}
                  onWiden={frameState.widenRightSidebar}
                />
              ),
            }}
          />
        </HeaderSlotContext>
      </div>
    </div>
  )
}
