/*
 * Brings the address, the stored panes and the measured area together into the views on screen.
 * The address says which session is open, the store holds the tree and the key of the pane in use,
 * and whatever moves the use elsewhere changes the store first and then navigates. When the tree
 * is a split that fits into the area, the layout yields a rectangle for each pane and a place for
 * each divider. Otherwise the pane in use takes the whole area, and the header offers a way to the
 * others.
 */
import { useCallback, useLayoutEffect, useRef } from 'react'
import { Navigate, useLocation, useNavigate } from 'react-router'
import { START_PATH, sessionPath } from '../../common/places'
import { selectionForPath } from '../../stores/chatSelection'
import { useStore } from '../../ui/useStore'
import { HeaderContent } from '../ContentHeader'
import type { Rect } from '../paneDrop'
import { fitsInto, type LaidOutBranch, type LaidOutPane, layoutSessionSplit } from '../sessionSplitGeometry'
import { focusPane } from './focusPane'
import { HiddenPanes } from './HiddenPanes'
import { PaneDivider, useDividerDrag } from './PaneDivider'
import { NEW_SESSION, type PaneTree, panesOf, type SessionPane } from './paneTree'
import { sessionPanes, withShown } from './SessionPaneStore'
import styles from './SessionPanes.module.css'
import { AS_IT_WAS, SessionPaneView } from './SessionPaneView'
import { type Span, useHeaderSpan } from './useHeaderSpan'
import { addBeside } from './useOpenBeside'
import { usePaneKeys } from './usePaneKeys'
import { useSessionDrop } from './useSessionDrop'
import { useSize } from './useSize'

/**
 * The key that newPane gives to the first pane of an empty tree. The view shown while no pane is
 * in use has the same one, so React keeps it when the store gets its first pane.
 */
const FIRST_PANE = 'pane-1'

