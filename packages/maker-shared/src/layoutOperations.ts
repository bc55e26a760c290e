/*
 * Makes changed copies of a workspace layout and looks up where a pane stands in it. An operation
 * checks its arguments, builds new children for one split and hands them to withChildren, which
 * rebuilds the tree around them. The outcome goes through applied, where validateLayout has the
 * last word. A refused operation returns the layout it was given, together with the reason, so the
 * input is never changed in place.
 */
import {
  FRACTION_TOLERANCE,
  type LayoutNode,
  type LayoutOperationResult,
  MIN_CHILD_FRACTION,
  normalizeFractions,
  type SplitChild,
  type SplitNode,
  validateLayout,
  type WorkspaceLayout,
} from './workspaceLayout'

/** Gives one child of a split a new share; the others keep their proportions in the rest. */
export function setSplitChildFraction(
  layout: WorkspaceLayout,
  splitId: string,
  childIndex: number,
  fraction: number,
): LayoutOperationResult {
  const refuse = refusal(layout)
  if (!(Number.isFinite(fraction) && fraction > 0 && fraction < 1)) {
    return refuse('fraction must be between 0 and 1 (exclusive)')
  }
  if (!Number.isInteger(childIndex)) return refuse(`child index must be an integer: ${childIndex}`)
  const split = findSplit(layout.content, splitId)
  if (!split) return refuse(`split not found: ${splitId}`)
  if (!split.children[childIndex]) return refuse(`child index out of range: ${childIndex}`)

  // The others are scaled among themselves first, so that only their proportions count below. From
  // 0.5, 0.3 and 0.2 with the first set to 0.6, the others become 0.6 and 0.4 here and end at 0.24
  // and 0.16.
  const others = normalizeFractions(split.children.filter((_, index) => index !== childIndex))
  const children = split.children.map((child, index) => {
    if (index === childIndex) return { ...child, fraction }
    // The list of others lacks the changed child, so whatever stood behind it is found one place
    // lower.
    const share = others[index < childIndex ? index : index - 1]?.fraction ?? 0
    return { ...child, fraction: share * (1 - fraction) }
  })
  return applied('setSplitChildFraction', layout, withChildren(layout, splitId, normalizeFractions(children)))
}

/** Two children of the root split, found by a pane they hold, exchange places and keep their shares. */
export function swapRootSplitChildrenByKind(
  layout: WorkspaceLayout,
  panelKindA: string,
  panelKindB: string,
): LayoutOperationResult {
  const refuse = refusal(layout)
  const root = layout.content
  if (root.type !== 'split') return refuse('content is not a split')
  const indexOf = (kind: string) => root.children.findIndex((child) => holdsPanelKind(child.node, kind))
  // The first root child that holds the kind at any depth counts. Two kinds inside one nested
  // split therefore give the same index, which is refused below.
  const [a, b] = [indexOf(panelKindA), indexOf(panelKindB)]
  if (a < 0 || b < 0) return refuse(`pane kind not found: ${a < 0 ? panelKindA : panelKindB}`)
  if (a === b) return refuse('cannot swap within the same root child')

  // With a = 0 and b = 2 among three children the order is 2, 1, 0. The fractions travel inside
  // the children, so nothing has to be normalized.
  const order = root.children.map((_, index) => (index === a ? b : index === b ? a : index))
  const children = order.flatMap((index) => root.children[index] ?? [])
  return applied('swapRootSplitChildrenByKind', layout, withChildren(layout, root.id, children))
}

