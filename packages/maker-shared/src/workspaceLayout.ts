/*
 * Builds, checks and changes the tree of panes without altering the layout passed in. Stored or
 * received values enter through `coerceLayout`, which falls back to the default layout when
 * `validateLayout` names a fault. Inserting and closing panes rescale the affected children with
 * `normalizeFractions`, and an insertion is validated before it is handed out. Ghost panes are
 * recognised by the prefix of their `panelKind`, whereas node ids have to be unique across
 * sidebar, content and floating panes.
 */
import { isRecord } from './records'

export interface PaneNode {
  readonly type: 'pane'
  readonly id: string
  readonly panelKind: string
  readonly minWidth?: number
  /** Only the sidebar pane has an edge. */
  readonly edge?: 'left'
}

export interface SplitNode {
  readonly type: 'split'
  readonly id: string
  readonly direction: 'row' | 'column'
  readonly children: readonly SplitChild[]
}

export interface SplitChild {
  readonly fraction: number
  readonly node: LayoutNode
}

export type LayoutNode = PaneNode | SplitNode

/** The tree of panes and splits that fills the main window. */
export interface WorkspaceLayout {
  readonly schemaVersion: number
  readonly sidebar: PaneNode
  readonly content: LayoutNode
  readonly float: readonly PaneNode[]
}

/** What an operation that may refuse answers. A refusal hands back the layout it was given. */
export interface LayoutOperationResult {
  readonly layout: WorkspaceLayout
  readonly applied: boolean
  readonly reason?: string
}

export interface CoercedLayout {
  readonly layout: WorkspaceLayout
  readonly fallback: boolean
  readonly reason?: string
}

/**
 * `validateLayout` accepts this number alone, so raising it makes `coerceLayout` replace every
 * layout stored under the old one with the default.
 */
const LAYOUT_SCHEMA_VERSION = 1
/** The smallest share of a split that a child may have. */
export const MIN_CHILD_FRACTION = 0.02
/** Shares are sums of floating-point numbers: this far off still counts as equal. */
export const FRACTION_TOLERANCE = 0.001
export const CHAT_PANE_MIN_WIDTH = 400
/** The width in pixels that a pane without a `minWidth` keeps. */
export const DEFAULT_PANE_MIN_WIDTH = 240
const GHOST_PANEL_PREFIX = 'ghost:'

const MAX_DEPTH = 8
const MAX_NODES = 200
/**
 * A stored layout that holds a kind missing here, and not a ghost's, is refused as a whole.
 */
const HOST_PANEL_KINDS = ['session-list', 'chat-main', 'right-tabs']
const NEW_PANE_FRACTION = 0.2
const MAX_NEW_PANE_FRACTION = 0.8
/**
 * Leaves at least 0.4 of the row to the chat and the right pane, however many ghosts there are.
 */
const MAX_GHOST_SHARE = 0.6

export function createDefaultLayout(): WorkspaceLayout {
  return layoutWithRoot(defaultRootChildren())
}

/** The default layout with every ghost pane of the given one, in front of the chat. */
export function createDefaultLayoutPreservingGhostPanels(layout: WorkspaceLayout): WorkspaceLayout {
  // Takes in nested and floating ghost panes as well; all of them end up side by side in the root
  // row.
  const ghosts = listPanes(layout).filter((pane) => isGhostPanelKind(pane.panelKind))
  if (!ghosts.length) return createDefaultLayout()

  // One ghost takes 0.2 and leaves 0.4 to each of the two default panes. Four would want 0.8, are
  // held to 0.6 and get 0.15 each.
  const ghostShare = Math.min(MAX_GHOST_SHARE, NEW_PANE_FRACTION * ghosts.length)
  const taken = new Set(['sessions', 'root', 'chat', 'right'])
  const ghostChildren = ghosts.map(({ panelKind, minWidth }, position): SplitChild => {
    const wanted = `ghost-${panelKind.slice(GHOST_PANEL_PREFIX.length)}`
    let id = wanted
    // The suffix starts at the ghost's place in the list and climbs until the id is free. With
    // ghosts "a-3", "a" and "a", the last finds `ghost-a` and `ghost-a-3` taken and becomes
    // `ghost-a-4`.
    for (let suffix = position + 1; taken.has(id); suffix++) id = `${wanted}-${suffix}`
    taken.add(id)
    return { fraction: ghostShare / ghosts.length, node: paneNode({ id, panelKind, minWidth }) }
  })
  const ownChildren = defaultRootChildren()
  const rest = ownChildren.map(({ node }) => ({ fraction: (1 - ghostShare) / ownChildren.length, node }))
  return layoutWithRoot(normalizeFractions([...ghostChildren, ...rest]))
}

