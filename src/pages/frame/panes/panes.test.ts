/*
 * Checks how stored layouts are read and how the store opens, moves and closes panes. Trees are
 * compared in the short form of `inShort`, which leaves out keys and shares. A new store that
 * shows only session a is made before each test, and within a test each step builds on the one
 * before.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { type PaneTree, panesOf } from './paneTree'
import { parsePanes, SessionPaneStore } from './SessionPaneStore'

/**
 * The key follows from the session, so a session given twice repeats its key as well.
 */
const pane = (sessionId: unknown, key = `key of ${sessionId}`) => ({ type: 'pane', key, sessionId })
const split = (first: unknown, second: unknown, rest: object = {}) => ({ type: 'split', first, second, ...rest })
const row = { direction: 'row', fraction: 0.5 }

/** A tree in short: "a | b" side by side, "a / b" on top of each other. */
const inShort = (tree: PaneTree | null): string => {
  if (!tree) return ''
  if (tree.type === 'pane') return tree.sessionId
  return `(${inShort(tree.first)} ${tree.direction === 'row' ? '|' : '/'} ${inShort(tree.second)})`
}

// Fewer than two panes count as no layout: where one side can't be read, only a is left and the
// result is empty.
test.each([
  ['a layout as it was kept', { root: split(pane('a'), pane('b'), row) }, '(a | b)'],
  ['a session that is there twice', { root: split(pane('a'), split(pane('a'), pane('b'), row), row) }, '(a | b)'],
  ['a side that can’t be read', { root: split(pane('a'), split(pane(''), { type: 'x' }), row) }, ''],
  ['an unknown direction', { root: split(pane('a'), pane('b'), { direction: 'diagonal' }) }, '(a | b)'],
  [
    'too many panes',
    { root: split(split(pane('a'), pane('b')), split(pane('c'), split(pane('d'), pane('e')))) },
    '((a | b) | (c | d))',
  ],
  ['an older list', { panes: [pane('a'), pane('b'), pane('a')], direction: 'column' }, '(a / b)'],
  ['an older list of one', { panes: [pane('a')] }, ''],
  ['no layout', 'nonsense', ''],
])('reading %s', (_, stored, expected) => {
  expect(inShort(parsePanes(stored).root)).toBe(expected)
})

test('keys are unique, and older weights become shares', () => {
  // Both panes ask for the key k, and the second gets another. The weights 2 and 6 give the first
  // a share of 2 / 8 = 0.25.
  const { root } = parsePanes({
    panes: [
      { ...pane('a', 'k'), fraction: 2 },
      { ...pane('b', 'k'), fraction: 6 },
    ],
  })
  expect(root).toMatchObject({ fraction: 0.25 })
  expect(new Set(panesOf(root).map(({ key }) => key)).size).toBe(2)
})

const keep = vi.fn()
let panes: SessionPaneStore
const now = () => inShort(panes.getSnapshot().root)
const inUse = () => {
  const { root, inUseKey } = panes.getSnapshot()
  return panesOf(root).find(({ key }) => key === inUseKey)?.sessionId
}

beforeEach(() => {
  panes = new SessionPaneStore(undefined, keep)
  panes.setRoom({ width: 1200, height: 700 })
  panes.show('a')
})

test('a session is opened beside another, moved, replaced and closed', () => {
  expect(panes.addSession('b', 'a')).toBe(true)
  expect([now(), inUse()]).toEqual(['(a | b)', 'b'])
  // a leaves its place, b gets the whole room, and a then comes in below it and into use.
  panes.addSession('a', 'b', 'bottom')
  expect([now(), inUse()]).toEqual(['(b / a)', 'a'])
  // c isn't shown yet, so it replaces a, the session in use; b, which is shown, only comes into
  // use.
  panes.show('c')
  expect(now()).toBe('(b / c)')
  panes.show('b')
  expect([now(), inUse()]).toEqual(['(b / c)', 'b'])
  expect(panes.close('b')).toBe('c')
  expect([now(), inUse()]).toEqual(['c', 'c'])
  expect(panes.close('c')).toBeUndefined()
})

test('a session finds its place where there is room, or none', () => {
  panes.setRoom({ width: 800, height: 700 })
  panes.addSession('b', 'a')
  expect(panes.addSession('c', 'b')).toBe(true)
  // The right side is tried first, but b's half of 800 has no room for another column, so c goes
  // below.
  expect(now()).toBe('(a | (b / c))')
  // With a side given, no other one is tried.
  expect(panes.getAddBlockReason('d', 'a', 'left')).toBe('no-room')
  expect(panes.getAddBlockReason('a', 'a')).toBe('itself')
  panes.addSession('d', 'a')
  // The number of panes is checked before the room.
  expect(panes.getAddBlockReason('e', 'a')).toBe('too-many')
  expect(panes.addSession('e', 'a')).toBe(false)
})
