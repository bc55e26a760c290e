/*
 * Draws the line between two parts of a split and turns a pull on it into a new share for the
 * first part. While the pull lasts, the share lives in the hook's state, and the pane store hears
 * of it once, when the line is let go.
 */
import { useRef, useState } from 'react'
import { useText } from '../../texts'
import { SplitHandle } from '../../ui/SplitHandle'
import type { LaidOutBranch } from '../sessionSplitGeometry'
import { sessionPanes } from './SessionPaneStore'
import styles from './SessionPanes.module.css'

export interface DividerDrag {
  readonly key: string
  readonly fraction: number
}

/** The share that a divider has while it is dragged; it is kept once it is let go. */
export function useDividerDrag() {
  const [drag, setDrag] = useState<DividerDrag>()
  // A handler can run before the last share has been rendered, so `end` reads it here and not from
  // `drag`, which belongs to an earlier render.
  const latest = useRef(drag)
  const dragTo = (next: DividerDrag | undefined) => {
    latest.current = next
    setDrag(next)
  }
  const end = () => {
    if (latest.current) sessionPanes().resize(latest.current.key, latest.current.fraction)
    dragTo(undefined)
  }
  return { drag, dragTo, end }
}

interface PaneDividerProps {
  readonly place: LaidOutBranch
  readonly onDrag: (drag: DividerDrag) => void
  readonly onDragEnd: () => void
}

/** The line between two panes, or between groups of them. */
export function PaneDivider({ place, onDrag, onDragEnd }: PaneDividerProps) {
  const t = useText()
  const { branch, rect, firstAxisSize, displayedFraction } = place
  const { key, direction } = branch
  const isRow = direction === 'row'
  // One pixel goes to the line itself: of a width of 801, 800 remain, and a first part of 400
  // moved by 80 gets 480 / 800 = 0.6. The result isn't limited here; withFraction does that when
  // it is stored.
  const available = (isRow ? rect.width : rect.height) - 1
  const line = isRow ? { left: rect.left + firstAxisSize, width: 1 } : { top: rect.top + firstAxisSize, height: 1 }
  return (
    <div className={styles[direction]} style={{ ...rect, ...line }}>
      <SplitHandle
        label={t('workspace.resizePanes')}
        direction={direction}
        value={displayedFraction * 100}
        onMove={(pixels) => onDrag({ key, fraction: (firstAxisSize + pixels) / available })}
        onMoveEnd={onDragEnd}
        onReset={() => sessionPanes().resize(key, 0.5)}
      />
    </div>
  )
}
