import type { Rect } from './paneDrop'

/** What the geometry needs of the tree of sessions shown side by side in the chat pane. */
interface SessionSplitPane {
  readonly type: 'pane'
  readonly sessionId: string
  readonly minWidth: number
  readonly minHeight: number
}

interface SessionSplitBranch {
  readonly type: 'split'
  readonly key: string
  readonly direction: 'row' | 'column'
  /** The share of the first child. */
  readonly fraction: number
  readonly first: SessionSplitNode
  readonly second: SessionSplitNode
}

export type SessionSplitNode = SessionSplitPane | SessionSplitBranch

export interface LaidOutPane {
  readonly pane: SessionSplitPane
  readonly rect: Rect
}

export interface LaidOutBranch {
  readonly branch: SessionSplitBranch
  readonly rect: Rect
  readonly firstAxisSize: number
  readonly displayedFraction: number
}

const SESSION_SPLIT_DIVIDER = 1

/** Fills the two lists with the places of all panes and branches below a node. */
export function layoutSessionSplit(
  node: SessionSplitNode,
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
  const widest = available - minimumSize(second, direction)
  const wanted = Math.max(minimumSize(first, direction), Math.min(available * fraction, widest))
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

function minimumSize(node: SessionSplitNode, axis: 'row' | 'column'): number {
  if (node.type === 'pane') return axis === 'row' ? node.minWidth : node.minHeight
  const [first, second] = [minimumSize(node.first, axis), minimumSize(node.second, axis)]
  return node.direction === axis ? first + second + SESSION_SPLIT_DIVIDER : Math.max(first, second)
}
