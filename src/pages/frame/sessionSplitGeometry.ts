/*
 * Turns a tree of splits into rectangles for its panes and branches. The layout walks down from
 * the root, divides each rectangle along the split's direction and adds to lists that the caller
 * owns and should hand over empty. The minimum sizes are computed from the same tree, both to
 * limit a split and to tell whether a tree fits a room.
 */
import type { Rect } from './paneDrop'
import type { PaneSplit, PaneTree, SessionPane } from './panes/paneTree'

export interface LaidOutPane {
  readonly pane: SessionPane
  readonly rect: Rect
}

export interface LaidOutBranch {
  readonly branch: PaneSplit
  readonly rect: Rect
  readonly firstAxisSize: number
  /**
   * The share after limiting, which can differ from the stored fraction.
   */
  readonly displayedFraction: number
}

/**
 * Layout and minimum size must both count it, or a tree in exactly its minimum room would not fit.
 */
const SESSION_SPLIT_DIVIDER = 1
/** What a conversation needs to be read and answered. */
export const SESSION_PANE_MIN = { width: 360, height: 300 } as const

/** Fills the two lists with the places of all panes and branches below a node. */
export function layoutSessionSplit(
  node: PaneTree,
  rect: Rect,
  dragOverride: { readonly key: string; readonly fraction: number } | undefined,
  panesOut: LaidOutPane[],
  branchesOut: LaidOutBranch[],
): void {
  if (node.type === 'pane') {
    panesOut.push({ pane: node, rect })
    return
  }
  const { direction, first, second } = node
  const isRow = direction === 'row'
  const available = Math.max(0, (isRow ? rect.width : rect.height) - SESSION_SPLIT_DIVIDER)
  const fraction = dragOverride?.key === node.key ? dragOverride.fraction : node.fraction
  const axis = isRow ? 'width' : 'height'
  // The second side's minimum limits the first: of 1000 available, a fraction of 0.8 asks for 800,
  // but a second pane that needs 360 leaves 640. When both minimums cannot be met, the first side
  // wins: of 600 it gets 360 and the second 240.
  const widest = available - minimumSize(second)[axis]
  const wanted = Math.max(minimumSize(first)[axis], Math.min(available * fraction, widest))
  // In less room than the first minimum, the first side takes everything and the rest is 0, never
  // negative.
  const firstAxisSize = Math.min(Math.max(0, wanted), available)
  const rest = available - firstAxisSize
  const start = firstAxisSize + SESSION_SPLIT_DIVIDER

  branchesOut.push({
    branch: node,
    rect,
    firstAxisSize,
    displayedFraction: available ? firstAxisSize / available : node.fraction,
  })
  const firstRect = isRow ? { ...rect, width: firstAxisSize } : { ...rect, height: firstAxisSize }
  const secondRect = isRow
    ? { ...rect, left: rect.left + start, width: rest }
    : { ...rect, top: rect.top + start, height: rest }
  layoutSessionSplit(first, firstRect, dragOverride, panesOut, branchesOut)
  layoutSessionSplit(second, secondRect, dragOverride, panesOut, branchesOut)
}

export interface Size {
  readonly width: number
  readonly height: number
}

export function minimumSize(node: PaneTree): Size {
  if (node.type === 'pane') return SESSION_PANE_MIN
  // Two panes in a row need 721 by 300, in a column 360 by 601.
  const [first, second] = [minimumSize(node.first), minimumSize(node.second)]
  return node.direction === 'row'
    ? {
        width: first.width + second.width + SESSION_SPLIT_DIVIDER,
        height: Math.max(first.height, second.height),
      }
    : {
        width: Math.max(first.width, second.width),
        height: first.height + second.height + SESSION_SPLIT_DIVIDER,
      }
}

export const fitsInto = (node: PaneTree, room: Size): boolean => {
  const { width, height } = minimumSize(node)
  return width <= room.width && height <= room.height
}
