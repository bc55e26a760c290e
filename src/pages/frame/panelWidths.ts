import { withChildren } from '@marnu/maker-shared/layoutOperations'
import {
  CHAT_PANE_MIN_WIDTH,
  DEFAULT_PANE_MIN_WIDTH,
  type LayoutNode,
  type SplitChild,
  type SplitNode,
  type WorkspaceLayout,
} from '@marnu/maker-shared/workspaceLayout'

export type IsPanelVisible = (panelKind: string) => boolean

const everyPanel: IsPanelVisible = () => true

/** The root children that are shown, each with its share of the row. */
export function visibleRootShares(
  layout: WorkspaceLayout,
  isPanelVisible: IsPanelVisible = everyPanel,
): { readonly child: SplitChild; readonly share: number }[] {
  const root = layout.content
  if (root.type !== 'split' || root.direction !== 'row') return []
  const visible = root.children.filter((child) => isVisible(child.node, isPanelVisible))
  const sum = visible.reduce((total, child) => total + child.fraction, 0)
  return sum > 0 ? visible.map((child) => ({ child, share: child.fraction / sum })) : []
}

/**
 * A layout in which every visible panel has at least its minimum width, taken from the chat pane. Undefined when nothing
 * needs to change or the chat pane has too little to give.
 */
export function fitPanelsToMinimumWidths(
  layout: WorkspaceLayout,
  containerWidth: number,
  isPanelVisible: IsPanelVisible,
): WorkspaceLayout | undefined {
  const root = layout.content
  const shares = visibleRootShares(layout, isPanelVisible)
  const chat = shares.find(({ child }) => isChatPane(child.node))
  if (root.type !== 'split' || !chat || containerWidth <= 0) return undefined

  const raised = new Map<SplitChild, number>()
  let raise = 0
  for (const { child, share } of shares) {
    const minimum = minimumWidth(child.node, isPanelVisible) / containerWidth
    if (child === chat.child || share >= minimum) continue
    raised.set(child, minimum)
    raise += minimum - share
  }
  const chatShare = chat.share - raise
  if (!raised.size || chatShare * containerWidth < minimumWidth(chat.child.node, isPanelVisible)) return undefined

  raised.set(chat.child, chatShare)
  const sum = shares.reduce((total, { child }) => total + child.fraction, 0)
  const children = root.children.map((child) => {
    const share = raised.get(child)
    return share === undefined ? child : { ...child, fraction: share * sum }
  })
  return withChildren(layout, root.id, children)
}

/**
 * The layout after the handle before the visible root child at `index` has moved. Neither neighbour falls below its
 * minimum width.
 */
export function moveRootHandle(
  layout: WorkspaceLayout,
  containerWidth: number,
  index: number,
  pixels: number,
  isPanelVisible: IsPanelVisible,
): WorkspaceLayout {
  const root = layout.content
  const fitted = fitPanelsToMinimumWidths(layout, containerWidth, isPanelVisible) ?? layout
  const shares = visibleRootShares(fitted, isPanelVisible)
  const [left, right] = [shares[index - 1], shares[index]]
  if (root.type !== 'split' || !left || !right || containerWidth <= 0) return layout

  const room = ({ child, share }: typeof left) =>
    Math.max(0, share * containerWidth - minimumWidth(child.node, isPanelVisible))
  const moved = Math.min(room(right), Math.max(-room(left), pixels)) / containerWidth
  if (!moved) return layout
  const sum = shares.reduce((total, { child }) => total + child.fraction, 0)
  const children = (fitted.content as SplitNode).children.map((child) => {
    if (child === left.child) return { ...child, fraction: child.fraction + moved * sum }
    return child === right.child ? { ...child, fraction: child.fraction - moved * sum } : child
  })
  return withChildren(fitted, root.id, children)
}

export interface PanelWidthStyles {
  /** By panel kind. */
  readonly panelWidths: Readonly<Record<string, string>>
  /** By split id. */
  readonly splitWidths: Readonly<Record<string, string>>
}

/** The widths of everything beside the chat pane, which takes what is left. An override is a handle being dragged. */
export function panelWidthStyles(
  layout: WorkspaceLayout,
  shareOverrides: Readonly<Record<string, number>> = {},
  isPanelVisible: IsPanelVisible = everyPanel,
): PanelWidthStyles {
  const panelWidths: Record<string, string> = {}
  const splitWidths: Record<string, string> = {}
  const shares = visibleRootShares(layout, isPanelVisible)
  const chat = shares.find(({ child }) => isChatPane(child.node))
  const chatMinimum = chat ? minimumWidth(chat.child.node, isPanelVisible) : 0
  for (const { child, share } of shares) {
    const { node } = child
    if (isChatPane(node)) continue
    const percent = Number(((shareOverrides[node.id] ?? share) * 100).toFixed(4))
    const width = `clamp(${minimumWidth(node, isPanelVisible)}px, ${percent}cqw, 100cqw - ${chatMinimum}px)`
    if (node.type === 'pane') panelWidths[node.panelKind] = width
    else splitWidths[node.id] = width
  }
  return { panelWidths, splitWidths }
}

/** The same layout for a chat pane that needs another width. */
export function withChatMinimum(layout: WorkspaceLayout, minWidth: number): WorkspaceLayout {
  const root = layout.content
  if (root.type !== 'split') return layout
  const children = root.children.map((child) =>
    child.node.type === 'pane' && isChatPane(child.node) ? { ...child, node: { ...child.node, minWidth } } : child,
  )
  return withChildren(layout, root.id, children)
}

/** A split is in sight while any panel within it is. */
export function isVisible(node: LayoutNode, isPanelVisible: IsPanelVisible): boolean {
  return node.type === 'pane'
    ? isPanelVisible(node.panelKind)
    : node.children.some((child) => isVisible(child.node, isPanelVisible))
}

export function minimumWidth(node: LayoutNode, isPanelVisible: IsPanelVisible): number {
  if (node.type === 'pane') return node.minWidth ?? (isChatPane(node) ? CHAT_PANE_MIN_WIDTH : DEFAULT_PANE_MIN_WIDTH)
  const widths = node.children
    .filter((child) => isVisible(child.node, isPanelVisible))
    .map((child) => minimumWidth(child.node, isPanelVisible))
  return node.direction === 'row' ? widths.reduce((sum, width) => sum + width, 0) : Math.max(0, ...widths)
}

function isChatPane(node: LayoutNode): boolean {
  return node.type === 'pane' && node.panelKind === 'chat-main'
}
