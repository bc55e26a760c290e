import { useContext, useState } from 'react'
import { Outlet, Route, Routes, useLocation } from 'react-router'
import { ViewBoundary } from '../../common/ViewBoundary'
import { useSession } from '../../stores/sessions'
import { useText } from '../../texts'
import { ChatView } from '../ChatView'
import { HeaderSlotContext } from '../ContentHeader'
import type { Rect } from '../paneDrop'
import { RouteFade } from '../RouteFade'
import { sessionPath } from '../sidebar/useSessionActions'
import { type PaneActions, PaneHeader } from './PaneHeader'
import { PaneKeyContext } from './PaneUse'
import styles from './SessionPanes.module.css'
import type { Span } from './useHeaderSpan'

interface SessionPaneViewProps {
  readonly paneKey: string
  /** Null: the pane shows what the address names, which is no session. */
  readonly sessionId: string | null
  readonly isInUse: boolean
  /** Given while others stand beside it. */
  readonly beside?: {
    readonly rect: Rect
    readonly headerSpan: Span | undefined
    readonly place: number
    readonly count: number
    readonly actions: PaneActions
  }
  readonly onUse: () => void
}

/** One of the sessions side by side. Alone, it is the whole view and has no frame of its own. */
export function SessionPaneView({ paneKey, sessionId, isInUse, beside, onUse }: SessionPaneViewProps) {
  const t = useText()
  const { pathname } = useLocation()
  const [ownSlot, setOwnSlot] = useState<HTMLElement | null>(null)
  const windowSlot = useContext(HeaderSlotContext)
  const name = useSession(sessionId ?? '', ({ row }) => row?.title)
  const title = sessionId ? name || t('sessionList.untitled') : t('sidebar.newSession')
  const path = sessionId ? sessionPath(sessionId) : pathname
  return (
    <div
      className={beside ? styles.pane : styles.whole}
      style={beside?.rect}
      data-pane={paneKey}
      data-in-use={(beside && isInUse) || undefined}
      {...(beside && {
        role: 'group',
        'aria-label': t('workspace.paneLabel', { title, place: beside.place, count: beside.count }),
        onPointerDownCapture: onUse,
        onFocusCapture: onUse,
        onDropCapture: onUse,
      })}
    >
      {beside && (
        <PaneHeader sessionId={sessionId} span={beside.headerSpan} slotRef={setOwnSlot} actions={beside.actions} />
      )}
      <HeaderSlotContext value={beside ? ownSlot : windowSlot}>
        <PaneKeyContext value={beside ? paneKey : null}>
          <RouteFade path={path}>
            <ViewBoundary>
              {sessionId ? (
                // Each pane has an address of its own, whichever of them the window's address names.
                <Routes location={path}>
                  <Route path="/cc-agent/:sessionId" element={<ChatView name="SessionView" />} />
                </Routes>
              ) : (
                <Outlet />
              )}
            </ViewBoundary>
          </RouteFade>
        </PaneKeyContext>
      </HeaderSlotContext>
    </div>
  )
}
