/*
 * Renders two phrases with equal words and state, and checks that both appear and that their keys
 * differ.
 */
import { renderToStaticMarkup } from 'react-dom/server'
import { expect, test, vi } from 'vitest'

// The stubs must stand before `WorkLine` loads, hence the `await import` below: a static import
// would run first.
vi.stubGlobal('window', Object.assign(new EventTarget(), { hostBridge: {} }))
vi.stubGlobal('BroadcastChannel', class extends EventTarget {})
const { Phrases } = await import('./WorkLine')

let keys: readonly (string | null)[] = []

/**
 * Calls `Phrases` directly to read the keys, which the markup doesn't show, but inside a render,
 * as it uses a hook.
 */
function Line() {
  const phrases = Phrases({ phrases: [1, 2].map(() => ({ text: 'npm test', state: 'failed' })) })
  keys = phrases.map(({ key }) => key)
  return phrases
}

test('two commands that failed alike are two phrases, or the first would stay when the line changes', () => {
  expect(renderToStaticMarkup(<Line />).match(/npm test/g)).toHaveLength(2)
  expect(new Set(keys).size).toBe(2)
})
