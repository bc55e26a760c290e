import { useContext, useRef, useState } from 'react'
import { Outlet, Route, Routes, useLocation, useNavigate } from 'react-router'
import { SESSION_ROUTE, sessionPath } from '../../common/places'
import { ViewBoundary } from '../../common/ViewBoundary'
import { useSession } from '../../stores/sessions'
import { useText } from '../../texts'
import { ChatView } from '../ChatView'
import { HeaderSlotContext } from '../ContentHeader'
import type { Rect } from '../paneDrop'
import { RouteFade } from '../RouteFade'
import { type PaneActions, PaneHeader } from './PaneHeader'
import { PaneKeyContext, WindowNavigateContext } from './PaneUse'
import { NEW_SESSION } from './paneTree'
import styles from './SessionPanes.module.css'
import type { Span } from './useHeaderSpan'

/** Goes with the address when a pane comes into use again as it was left. */
export const AS_IT_WAS = 'as-it-was'

interface SessionPaneViewProps {
  readonly paneKey: string
  /** Null: the pane shows what the address names, which is neither a session nor a new one. */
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
  const { pathname, key: visit, state } = useLocation()
  const navigate = useNavigate()
  const [ownSlot, setOwnSlot] = useState<HTMLElement | null>(null)
  const windowSlot = useContext(HeaderSlotContext)
  const isNew = sessionId === NEW_SESSION
  const name = useSession((!isNew && sessionId) || '', ({ row }) => row?.title)
  const title = isNew ? t('sidebar.newSession') : name || t('sessionList.untitled')
  const path = sessionId ? sessionPath(sessionId) : pathname
  // A look at another pane is no new visit.
  const ownVisit = useRef(visit)
  if (isInUse && state !== AS_IT_WAS) ownVisit.current = visit
  return (
    <div
      className={beside ? styles.pane : styles.whole}
      style={beside?.rect}
      data-pane={paneKey}
      data-draft={sessionId}
      data-in-use={(beside && isInUse) || undefined}
      {...(beside && {
        role: 'region',
        'aria-label': t('workspace.paneLabel', { title, place: beside.place, count: beside.count }),
        onPointerDownCapture: onUse,
        onFocusCapture: onUse,
        onDropCapture: onUse,
      })}
    >
      {beside && (
        <PaneHeader
          sessionId={isNew ? null : sessionId}
          span={beside.headerSpan}
          slotRef={setOwnSlot}
          actions={beside.actions}
        />
      )}
      <HeaderSlotContext value={beside ? ownSlot : windowSlot}>
        <PaneKeyContext value={beside ? paneKey : null}>
          <WindowNavigateContext value={navigate}>
            <RouteFade path={path}>
              <ViewBoundary>
                {sessionId ? (
                  // Each pane has an address of its own, whichever of them the window's address names.
                  <Routes location={{ pathname: path, key: ownVisit.current }}>
                    <Route path={sessionPath(NEW_SESSION)} element={<ChatView name="NewSessionView" />} />
                    <Route path={SESSION_ROUTE} element={<ChatView name="SessionView" />} />
                  </Routes>
                ) : (
                  <Outlet />
                )}
              </ViewBoundary>
            </RouteFade>
          </WindowNavigateContext>
        </PaneKeyContext>
      </HeaderSlotContext>
    </div>
  )
}