/** A usable layout from whatever was stored or received. */
export function coerceLayout(value: unknown): CoercedLayout {
  const fallback = (reason: string): CoercedLayout => ({ layout: createDefaultLayout(), fallback: true, reason })
  if (!isRecord(value)) return fallback('not an object')
  let copy: unknown
  try {
    // Cloning comes before validation, so that what was checked is exactly what is returned. It
    // throws on values such as functions.
    copy = structuredClone(value)
  } catch {
    return fallback('not cloneable')
  }
  const fault = validateLayout(copy)
  return fault === null ? { layout: copy as WorkspaceLayout, fallback: false } : fallback(fault)
}

/** Puts a new pane into the root split, at its end unless an index is given. */
export function insertRootSplitPane(
  layout: WorkspaceLayout,
  pane: Pick<PaneNode, 'id' | 'panelKind' | 'minWidth'>,
  options: { readonly index?: number; readonly fraction?: number } = {},
): LayoutOperationResult {
  if (layout.content.type !== 'split') return { layout, applied: false, reason: 'content is not a split' }
  // The result shares no nodes with the layout passed in.
  const copy = structuredClone(layout)
  const root = copy.content as SplitNode

  const fraction = clamp(options.fraction ?? NEW_PANE_FRACTION, MIN_CHILD_FRACTION, MAX_NEW_PANE_FRACTION)
  // An index equal to the number of children is allowed and means the end.
  const index = clamp(options.index ?? root.children.length, 0, root.children.length)
  // The old children give way in proportion: two halves become 0.4 each when the new pane takes
  // 0.2.
  const children = root.children.map((child) => ({ ...child, fraction: child.fraction * (1 - fraction) }))
  children.splice(index, 0, { fraction, node: paneNode(pane) })

  const changed = { ...copy, content: { ...root, children: normalizeFractions(children) } }
  // Catches an id that is already in use, and also children squeezed too far: a share of 0.05
  // drops to 0.01 beside a new pane of 0.8, which is below the minimum.
  const fault = validateLayout(changed)
  if (fault !== null) return { layout, applied: false, reason: `insertRootSplitPane rejected: ${fault}` }
  return { layout: changed, applied: true }
}

export interface GhostPanelManifest {
  readonly id: string
  /** The position "tab" belongs to the right sidebar; every other one is a pane. */
  readonly panel?: { readonly position?: string; readonly minWidth?: number; readonly defaultFraction?: number }
}

/** The layout with the ghost's panel directly before the chat, or undefined when none is due. */
export function layoutWithGhostPanel(
  layout: WorkspaceLayout,
  { id, panel }: GhostPanelManifest,
  ghostId: string = id,
): WorkspaceLayout | undefined {
  const panelKind = ghostPanelKind(ghostId)
  if (!panel || panel.position === 'tab' || layout.content.type !== 'split') return undefined
  // Looks into nested splits too, so a panel the user has moved is not opened a second time.
  if (panesOf(layout.content).some((pane) => pane.panelKind === panelKind)) return undefined
  const chatIndex = layout.content.children.findIndex(
    ({ node }) => node.type === 'pane' && node.panelKind === 'chat-main',
  )
  const pane = { id: `ghost-${ghostId}`, panelKind, minWidth: panel.minWidth }
  // The chat is searched for among the root's direct children. If it sits deeper, `findIndex`
  // gives -1 and the panel goes to the front.
  const options = { index: Math.max(chatIndex, 0), fraction: panel.defaultFraction }
  const result = insertRootSplitPane(layout, pane, options)
  return result.applied ? result.layout : undefined
}

/** The layout with the ghost's panel closed. The others share its room. */
export function layoutWithoutGhostPanel(layout: WorkspaceLayout, ghostId: string): WorkspaceLayout {
  const panelKind = ghostPanelKind(ghostId)
  // Works from the inside out: a nested split that loses its last child is removed along with it.
  const close = (split: SplitNode): SplitNode => {
    const children = split.children.flatMap((child) => {
      if (child.node.type === 'pane') return child.node.panelKind === panelKind ? [] : child
      const node = close(child.node)
      return node.children.length ? { ...child, node } : []
    })
    // Only a split that lost a direct child is rescaled. Shares of 0.1, 0.5, 0.2 and 0.2 without
    // the 0.5 become 0.2, 0.4 and 0.4.
    return { ...split, children: children.length < split.children.length ? normalizeFractions(children) : children }
  }
  return layout.content.type === 'split' ? { ...layout, content: close(layout.content) } : layout
}

/** The reason why a value is no valid layout, or null when it is one. */
export function validateLayout(value: unknown): string | null {
  if (!isRecord(value)) return 'not an object'
  if (value.schemaVersion !== LAYOUT_SCHEMA_VERSION) return `unknown schema version: ${value.schemaVersion}`
  // One set serves the sidebar, the content and the floating panes, which makes ids unique across
  // the whole layout and lets its size count all nodes.
  const seen = new Set<string>()
  if (!isRecord(value.sidebar) || value.sidebar.type !== 'pane') return 'sidebar is not a pane'
  if (value.sidebar.edge !== 'left') return 'sidebar has no edge'
  if (!Array.isArray(value.float)) return 'float is not a list'
  const floatFault = value.float.some((node) => !isRecord(node) || node.type !== 'pane')
  if (floatFault) return 'float holds something other than panes'
  for (const node of [value.sidebar, value.content, ...value.float]) {
    const fault = validateNode(node, seen, 1)
    if (fault !== null) return fault
  }
  return null
}

