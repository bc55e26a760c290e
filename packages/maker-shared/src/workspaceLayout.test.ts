/*
 * Checks the layout operations on the default layout and on variations of it, mostly through the
 * order of ids and the shares of the root split. The helpers read those off the root, so they need
 * a layout whose content is a split. Refusals are checked by their reason and by getting the
 * original or default layout back.
 */
import { expect, test } from 'vitest'
import {
  coerceLayout,
  createDefaultLayout,
  createDefaultLayoutPreservingGhostPanels,
  insertRootSplitPane,
  layoutWithGhostPanel,
  layoutWithoutGhostPanel,
  type SplitNode,
  validateLayout,
  type WorkspaceLayout,
} from './workspaceLayout'

const rootOf = (layout: WorkspaceLayout) => layout.content as SplitNode
/**
 * Rounded to four places, because repeated scaling leaves floating-point remainders.
 */
const shares = (layout: WorkspaceLayout) => rootOf(layout).children.map(({ fraction }) => Number(fraction.toFixed(4)))
const ids = (layout: WorkspaceLayout) => rootOf(layout).children.map(({ node }) => node.id)

/**
 * Each pane is appended at the end of the row, behind the chat, so a reset has to move it. Pane
 * ids differ even when the same ghost is named twice.
 */
function withGhosts(...ghostIds: string[]): WorkspaceLayout {
  return ghostIds.reduce(
    (layout, ghost, i) =>
      insertRootSplitPane(layout, { id: `pane-${i}`, panelKind: `ghost:${ghost}`, minWidth: 300 }).layout,
    createDefaultLayout(),
  )
}

test('a reset keeps the ghost panes in front and shares the row', () => {
  const three = createDefaultLayoutPreservingGhostPanels(withGhosts('a', 'b', 'a'))
  // Three ghosts reach the cap of 0.6 and get 0.2 each; chat and right halve the remaining 0.4.
  expect(shares(three)).toEqual([0.2, 0.2, 0.2, 0.2, 0.2])
  expect(ids(three)).toEqual(['ghost-a', 'ghost-b', 'ghost-a-3', 'chat', 'right'])
  expect(rootOf(three).children[0]?.node).toMatchObject({ panelKind: 'ghost:a', minWidth: 300 })
  // A fourth ghost does not raise the cap: 0.6 / 4 = 0.15 each, and the other two keep 0.2.
  expect(shares(createDefaultLayoutPreservingGhostPanels(withGhosts('a', 'b', 'c', 'd')))).toEqual([
    0.15, 0.15, 0.15, 0.15, 0.2, 0.2,
  ])
  expect(ids(createDefaultLayoutPreservingGhostPanels(withGhosts('a', 'a')))).toContain('ghost-a-2')
  expect(createDefaultLayoutPreservingGhostPanels(createDefaultLayout())).toEqual(createDefaultLayout())
})

test('a new root pane gets a bounded share and place, and the input stays', () => {
  const layout = createDefaultLayout()
  const pane = { id: 'ghost-a', panelKind: 'ghost:a' }
  // 0.95 is cut to 0.8 and index -3 to 0. The two old halves shrink to 0.5 * 0.2 = 0.1 each.
  expect(shares(insertRootSplitPane(layout, pane, { fraction: 0.95, index: -3 }).layout)).toEqual([0.8, 0.1, 0.1])
  expect(ids(insertRootSplitPane(layout, pane, { index: 99 }).layout)).toEqual(['chat', 'right', 'ghost-a'])
  expect(layout).toEqual(createDefaultLayout())

  const taken = insertRootSplitPane(layout, { ...pane, id: 'chat' })
  expect(taken).toEqual({ layout, applied: false, reason: 'insertRootSplitPane rejected: duplicate node id: chat' })
  const single = { ...layout, content: layout.sidebar }
  expect(insertRootSplitPane(single, pane)).toMatchObject({ applied: false, reason: 'content is not a split' })
})

test("a ghost's own panel stands directly before the chat, once", () => {
  // Shares are now 0.2, 0.4 and 0.4. The extra pane in front shows that the new panel goes before
  // the chat and not simply to the start.
  const layout = insertRootSplitPane(createDefaultLayout(), { id: 'first', panelKind: 'ghost:x' }, { index: 0 }).layout
  const manifest = { id: 'notes', panel: { minWidth: 280, defaultFraction: 0.5 } }
  const changed = layoutWithGhostPanel(layout, manifest)
  expect(changed && ids(changed)).toEqual(['first', 'ghost-notes', 'chat', 'right'])
  expect(changed && shares(changed)[1]).toBe(0.5)
  expect(changed && layoutWithGhostPanel(changed, manifest)).toBeUndefined()
  const closed = changed && layoutWithoutGhostPanel(changed, 'notes')
  // Closing divides the remaining 0.1, 0.2 and 0.2 by their sum of 0.5, which brings back the
  // shares from before the panel was opened.
  expect(closed && [ids(closed), shares(closed)]).toEqual([ids(layout), shares(layout)])
  expect(layoutWithGhostPanel(layout, { id: 'notes', panel: { position: 'tab' } })).toBeUndefined()
  expect(layoutWithGhostPanel(layout, { id: 'notes' })).toBeUndefined()
})

test('what is no layout becomes the default one, with the reason', () => {
  const layout = createDefaultLayout()
  const root = rootOf(layout)
  const withRoot = (children: unknown) => ({ ...layout, content: { ...root, children } })
  const [chat, right] = root.children
  // Each value has a fault that the earlier checks let through. Shares of 1 and 0, for instance,
  // do add up to 1, so only the range check can refuse them, and the same chat twice also sums to
  // 1 but repeats an id.
  const cases: [unknown, string][] = [
    [[], 'not an object'],
    [{ ...layout, extra: () => 1 }, 'not cloneable'],
    [{ ...layout, schemaVersion: 99 }, 'unknown schema version'],
    [withRoot([]), 'without children'],
    [withRoot([chat]), 'do not add up to 1'],
    [
      withRoot([
        { ...chat, fraction: 1 },
        { ...right, fraction: 0 },
      ]),
      'fraction out of range',
    ],
    [withRoot([{ ...chat, fraction: Number.NaN }, right]), 'fraction out of range'],
    [withRoot([chat, chat]), 'duplicate node id'],
    [{ ...layout, content: { type: 'pane', id: 'x', panelKind: 'ghost:' } }, 'unknown panel kind'],
    [{ ...layout, float: [root] }, 'float holds'],
  ]
  for (const [value, reason] of cases) {
    const result = coerceLayout(value)
    expect(result, reason).toMatchObject({ layout, fallback: true })
    expect(result.reason).toContain(reason)
  }
  const good = coerceLayout(layout)
  expect(good).toEqual({ layout, fallback: false })
  // A valid layout comes back as a clone, so later changes to the input cannot reach it.
  expect(good.layout).not.toBe(layout)
})

test('a tree that nests without end is refused, not walked', () => {
  // Built from the leaf outwards in a loop. The validator has to stop at its depth limit, as
  // following 5000 levels could exhaust the call stack.
  let content: unknown = { type: 'pane', id: 'leaf', panelKind: 'chat-main' }
  for (let i = 0; i < 5000; i++) {
    content = { type: 'split', id: `s${i}`, direction: 'row', children: [{ fraction: 1, node: content }] }
  }
  expect(validateLayout({ ...createDefaultLayout(), content })).toBe('nested too deeply')
})
