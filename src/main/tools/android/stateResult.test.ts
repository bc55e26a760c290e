/*
 * Checks how the state of a phone is cut to a size: things on the screen by bytes of JSON, the
 * picture by encoding it with ever smaller edges.
 */
import { expect, test } from 'vitest'
import type { DeviceState, UiNode } from '../../android/types'
import { buildBoundedStatePayload, stateResult } from './stateResult'

const state = (nodes: readonly UiNode[], screenshot = Buffer.from('small')): DeviceState => ({
  ...{ device_serial: 'A', screen: { width: 1, height: 1, density: null }, current_app: null, nodes_truncated: false },
  ...{
    screenshot_file_path: '/a.png',
    screenshot_base64: screenshot.toString('base64'),
    screenshot_mime_type: 'image/png',
  },
  nodes,
})

test('as many things as fit are told, the first ones first', () => {
  // The ü takes two bytes in UTF-8, so counting characters instead of bytes would miss the limit.
  const nodes = Array.from({ length: 100 }, (_, index) => ({ text: `node ${index} ü` }))
  const fitting = buildBoundedStatePayload(state(nodes), 1000).data
  expect(fitting).toMatchObject({ nodes_truncated: true, nodes: nodes.slice(0, fitting.nodes.length) })
  // Measures the whole answer with its frame for a given count of nodes. One more node must exceed
  // 1000 bytes, which shows that no room was wasted.
  const size = (count: number) =>
    Buffer.byteLength(JSON.stringify({ ok: true, data: { ...fitting, nodes: nodes.slice(0, count) } }))
  expect(size(fitting.nodes.length)).toBeLessThanOrEqual(1000)
  expect(size(fitting.nodes.length + 1)).toBeGreaterThan(1000)
  // A limit too small even for the frame still gives an answer, without nodes.
  expect(buildBoundedStatePayload(state(nodes), 10).data.nodes).toEqual([])
  expect(buildBoundedStatePayload(state(nodes.slice(0, 2)), 1000).data).not.toHaveProperty('nodes_truncated')
  const [long] = buildBoundedStatePayload(state([{ text: 'x'.repeat(5000) }]), 9000).data.nodes
  expect(long?.text).toHaveLength(300)
})

test('a large picture is made smaller side by side, and stays where nothing can do that', async () => {
  const large = state([], Buffer.alloc(400_000))
  const sides: number[] = []
  const codec = {
    async encode(_: Buffer, { maxEdge }: { maxEdge: number }) {
      sides.push(maxEdge)
      // At 1600 the result is still too large with 350,000 bytes; at 1280 it fits with 200,000, so
      // no third size is tried.
      return { data: Buffer.alloc(maxEdge === 1600 ? 350_000 : 200_000), mediaType: 'image/jpeg' }
    },
  }
  const pictureOf = async (given: DeviceState, load: () => Promise<typeof codec | undefined>) =>
    (await stateResult(given, load)).content.find((item) => item.type === 'image')
  expect(await pictureOf(large, async () => codec)).toMatchObject({ mimeType: 'image/jpeg' })
  expect(sides).toEqual([1600, 1280])
  expect(await pictureOf(large, async () => undefined)).toMatchObject({ mimeType: 'image/png' })
  // A codec that fails to load must not cost the agent the picture: the original data comes back.
  expect(await pictureOf(large, () => Promise.reject(new Error('none')))).toMatchObject({
    data: large.screenshot_base64,
  })
  expect(await pictureOf(state([]), () => Promise.reject(new Error('not needed')))).toMatchObject({
    mimeType: 'image/png',
  })
})