/** The conversations of the window: one, or several side by side. The address names the one in use. */
export function SessionPanes() {
  const navigate = useNavigate()
  const store = sessionPanes()
  const { pathname } = useLocation()
  const stored = useStore(store)
  const openId = openIn(pathname, stored.root)
  // The store learns of a new address only in the effect below. Working out the same result here
  // lets this render show the session already.
  const { root, inUseKey } = openId ? withShown(stored, openId) : stored
  // Depends on what the address names, not on which pane is in use: after `store.use` the address
  // still names the previous session for a moment, and showing that one again would undo the step.
  useLayoutEffect(() => {
    if (openId) store.show(openId)
  }, [store, openId])

  const area = useRef<HTMLDivElement>(null)
  const size = useSize(area)
  const headerSpan = useHeaderSpan(area)
  const divider = useDividerDrag()
  const panes: LaidOutPane[] = []
  const branches: LaidOutBranch[] = []
  // A tree that doesn't fit stays in the store as it is, so the split comes back once there is
  // room.
  const isSplit = root?.type === 'split' && size.width > 0 && fitsInto(root, size)
  if (isSplit) layoutSessionSplit(root, { left: 0, top: 0, ...size }, divider.drag, panes, branches)
  const all = panesOf(root)
  const inUse = all.find(({ key }) => key === inUseKey)
  const shown = isSplit
    ? panes
    : [{ pane: inUse ?? { type: 'pane' as const, key: FIRST_PANE, sessionId: '' }, rect: { left: 0, top: 0, ...size } }]

  // Replaces the history entry, so going from pane to pane leaves no trail for the back button.
  // The state tells the pane that this is no new visit, and it keeps the location key it had.
  const goTo = useCallback(
    (sessionId: string) => void navigate(sessionPath(sessionId), { replace: true, flushSync: true, state: AS_IT_WAS }),
    [navigate],
  )
  const bringIntoUse = (key: string, sessionId: string) => {
    // Pointer, focus and drop events all lead here, often several for one click. The store is
    // asked, not the last render, so that the second one finds the work done.
    if (store.getSnapshot().inUseKey === key) return
    store.use(key)
    goTo(sessionId)
  }
  /** The view that has the focus may have gone, or be new. */
  const focusInUse = () => requestAnimationFrame(() => focusPane(store.getSnapshot().inUseKey))
  const close = (sessionId: string) => {
    // If the address went on naming the closed session, withShown would put it into a pane that
    // remains. Undefined means that nothing was closed, and the address stays.
    const next = store.close(sessionId)
    if (next) goTo(next)
    focusInUse()
  }
  const goToPane = ({ key, sessionId }: SessionPane) => {
    bringIntoUse(key, sessionId)
    focusInUse()
  }
  usePaneKeys((step) => {
    const place = all.findIndex(({ key }) => key === store.getSnapshot().inUseKey)
    // `at` counts negative places from the end: one step back from the first of three panes is
    // at(-1), the last. The list holds the panes that don't fit on screen, too.
    const next = all.length > 1 && all.at((place + step) % all.length)
    if (next) goToPane(next)
    return Boolean(next)
  })

  const drop = useSessionDrop(shown, ({ sessionId, paneKey, side }) => {
    const target = shown.find(({ pane }) => pane.key === paneKey)?.pane
    const moved = shown.find(({ pane }) => pane.sessionId === sessionId)?.pane
    if (!target?.sessionId || moved?.key === paneKey) return
    if (side) {
      if (addBeside(sessionId, target.sessionId, side)) goTo(sessionId)
    } else {
      // Without a side, a session that is already shown trades places with the target. Another one
      // takes over the target's pane: withShown puts it into the pane in use, so the target has to
      // be that pane before the address changes.
      if (moved) store.swap(moved.key, target.key)
      else store.use(target.key)
      goTo(sessionId)
    }
    focusInUse()
  })

  // The start of the app names no session, but the panes are those of last time.
  const isStart = pathname === START_PATH && root?.type === 'split'
  return (
    <div ref={area} role={isSplit ? 'main' : undefined} className={styles.area} {...drop.areaProps}>
      {isStart && inUse && <Navigate to={sessionPath(inUse.sessionId)} replace />}
      {(isStart ? [] : shown)
        .toSorted((a, b) => a.pane.key.localeCompare(b.pane.key)) // a view that moves in the document is built anew
        .map(({ pane, rect }) => {
          const { key } = pane
          // Counted in `shown`, since the sort by key above serves React alone. After the last
          // pane comes the first, so the last of three swaps with the first.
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
                    closeOthers: () => {
                      store.closeOthers(key)
                      focusInUse()
                    },
                    swapWithNext: () => next && store.swap(key, next.key),
                  },
                },
              })}
            />
          )
        })}
      {!isSplit && size.width > 0 && all.length > 1 && (
        <HeaderContent>
          <HiddenPanes panes={all} inUseKey={inUseKey} onShow={goToPane} />
        </HeaderContent>
      )}
      {branches.map((place) => (
        <PaneDivider key={place.branch.key} place={place} onDrag={divider.dragTo} onDragEnd={divider.end} />
      ))}
      {drop.isDragged && (
        <div className={styles.dropLayer} {...drop.layerProps}>
          {drop.preview && <div className={styles.preview} style={drop.preview} />}
        </div>
      )}
    </div>
  )
}

/** What the address names: a session, or a new one. Null while it leads elsewhere. */
function openIn(pathname: string, root: PaneTree | null): string | null {
  const selection = selectionForPath(pathname)
  if (selection?.kind === 'session') return selection.sessionId
  // With a split kept from last time, the start names nothing, and SessionPanes leads on to the
  // session in use.
  const isStart = pathname === START_PATH && root?.type !== 'split'
  return selection || isStart ? NEW_SESSION : null
}

/** Counted from the edges of the pane. */
const spanWithin = ({ left, right }: Span, { left: start, width }: Rect): Span => ({
  left: Math.max(0, left - start),
  right: Math.max(0, start + width - right),
})
