/*
 * Describes the panes of a window as a binary tree, in which a leaf shows a session and a split
 * shares its room between two subtrees. The functions that change a tree leave the given one
 * untouched and return the result, so a store can compare and keep states. Nodes are found by key,
 * which works only while a key stands once in the tree; newPane and placePane therefore pick keys
 * that the tree doesn't have. Stored data comes in through readPaneTree, which mends or drops what
 * breaks these rules.
 */
import { isRecord } from '@marnu/maker-shared/records'

/** In place of a session: the view in which a new one begins. Its message is kept under this id, too. */
export const NEW_SESSION = 'new'

/** A session that is shown beside others. */
export interface SessionPane {
  readonly type: 'pane'
  readonly key: string
  readonly sessionId: string
}

export interface PaneSplit {
  readonly type: 'split'
  readonly key: string
  readonly direction: 'row' | 'column'
  /** The share of the first child. */
  readonly fraction: number
  readonly first: PaneTree
  readonly second: PaneTree
}

export type PaneTree = SessionPane | PaneSplit
export type PaneSide = 'left' | 'right' | 'top' | 'bottom'

export const MOST_PANES = 4
const FRACTION = { min: 0.1, standard: 0.5, max: 0.9 } as const

export function panesOf(tree: PaneTree | null): readonly SessionPane[] {
  if (!tree) return []
  return tree.type === 'pane' ? [tree] : [...panesOf(tree.first), ...panesOf(tree.second)]
}

/** Puts a pane at one side of another one, with which it shares the room. A pane that is in the tree already moves. */
export function placePane(tree: PaneTree, pane: SessionPane, anchorKey: string, side: PaneSide): PaneTree {
  if (pane.key === anchorKey) return tree
  // Taken out first, the pane can't end up in the tree twice. Moving a below b in (a | b) leaves b
  // alone, and then gives (b / a). Null means that the pane was the whole tree, with nothing to
  // stand beside.
  const others = withoutPane(tree, pane.key)
  if (!others) return tree
  const isBefore = side === 'left' || side === 'top'
  // The anchor has to be in the tree: if it isn't, `others` comes back without the pane.
  return replaceNode(others, anchorKey, (anchor) => ({
    type: 'split',
    key: freeKey('split', keysOf(others)),
    direction: side === 'left' || side === 'right' ? 'row' : 'column',
    fraction: FRACTION.standard,
    first: isBefore ? pane : anchor,
    second: isBefore ? anchor : pane,
  }))
}

/** The neighbour of a pane that leaves gets its room. */
export function withoutPane(tree: PaneTree, key: string): PaneTree | null {
  if (tree.type === 'pane') return tree.key === key ? null : tree
  const [first, second] = [withoutPane(tree.first, key), withoutPane(tree.second, key)]
  // A split that loses a child gives way to the other one: (a | (b / c)) without b is (a | c).
  if (!first || !second) return first ?? second
  return first === tree.first && second === tree.second ? tree : { ...tree, first, second }
}

export function withSession(tree: PaneTree, key: string, sessionId: string): PaneTree {
  return replaceNode(tree, key, (node) => (node.type === 'pane' ? { ...node, sessionId } : node))
}

export function withFraction(tree: PaneTree, key: string, fraction: number): PaneTree {
  return replaceNode(tree, key, (node) =>
    node.type === 'split' ? { ...node, fraction: limitFraction(fraction) } : node,
  )
}

/** Two panes trade places. */
export function swapPanes(tree: PaneTree, a: SessionPane, b: SessionPane): PaneTree {
  // Both are exchanged in one pass. Two replacements by key in a row would meet the same key twice
  // after the first. Splits keep their shares, so each pane takes on the other's size.
  if (tree.type === 'pane') return tree.key === a.key ? b : tree.key === b.key ? a : tree
  return { ...tree, first: swapPanes(tree.first, a, b), second: swapPanes(tree.second, a, b) }
}

export function newPane(tree: PaneTree | null, sessionId: string): SessionPane {
  return { type: 'pane', key: freeKey('pane', keysOf(tree)), sessionId }
}

function replaceNode(tree: PaneTree, key: string, change: (node: PaneTree) => PaneTree): PaneTree {
  // What `change` returns isn't searched again, so an anchor that now stands inside a new split is
  // not wrapped a second time.
  if (tree.key === key) return change(tree)
  if (tree.type === 'pane') return tree
  const [first, second] = [replaceNode(tree.first, key, change), replaceNode(tree.second, key, change)]
  // The same object comes back when nothing below has changed.
  return first === tree.first && second === tree.second ? tree : { ...tree, first, second }
}

function keysOf(tree: PaneTree | null): ReadonlySet<string> {
  if (!tree) return new Set()
  return new Set(tree.type === 'pane' ? [tree.key] : [tree.key, ...keysOf(tree.first), ...keysOf(tree.second)])
}

function freeKey(kind: PaneTree['type'], taken: ReadonlySet<string>): string {
  let number = 1
  // Gaps are filled: with pane-1 and pane-3 taken, the next is pane-2.
  while (taken.has(`${kind}-${number}`)) number++
  return `${kind}-${number}`
}

/**
 * NaN would pass through both limits, which is why readNode tests for a finite number first.
 */
const limitFraction = (fraction: number) => Math.min(FRACTION.max, Math.max(FRACTION.min, fraction))

/** The tree from whatever was stored: each session once, each key once, and no more panes than fit. */
export function readPaneTree(stored: unknown): PaneTree | null {
  return readNode(stored, { count: 0, sessions: new Set(), keys: new Set() })
}

/**
 * Shared by the whole descent. The first child is read before the second, so of two equal sessions
 * or keys the earlier one wins.
 */
interface Reading {
  count: number
  readonly sessions: Set<string>
  readonly keys: Set<string>
}

function readNode(stored: unknown, reading: Reading): PaneTree | null {
  if (!isRecord(stored)) return null
  const { type, sessionId, direction, fraction } = stored
  const takeKey = (kind: PaneTree['type']) => {
    const { key } = stored
    const own = typeof key === 'string' && key && !reading.keys.has(key) ? key : freeKey(kind, reading.keys)
    reading.keys.add(own)
    return own
  }
  if (type === 'pane') {
    const id = typeof sessionId === 'string' ? sessionId.trim() : ''
    if (reading.count >= MOST_PANES || !id || reading.sessions.has(id)) return null
    reading.count++
    reading.sessions.add(id)
    return { type, key: takeKey('pane'), sessionId: id }
  }
  if (type !== 'split') return null
  // The children come before the split's own key, so a split that is dropped takes none. In (c |
  // (d | e)) with room for only one more pane after c, e is refused and d stands in place of its
  // split.
  const [first, second] = [readNode(stored.first, reading), readNode(stored.second, reading)]
  if (!first || !second) return first ?? second
  return {
    type,
    key: takeKey('split'),
    direction: direction === 'column' ? 'column' : 'row',
    fraction: typeof fraction === 'number' && Number.isFinite(fraction) ? limitFraction(fraction) : FRACTION.standard,
    first,
    second,
  }
}
