import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { Navigate, useLocation, useNavigate } from 'react-router'
import { areShortcutsBlocked } from '../../common/shortcuts'
import { selectionForPath } from '../../stores/chatSelection'
import { useText } from '../../texts'
import { SplitHandle } from '../../ui/SplitHandle'
import { useStore } from '../../ui/useStore'
import type { Rect } from '../paneDrop'
import { fitsInto, type LaidOutBranch, type LaidOutPane, layoutSessionSplit } from '../sessionSplitGeometry'
import { sessionPath } from '../sidebar/useSessionActions'
import { focusPane } from './focusPane'
import { panesOf } from './paneTree'
import { sessionPanes, withShown } from './SessionPaneStore'
import styles from './SessionPanes.module.css'
import { SessionPaneView } from './SessionPaneView'
import { type Span, useHeaderSpan } from './useHeaderSpan'
import { addBeside } from './useOpenBeside'
import { useSessionDrop } from './useSessionDrop'
import { useSize } from './useSize'

const FIRST_PANE = 'pane-1'

interface SplitDrag {
  readonly key: string
  readonly fraction: number
}

/** The conversations of the window: one, or several side by side. The address names the one in use. */
export function SessionPanes() {
  const t = useText()
  const navigate = useNavigate()
  const store = sessionPanes()
  const { pathname } = useLocation()
  const selection = selectionForPath(pathname)
  const openId = selection?.kind === 'session' ? selection.sessionId : null
  const stored = useStore(store)
  const { root, inUseKey } = openId ? withShown(stored, openId) : stored
  useLayoutEffect(() => {
    if (openId) store.show(openId)
  }, [store, openId])

  const area = useRef<HTMLDivElement>(null)
  const size = useSize(area)
  const headerSpan = useHeaderSpan(area)
  const [drag, setDrag] = useState<SplitDrag>()
  const latestDrag = useRef(drag)
  const dragTo = (next: SplitDrag | undefined) => {
    latestDrag.current = next
    setDrag(next)
  }
  const panes: LaidOutPane[] = []
  const branches: LaidOutBranch[] = []
  const isSplit = root?.type === 'split' && size.width > 0 && fitsInto(root, size)
  if (isSplit) layoutSessionSplit(root, { left: 0, top: 0, ...size }, drag, panes, branches)
  const inUse = panesOf(root).find(({ key }) => key === inUseKey)
  const shown = isSplit
    ? panes
    : [{ pane: inUse ?? { type: 'pane' as const, key: FIRST_PANE, sessionId: '' }, rect: { left: 0, top: 0, ...size } }]

  const goTo = useCallback(
    (sessionId: string) => void navigate(sessionPath(sessionId), { replace: true, flushSync: true }),
    [navigate],
  )
  const bringIntoUse = (key: string, sessionId: string) => {
    if (store.getSnapshot().inUseKey === key) return
    store.use(key)
    goTo(sessionId)
  }
  const goAndFocus = (key: string, sessionId: string) => {
    bringIntoUse(key, sessionId)
    requestAnimationFrame(() => focusPane(key))
  }
  const close = (sessionId: string) => {
    const next = store.close(sessionId)
    const pane = panesOf(store.getSnapshot().root).find((one) => one.sessionId === next)
    if (!pane) return
    goTo(pane.sessionId)
    requestAnimationFrame(() => focusPane(pane.key))
  }
  usePaneKeys((step) => {
    const place = panes.findIndex(({ pane }) => pane.key === store.getSnapshot().inUseKey)
    const next = panes.at((place + step) % panes.length)?.pane
    if (next) goAndFocus(next.key, next.sessionId)
    return next !== undefined
  })

  const drop = useSessionDrop(shown, ({ sessionId, paneKey, side }) => {
    const target = shown.find(({ pane }) => pane.key === paneKey)?.pane
    const moved = shown.find(({ pane }) => pane.sessionId === sessionId)?.pane
    if (!target || moved?.key === paneKey) return
    if (side && target.sessionId) {
      if (addBeside(sessionId, target.sessionId, side)) goTo(sessionId)
    } else {
      if (moved) store.swap(moved.key, target.key)
      else store.use(target.key)
      goTo(sessionId)
    }
  })

  // The start of the app names no session, but the panes are those of last time.
  if (pathname === '/cc-agent' && inUse && root?.type === 'split') {
    return <Navigate to={sessionPath(inUse.sessionId)} replace />
  }
  return (
    <div ref={area} className={styles.area} {...drop.areaProps}>
      {shown
        .toSorted((a, b) => a.pane.key.localeCompare(b.pane.key)) // a view that moves in the document is built anew
        .map(({ pane, rect }) => {
          const { key } = pane
          const place = shown.findIndex((other) => other.pane === pane)
          const next = shown[(place + 1) % shown.length]?.pane
          const isInUse = key === inUseKey
          return (
            <SessionPaneView
              key={key}
              paneKey={key}
              sessionId={isInUse || !isSplit ? openId : pane.sessionId}
              isInUse={isInUse}
              onUse={() => bringIntoUse(key, pane.sessionId)}
              {...(isSplit && {
                beside: {
                  rect,
                  // The upper panes have their names in the window's header.
                  headerSpan: rect.top ? undefined : spanWithin(headerSpan, rect),
                  place: place + 1,
                  count: shown.length,
                  actions: {
                    close: () => close(pane.sessionId),
                    closeOthers: () => store.closeOthers(key),
                    swapWithNext: () => next && store.swap(key, next.key),
                  },
                },
              })}
            />
          )
        })}
      {branches.map(({ branch, rect, firstAxisSize, displayedFraction }) => {
        const isRow = branch.direction === 'row'
        const available = (isRow ? rect.width : rect.height) - 1
        return (
          <div
            key={branch.key}
            className={styles[branch.direction]}
            style={
              isRow
                ? { ...rect, left: rect.left + firstAxisSize, width: 1 }
                : { ...rect, top: rect.top + firstAxisSize, height: 1 }
            }
          >
            <SplitHandle
              label={t('workspace.resizePanes')}
              direction={branch.direction}
              value={displayedFraction * 100}
              onMove={(pixels) => dragTo({ key: branch.key, fraction: (firstAxisSize + pixels) / available })}
              onMoveEnd={() => {
                if (latestDrag.current) store.resize(branch.key, latestDrag.current.fraction)
                dragTo(undefined)
              }}
              onReset={() => store.resize(branch.key, 0.5)}
            />
          </div>
        )
      })}
      {drop.isDragged && (
        <div className={styles.dropLayer} {...drop.layerProps}>
          {drop.preview && <div className={styles.preview} style={drop.preview} />}
        </div>
      )}
    </div>
  )
}

/** Counted from the edges of the pane. */
const spanWithin = ({ left, right }: Span, { left: start, width }: Rect): Span => ({
  left: Math.max(0, left - start),
  right: Math.max(0, start + width - right),
})

/** F6 walks through the panes, as it does elsewhere on the desktop. */
function usePaneKeys(walk: (step: 1 | -1) => boolean): void {
  const latest = useRef(walk)
  latest.current = walk
  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'F6' || event.ctrlKey || event.altKey || event.metaKey || areShortcutsBlocked()) return
      if (latest.current(event.shiftKey ? -1 : 1)) event.preventDefault()
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [])
}
