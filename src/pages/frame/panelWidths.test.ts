/*
 * Tests how panels in the root row get their widths: narrow ones raised at the cost of the chat,
 * the CSS clamps, and a dragged handle.
 */
import { createDefaultLayout, insertRootSplitPane } from '@marnu/maker-shared/workspaceLayout'
import { expect, test } from 'vitest'
import { fitPanelsToMinimumWidths, moveRootHandle, panelWidthStyles, visibleRootShares } from './panelWidths'

const ghost = { id: 'ghost-a', panelKind: 'ghost:a', minWidth: 200 }
const { layout } = insertRootSplitPane(createDefaultLayout(), ghost, { index: 0, fraction: 0.1 })
const shares = (from: typeof layout | undefined) =>
  from && visibleRootShares(from).map(({ share }) => Number(share.toFixed(3)))

// The panel rises to 200 of 1200, or 0.167; the missing 80 pixels leave the chat 460, or 0.383.
test('a narrow panel takes what it lacks from the chat pane', () => {
  // Of 1200 pixels the panel has 120, chat and tabs 540 each.
  expect(shares(fitPanelsToMinimumWidths(layout, 1200, () => true))).toEqual([0.167, 0.383, 0.45])
})

// At 900 pixels the panel lacks 110, which would cut the chat from 405 to 295, below its 400.
test.each<[string, number, (kind: string) => boolean]>([
  ['the chat pane would fall below its own minimum', 900, () => true],
  ['the narrow panel is hidden', 1200, (kind) => kind !== 'ghost:a'],
  ['everything is wide enough', 3000, () => true],
])('the layout stays when %s', (_, width, isVisible) => {
  expect(fitPanelsToMinimumWidths(layout, width, isVisible)).toBeUndefined()
})

test('widths leave the chat pane its minimum, and a dragged handle wins over the stored share', () => {
  expect(panelWidthStyles(createDefaultLayout()).panelWidths).toEqual({
    'right-tabs': 'clamp(240px, 50cqw, 100cqw - 400px)',
  })
  // The override goes by node id, the resulting width by panel kind.
  expect(panelWidthStyles(createDefaultLayout(), { right: 0.3 }).panelWidths['right-tabs']).toContain('30cqw')
})

// Both start at 500 pixels: the chat can give 100, the tabs 260, so -900 ends where -100 does.
test.each([
  ['moves the border', -100, [0.4, 0.6]],
  ['stops at the minimum of the chat', -900, [0.4, 0.6]],
  ['stops at the minimum of the tabs', 900, [0.76, 0.24]],
])('a dragged handle %s', (_, pixels, expected) => {
  expect(shares(moveRootHandle(createDefaultLayout(), 1000, 1, pixels, () => true))).toEqual(expected)
})
