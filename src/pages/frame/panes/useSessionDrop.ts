import { type DragEvent, useState } from 'react'
import type { Rect } from '../paneDrop'
import type { LaidOutPane } from '../sessionSplitGeometry'
import { draggedSession, isSessionDrag } from '../sidebar/sessionWindow'
import type { PaneSide } from './paneTree'

export interface SessionDrop {
  readonly sessionId: string
  readonly paneKey: string
  /** Without one the session takes the place of what the pane shows. */
  readonly side: PaneSide | undefined
}

/** How near to an edge, as a share of the pane, a drop counts for that edge. */
const EDGE = 0.3

/** Follows a session that is dragged over the panes. The preview is the room that it would get. */
export function useSessionDrop(panes: readonly LaidOutPane[], onDrop: (drop: SessionDrop) => void) {
  const [preview, setPreview] = useState<Rect | null>(null)
  const [isDragged, setDragged] = useState(false)
  const end = () => {
    setDragged(false)
    setPreview(null)
  }
  const targetOf = (event: DragEvent<HTMLElement>) => {
    const { left, top } = event.currentTarget.getBoundingClientRect()
    const [x, y] = [event.clientX - left, event.clientY - top]
    const target = panes.find(({ rect }) => isInside(rect, x, y))
    return target && { ...target, side: sideAt(target.rect, x, y) }
  }
  return {
    preview,
    /** While it is, a layer over the panes takes the events that editors and lists below would take. */
    isDragged,
    areaProps: {
      onDragEnterCapture: (event: DragEvent) => {
        if (isSessionDrag(event.dataTransfer)) setDragged(true)
      },
    },
    layerProps: {
      onDragOver: (event: DragEvent<HTMLElement>) => {
        if (!isSessionDrag(event.dataTransfer)) return
        event.preventDefault()
        event.dataTransfer.dropEffect = 'move'
        const target = targetOf(event)
        setPreview((former) => sameOr(former, target ? previewOf(target.rect, target.side) : null))
      },
      onDragLeave: end,
      onDrop: (event: DragEvent<HTMLElement>) => {
        const sessionId = draggedSession(event.dataTransfer)
        const target = targetOf(event)
        end()
        if (!sessionId) return
        event.preventDefault()
        if (target) onDrop({ sessionId, paneKey: target.pane.key, side: target.side })
      },
    },
  }
}

const isInside = ({ left, top, width, height }: Rect, x: number, y: number) =>
  x >= left && y >= top && x <= left + width && y <= top + height

export function sideAt({ left, top, width, height }: Rect, x: number, y: number): PaneSide | undefined {
  const [fromLeft, fromTop] = [(x - left) / width, (y - top) / height]
  const distances: readonly (readonly [PaneSide, number])[] = [
    ['left', fromLeft],
    ['right', 1 - fromLeft],
    ['top', fromTop],
    ['bottom', 1 - fromTop],
  ]
  const [side, distance] = distances.reduce((nearest, one) => (one[1] < nearest[1] ? one : nearest))
  return distance <= EDGE ? side : undefined
}

function previewOf(rect: Rect, side: PaneSide | undefined): Rect {
  const [width, height] = [rect.width / 2, rect.height / 2]
  switch (side) {
    case 'left':
      return { ...rect, width }
    case 'right':
      return { ...rect, width, left: rect.left + width }
    case 'top':
      return { ...rect, height }
    case 'bottom':
      return { ...rect, height, top: rect.top + height }
    case undefined:
      return rect
  }
}

const sameOr = (former: Rect | null, next: Rect | null) =>
  former && next && Object.entries(next).every(([key, value]) => former[key as keyof Rect] === value) ? former : next