function validateNode(node: unknown, seen: Set<string>, depth: number): string | null {
  if (!isRecord(node)) return 'node is not an object'
  const { id } = node
  if (typeof id !== 'string' || !id) return 'node without an id'
  if (seen.has(id)) return `duplicate node id: ${id}`
  seen.add(id)
  if (seen.size > MAX_NODES) return 'too many nodes'
  // Has to come before the children are visited, since this is what ends the recursion. The
  // content's top node has depth 1, so a node at depth 8 still passes.
  if (depth > MAX_DEPTH) return 'nested too deeply'
  if (node.type === 'pane') return validatePane(node, id)
  if (node.type !== 'split') return `unknown node type: ${node.type}`
  if (node.direction !== 'row' && node.direction !== 'column') return `unknown direction in split ${id}`
  if (!Array.isArray(node.children) || !node.children.length) return `split without children: ${id}`

  let sum = 0
  for (const child of node.children) {
    if (!isRecord(child) || typeof child.fraction !== 'number') return `child without a fraction in split ${id}`
    // Written as a negated range because every comparison with NaN is false; testing for "too
    // small or too large" would let NaN through.
    if (!(child.fraction >= MIN_CHILD_FRACTION - FRACTION_TOLERANCE && child.fraction <= 1 + FRACTION_TOLERANCE)) {
      return `fraction out of range in split ${id}: ${child.fraction}`
    }
    sum += child.fraction
    const fault = validateNode(child.node, seen, depth + 1)
    if (fault !== null) return fault
  }
  return Math.abs(sum - 1) <= FRACTION_TOLERANCE ? null : `fractions of split ${id} do not add up to 1`
}

function validatePane(node: Record<string, unknown>, id: string): string | null {
  const { panelKind, minWidth } = node
  // The bare prefix "ghost:" names no ghost and is refused.
  const known =
    typeof panelKind === 'string' &&
    (HOST_PANEL_KINDS.includes(panelKind) ||
      (isGhostPanelKind(panelKind) && panelKind.length > GHOST_PANEL_PREFIX.length))
  if (!known) return `unknown panel kind in pane ${id}: ${panelKind}`
  const widthFits =
    minWidth === undefined || (typeof minWidth === 'number' && Number.isFinite(minWidth) && minWidth >= 0)
  return widthFits ? null : `invalid minimum width in pane ${id}`
}

/** The same children with shares that add up to 1. */
export function normalizeFractions(children: readonly SplitChild[]): SplitChild[] {
  const sum = children.reduce((total, child) => total + child.fraction, 0)
  // A sum of 0 or NaN cannot be divided by, so the children get equal shares, 0.5 each for two. An
  // empty list stays empty.
  return children.map((child) => ({ ...child, fraction: sum > 0 ? child.fraction / sum : 1 / children.length }))
}

export const ghostPanelKind = (ghostId: string): string => `${GHOST_PANEL_PREFIX}${ghostId}`

export function isGhostPanelKind(panelKind: string): boolean {
  return panelKind.startsWith(GHOST_PANEL_PREFIX)
}

/** Every pane: sidebar, content from first to last, floating ones. */
function listPanes(layout: WorkspaceLayout): PaneNode[] {
  return [layout.sidebar, ...panesOf(layout.content), ...layout.float]
}

function panesOf(node: LayoutNode): PaneNode[] {
  // Sets no depth limit of its own and relies on the tree having passed `validateLayout`.
  return node.type === 'pane' ? [node] : node.children.flatMap((child) => panesOf(child.node))
}

function defaultRootChildren(): SplitChild[] {
  return [
    { fraction: 0.5, node: paneNode({ id: 'chat', panelKind: 'chat-main', minWidth: CHAT_PANE_MIN_WIDTH }) },
    { fraction: 0.5, node: paneNode({ id: 'right', panelKind: 'right-tabs' }) },
  ]
}

function layoutWithRoot(children: readonly SplitChild[]): WorkspaceLayout {
  return {
    schemaVersion: LAYOUT_SCHEMA_VERSION,
    sidebar: { type: 'pane', id: 'sessions', panelKind: 'session-list', edge: 'left' },
    content: { type: 'split', id: 'root', direction: 'row', children },
    float: [],
  }
}

function paneNode({ id, panelKind, minWidth }: Pick<PaneNode, 'id' | 'panelKind' | 'minWidth'>): PaneNode {
  // Copies just these fields, so an `edge` on the given object is not carried over, and a missing
  // `minWidth` leaves no key behind.
  return { type: 'pane', id, panelKind, ...(minWidth === undefined ? {} : { minWidth }) }
}

function clamp(value: number, lowest: number, highest: number): number {
  return Math.min(Math.max(value, lowest), highest)
}