/** Moves a share of a split from one child to another, as the handle between them does. */
export function transferSplitFraction(
  layout: WorkspaceLayout,
  splitId: string,
  fromIndex: number,
  toIndex: number,
  amount: number,
): LayoutOperationResult {
  const refuse = refusal(layout)
  if (!Number.isFinite(amount) || amount === 0) return refuse('amount must be a non-zero finite number')
  if (!Number.isInteger(fromIndex) || !Number.isInteger(toIndex) || fromIndex === toIndex) {
    return refuse('invalid child indices')
  }
  const split = findSplit(layout.content, splitId)
  if (!split) return refuse(`split not found: ${splitId}`)
  const [from, to] = [split.children[fromIndex], split.children[toIndex]]
  if (!from || !to) return refuse('child index out of range')
  // A negative amount moves the share the other way, so either child can be the one that shrinks
  // and both are checked. The tolerance lets a child land on the minimum despite floating-point
  // rounding.
  if (Math.min(from.fraction - amount, to.fraction + amount) < MIN_CHILD_FRACTION - FRACTION_TOLERANCE) {
    return refuse(`transfer would shrink a child below ${MIN_CHILD_FRACTION}`)
  }

  const children = split.children.map((child) => {
    if (child === from) return { ...child, fraction: child.fraction - amount }
    return child === to ? { ...child, fraction: child.fraction + amount } : child
  })
  return applied('transferSplitFraction', layout, withChildren(layout, splitId, normalizeFractions(children)))
}

export interface PanePosition {
  readonly rootIndex: number
  /** The place inside a column at that root place, or undefined when the root child is the pane itself. */
  readonly columnIndex?: number
}

/** Where a pane stands in a row of panes and columns of panes. */
export function findPanePosition(layout: WorkspaceLayout, panelKind: string): PanePosition | undefined {
  const root = layout.content
  if (root.type !== 'split' || root.direction !== 'row') return undefined
  for (const [rootIndex, { node }] of root.children.entries()) {
    if (node.type === 'pane') {
      if (node.panelKind === panelKind) return { rootIndex }
    } else if (node.direction === 'column') {
      // Only panes directly in the column count; one inside a further split is passed over, though
      // holdsPanelKind would find it.
      const columnIndex = node.children.findIndex((child) => isPaneOfKind(child.node, panelKind))
      if (columnIndex >= 0) return { rootIndex, columnIndex }
    }
  }
  return undefined
}

/** The same layout with other children in one split. */
export function withChildren(
  layout: WorkspaceLayout,
  splitId: string,
  children: readonly SplitChild[],
): WorkspaceLayout {
  const rebuild = (node: LayoutNode): LayoutNode => {
    if (node.type === 'pane') return node
    // The new children go in as given, without a descent into them. An unknown id changes nothing
    // and raises no error, so callers must make sure that the split exists.
    if (node.id === splitId) return { ...node, children }
    return { ...node, children: node.children.map((child) => ({ ...child, node: rebuild(child.node) })) }
  }
  return { ...layout, content: rebuild(layout.content) }
}

function refusal(layout: WorkspaceLayout) {
  return (reason: string): LayoutOperationResult => ({ layout, applied: false, reason })
}

/**
 * A fault found in the new layout discards it whole, and the caller keeps the one from before.
 */
function applied(operation: string, before: WorkspaceLayout, after: WorkspaceLayout): LayoutOperationResult {
  const fault = validateLayout(after)
  if (fault !== null) return { layout: before, applied: false, reason: `${operation} rejected: ${fault}` }
  return { layout: after, applied: true }
}

/**
 * Depth first, and the first match wins. withChildren also replaces matches in separate branches,
 * so ids must be unique within a layout.
 */
function findSplit(node: LayoutNode, id: string): SplitNode | undefined {
  if (node.type === 'pane') return undefined
  if (node.id === id) return node
  for (const child of node.children) {
    const found = findSplit(child.node, id)
    if (found) return found
  }
  return undefined
}

function holdsPanelKind(node: LayoutNode, panelKind: string): boolean {
  return node.type === 'pane'
    ? node.panelKind === panelKind
    : node.children.some((child) => holdsPanelKind(child.node, panelKind))
}

function isPaneOfKind(node: LayoutNode, panelKind: string): boolean {
  return node.type === 'pane' && node.panelKind === panelKind
}
