/*
 * Tests the geometry of the frame: what a dropped pane does, which area its preview covers, and
 * how two sessions share a width.
 */
import { expect, test } from 'vitest'
import { type DropIntent, dropPreviewRect, type PaneDrag, resolveDropIntent } from './paneDrop'
import type { PaneTree } from './panes/paneTree'
import { type LaidOutPane, layoutSessionSplit } from './sessionSplitGeometry'

const rect = { left: 100, top: 0, width: 200, height: 100 }
/**
 * The pointer starts in the exact middle, 0.5 from each edge. At x 290 it is 190 of 200 in, so
 * 0.05 from the right edge.
 */
const drag = (change: Partial<PaneDrag>): PaneDrag => ({
  pointerX: 200,
  pointerY: 50,
  paneRect: rect,
  sourceKind: 'ghost:a',
  targetKind: 'ghost:b',
  sourceIsRootPane: true,
  targetIsRootPane: true,
  sourceRootIndex: 0,
  targetRootIndex: 1,
  ...change,
})

// Stacking needs a ghost target, so at the upper edge of the chat only left and right are
// measured, both too far away, and the root panes swap.
test.each<[string, Partial<PaneDrag>, DropIntent | undefined]>([
  ['the middle of another ghost panel', {}, 'swap'],
  ['its right edge', { pointerX: 290 }, 'root-after'],
  ['its upper edge', { pointerY: 5 }, 'stack-before'],
  ['the upper edge of the chat', { pointerY: 5, targetKind: 'chat-main' }, 'swap'],
  ['outside of it', { pointerX: 99 }, undefined],
  ['an edge, with the tabs in hand', { pointerX: 290, sourceKind: 'right-tabs' }, 'swap'],
  ['its own place, with the tabs in hand', { sourceKind: 'right-tabs', targetRootIndex: 0 }, undefined],
])('a pane dropped on %s', (_, change, intent) => {
  expect(resolveDropIntent(drag(change))).toBe(intent)
})

test('the preview fills the half that the drop would take', () => {
  const root = { left: 0, top: 0, width: 400, height: 300 }
  expect(dropPreviewRect('stack-after', rect, root)).toEqual({ left: 100, top: 50, width: 200, height: 50 })
  expect(dropPreviewRect('root-after', rect, root)).toEqual({ left: 200, top: 0, width: 200, height: 300 })
})

// The widths add up to one pixel less than the row. At 501 an even share would be 250 each, but
// the first gets 360 and the second what is left; at 301 the second gets nothing.
test.each([
  ['its share', 1001, [500, 500]],
  ['its minimum first', 501, [360, 140]],
  ['all there is', 301, [300, 0]],
])('the first of two sessions gets %s', (_, width, expected) => {
  const pane = (sessionId: string): PaneTree => ({ type: 'pane', key: sessionId, sessionId })
  const panes: LaidOutPane[] = []
  layoutSessionSplit(
    { type: 'split', key: 'k', direction: 'row', fraction: 0.5, first: pane('a'), second: pane('b') },
    { left: 0, top: 0, width, height: 10 },
    undefined,
    panes,
    [],
  )
  expect(panes.map((one) => one.rect.width)).toEqual(expected)
})
