/*
 * Works out what dropping a dragged pane does and which area it would fill. `resolveDropIntent`
 * turns the pointer, the kinds of both panes and their root places into an intent, or undefined
 * when the drop does nothing; `dropPreviewRect` turns an intent into a rectangle. Pointer and
 * rectangles must share one coordinate system.
 */
import { isGhostPanelKind } from '@marnu/maker-shared/workspaceLayout'

export interface Rect {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
}

export type DropIntent = 'swap' | 'root-before' | 'root-after' | 'stack-before' | 'stack-after'

export interface PaneDrag {
  readonly pointerX: number
  readonly pointerY: number
  readonly paneRect: Rect
  readonly sourceKind: string
  readonly targetKind: string
  readonly sourceIsRootPane: boolean
  readonly targetIsRootPane: boolean
  readonly sourceRootIndex: number
  readonly targetRootIndex: number
}

/** How near to an edge, as a share of the pane, a drop counts for that edge. */
const edgeThreshold = 0.25

/** What dropping a pane here would do. Only ghost panels can go beside or above another pane; the others trade places. */
export function resolveDropIntent(drag: PaneDrag): DropIntent | undefined {
  const { pointerX, pointerY, paneRect } = drag
  const [fromLeft, fromTop] = [pointerX - paneRect.left, pointerY - paneRect.top]
  if (fromLeft < 0 || fromTop < 0 || fromLeft > paneRect.width || fromTop > paneRect.height) return undefined

  const swapsAtRoot =
    drag.sourceIsRootPane && drag.targetIsRootPane && drag.sourceRootIndex !== drag.targetRootIndex ? 'swap' : undefined
  // Other kinds ignore the edges and swap wherever they land, as long as the root index differs.
  if (!isGhostPanelKind(drag.sourceKind)) {
    return drag.sourceIsRootPane && drag.sourceRootIndex !== drag.targetRootIndex ? 'swap' : undefined
  }

  const ontoGhost = isGhostPanelKind(drag.targetKind)
  // A pane without width counts as hit in its middle, which avoids dividing by zero.
  const x = paneRect.width ? fromLeft / paneRect.width : 0.5
  const y = paneRect.height ? fromTop / paneRect.height : 0.5
  const edges: [DropIntent, number][] = [
    ['root-before', x],
    ['root-after', 1 - x],
  ]
  if (ontoGhost) edges.push(['stack-before', y], ['stack-after', 1 - y])
  // On a tie the earlier edge wins, so a corner goes to the root. At (190, 10) in a 200 by 100
  // pane, the right edge is 0.05 away and the top 0.1: 'root-after'.
  const [intent, distance] = edges.reduce((best, edge) => (edge[1] < best[1] ? edge : best))
  if (distance <= edgeThreshold) return intent
  return ontoGhost ? 'swap' : swapsAtRoot
}

/** The part of the window that a drop would fill. */
export function dropPreviewRect(intent: DropIntent, paneRect: Rect, rootRect: Rect, swapAtRoot = false): Rect {
  // Beside the root means half of the whole root area, stacking means half of the target pane.
  const atRoot = intent === 'root-before' || intent === 'root-after' || (intent === 'swap' && swapAtRoot)
  const rect = atRoot ? rootRect : paneRect
  const [halfWidth, halfHeight] = [rect.width / 2, rect.height / 2]
  switch (intent) {
    case 'swap':
      return rect
    case 'root-before':
      return { ...rect, width: halfWidth }
    case 'root-after':
      return { ...rect, left: rect.left + halfWidth, width: halfWidth }
    case 'stack-before':
      return { ...rect, height: halfHeight }
    case 'stack-after':
      return { ...rect, top: rect.top + halfHeight, height: halfHeight }
  }
}
