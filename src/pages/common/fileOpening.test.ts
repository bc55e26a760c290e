/*
 * Checks which paths count as mere documents: the last extension decides, in upper or lower case,
 * and a path without one is refused.
 */
import { expect, test, vi } from 'vitest'

// Has to run before the import below, because that module creates its stored preference while it
// loads.
vi.hoisted(() => {
  const storage = { getItem: () => null, setItem: () => {}, removeItem: () => {} }
  Object.assign(globalThis, { window: { addEventListener: () => {} }, localStorage: storage })
})
const { isOnlyShown } = await import('./fileOpening')

test.each([
  ['/a/notes.MD', true],
  ['/a/src/app.ts', true],
  ['C:\\a\\shot.png', true],
  ['/a/run.sh', false],
  ['/a/app.desktop', false],
  ['C:\\a\\job.js', false],
  ['/a/setup.py', false],
  ['/a/sheet.xlsm', false],
  ['/a/page.html.exe', false],
  ['/a/program', false],
])('no system starts what it is given of a conversation: %s', (path, expected) => {
  expect(isOnlyShown(path)).toBe(expected)
})
