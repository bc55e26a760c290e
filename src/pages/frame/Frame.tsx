import { useState } from 'react'
import { Outlet } from 'react-router'
import { chatSection, useRememberedSection } from '../common/RouteHistory'
import { useAppShortcut } from '../common/shortcuts'
import { useText } from '../texts'
import { SplitHandle } from '../ui/SplitHandle'
import { useStore } from '../ui/useStore'
import { ContentHeader, HeaderSlotContext } from './ContentHeader'
import styles from './Frame.module.css'
import { frameState, SIDEBAR_WIDTH } from './frameState'
import { LeftSidebar } from './LeftSidebar'
import { RightSidebar } from './RightSidebar'
import { RouteFade } from './RouteFade'
import { useSearchShortcut } from './sidebar/SearchField'
import { useRouteSelectionSync } from './useRouteSelectionSync'
import { Workspace } from './Workspace'

/** The main window: sidebar, content header, and below it the workspace with its panes. */
export function Frame() {
  const t = useText()
  const { sidebarCollapsed, sidebarWidth, rightSidebarOpen } = useStore(frameState)
  const [headerSlot, setHeaderSlot] = useState<HTMLElement | null>(null)

  useRememberedSection(chatSection)
  useRouteSelectionSync()
  useSearchShortcut()
  useAppShortcut('toggle-sidebar', () => {
    frameState.toggleSidebar()
    return true
  })
  useAppShortcut('toggle-right-sidebar', () => {
    frameState.toggleRightSidebar()
    return true
  })

  return (
    <div className={styles.frame}>
      {!sidebarCollapsed && (
        <>
          <LeftSidebar width={sidebarWidth} />
          <SplitHandle
            label={t('sidebar.resize')}
            value={((sidebarWidth - SIDEBAR_WIDTH.min) / (SIDEBAR_WIDTH.max - SIDEBAR_WIDTH.min)) * 100}
            onMove={(pixels) => frameState.setSidebarWidth(frameState.getSnapshot().sidebarWidth + pixels)}
            onReset={() => frameState.setSidebarWidth(SIDEBAR_WIDTH.standard)}
          />
        </>
      )}
      <div className={styles.content}>
        <ContentHeader slotRef={setHeaderSlot} />
        <HeaderSlotContext value={headerSlot}>
          <Workspace
            isPanelVisible={(kind) => kind === 'chat-main' || (kind === 'right-tabs' && rightSidebarOpen)}
            panels={{
              'chat-main': (
                <RouteFade>
                  <Outlet />
                </RouteFade>
              ),
              'right-tabs': <RightSidebar />,
            }}
          />
        </HeaderSlotContext>
      </div>
    </div>
  )
}
