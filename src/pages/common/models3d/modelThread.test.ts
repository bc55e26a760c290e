/*
 * Puts a hand-driven event target in the place of the worker, so that the test decides when a
 * picture is finished.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { openModel } from './modelThread'

afterEach(() => vi.unstubAllGlobals())

test('who turns a model faster than it is drawn gets the newest picture next, not all of them', () => {
  const thread = Object.assign(new EventTarget(), { postMessage: vi.fn(), terminate: vi.fn() })
  // `openModel` calls `new Worker`, so the stub must be constructible; the proxy hands out the one
  // shared `thread`.
  vi.stubGlobal('Worker', new Proxy(EventTarget, { construct: () => thread }))
  const sights = [1, 2, 3, 4].map((about) => ({ width: 4, height: 4, about, tilt: 0 }))
  const file = new ArrayBuffer(1)
  const pictures: unknown[] = []
  const model = openModel(file, (picture) => pictures.push(picture))
  const answer = (data: unknown) => thread.dispatchEvent(new MessageEvent('message', { data }))
  const [first, second, third, last] = sights
  // The first goes out at once, the second waits and the third takes its place. After two answers
  // nothing waits, so the last goes out directly.
  for (const sight of [first, second, third]) if (sight) model.draw(sight)
  answer('one')
  answer('two')
  if (last) model.draw(last)
  expect(thread.postMessage.mock.calls.map(([sent]) => sent)).toEqual([file, first, third, last])
  expect(pictures).toEqual(['one', 'two'])
})
