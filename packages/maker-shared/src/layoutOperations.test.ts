/*
 * Checks the layout operations on one shared three-column fixture: resizing a child, moving a
 * share between two children and swapping root columns. Each test calls an operation directly on
 * that fixture and reads the outcome from the returned layout. No test restores the fixture, so
 * the tests hold together only while the operations leave their input unmodified.
 */
import { expect, test } from 'vitest'
import {
  findPanePosition,
  setSplitChildFraction,
  swapRootSplitChildrenByKind,
  transferSplitFraction,
} from './layoutOperations'
import { createDefaultLayout, type LayoutNode, type WorkspaceLayout } from './workspaceLayout'

/**
 * The kind doubles as the id, so ids stay unique only while a layout holds each kind once.
 */
const pane = (panelKind: string): LayoutNode => ({ type: 'pane', id: panelKind, panelKind })

/** ghost:a above ghost:b, then the chat, then the right tabs. */
const threeColumns: WorkspaceLayout = {
  ...createDefaultLayout(),
  content: {
    type: 'split',
    id: 'root',
    direction: 'row',
    children: [
      {
        fraction: 0.5,
        node: {
          type: 'split',
          id: 'stack',
          direction: 'column',
          children: [
            { fraction: 0.5, node: pane('ghost:a') },
            { fraction: 0.5, node: pane('ghost:b') },
          ],
        },
      },
      { fraction: 0.25, node: pane('chat-main') },
      { fraction: 0.25, node: pane('right-tabs') },
    ],
  },
}

/**
 * Rounding to six places absorbs floating-point residue, since `toEqual` compares numbers exactly.
 * A root that is no split gives an empty list.
 */
const fractions = ({ content }: WorkspaceLayout) =>
  content.type === 'split' ? content.children.map((child) => Number(child.fraction.toFixed(6))) : []

test('a new share leaves the others their proportions, and the given layout as it was', () => {
  const result = setSplitChildFraction(threeColumns, 'root', 0, 0.3)
  expect(result.applied).toBe(true)
  // The remaining 0.7 is split in the old ratio 0.25 : 0.25, so each of the others gets 0.35.
  expect(fractions(result.layout)).toEqual([0.3, 0.35, 0.35])
  expect(fractions(threeColumns)).toEqual([0.5, 0.25, 0.25])
})

test('the handle moves a share between two children', () => {
  const { layout } = transferSplitFraction(threeColumns, 'root', 0, 2, 0.1)
  expect(fractions(layout)).toEqual([0.4, 0.25, 0.35])
})

test('a swap moves whole columns with their shares', () => {
  // `ghost:b` lies inside the stack, so the whole stack, `ghost:a` included, trades places with
  // the right tabs.
  const { layout } = swapRootSplitChildrenByKind(threeColumns, 'ghost:b', 'right-tabs')
  expect(fractions(layout)).toEqual([0.25, 0.25, 0.5])
  expect(findPanePosition(layout, 'ghost:b')).toEqual({ rootIndex: 2, columnIndex: 1 })
  expect(findPanePosition(layout, 'right-tabs')).toEqual({ rootIndex: 0 })
})

// The calls are wrapped in functions so that they run inside the test. 0.999 would leave the two
// other children 0.0005 each.
test.each([
  [() => setSplitChildFraction(threeColumns, 'root', 0, 1), 'fraction must be between 0 and 1 (exclusive)'],
  [() => setSplitChildFraction(threeColumns, 'root', 0.5, 0.5), 'child index must be an integer: 0.5'],
  [() => setSplitChildFraction(threeColumns, 'none', 0, 0.5), 'split not found: none'],
  [() => setSplitChildFraction(threeColumns, 'root', 3, 0.5), 'child index out of range: 3'],
  [() => setSplitChildFraction(threeColumns, 'root', 0, 0.999), /^setSplitChildFraction rejected: ./],
  [() => swapRootSplitChildrenByKind(threeColumns, 'ghost:a', 'ghost:b'), 'cannot swap within the same root child'],
  [() => swapRootSplitChildrenByKind(threeColumns, 'chat-main', 'ghost:c'), 'pane kind not found: ghost:c'],
  [() => transferSplitFraction(threeColumns, 'root', 1, 0, 0.25), 'transfer would shrink a child below 0.02'],
  [() => transferSplitFraction(threeColumns, 'root', 1, 1, 0.1), 'invalid child indices'],
  [() => transferSplitFraction(threeColumns, 'root', 0, 1, 0), 'amount must be a non-zero finite number'],
])('a refusal tells why and hands back the layout (%#)', (operate, reason) => {
  const result = operate()
  expect(result.applied).toBe(false)
  expect(result.reason).toMatch(reason)
  // `toBe` asks for the very same object, not an equal copy.
  expect(result.layout).toBe(threeColumns)
})
