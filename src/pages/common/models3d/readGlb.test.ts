/*
 * Builds small binary glTF files in memory and checks both where `readGlb` puts their corners and
 * that it throws for files it can't use. Each refused file but the first is the sound one with
 * some lists of its JSON replaced through `change`.
 */
import { expect, test } from 'vitest'
import { readGlb } from './readGlb'

/** A file with one triangle, whose corners stand in another order than they are drawn. */
function glb(change: object = {}): ArrayBuffer {
  const corners = new Float32Array([0, 0, 0, 2, 0, 0, 0, 2, 0])
  const order = new Uint16Array([2, 0, 1])
  const json = {
    scene: 0,
    scenes: [{ nodes: [0] }],
    nodes: [
      { translation: [10, 0, 0], children: [1] },
      { mesh: 0, rotation: [0, 0, Math.SQRT1_2, Math.SQRT1_2] },
    ],
    meshes: [{ primitives: [{ attributes: { POSITION: 0 }, indices: 1, material: 0 }] }],
    materials: [{ pbrMetallicRoughness: { baseColorFactor: [1, 0.5, 0, 1] } }],
    accessors: [
      { bufferView: 0, componentType: 5126, count: 3, type: 'VEC3' },
      { bufferView: 1, componentType: 5123, count: 3, type: 'SCALAR' },
    ],
    bufferViews: [
      { buffer: 0, byteOffset: 0, byteLength: 36 },
      { buffer: 0, byteOffset: 36, byteLength: 6 },
    ],
    ...change,
  }
  // The spaces give the text a fixed length, and the JSON parser skips them.
  const text = new TextEncoder().encode(JSON.stringify(json).padEnd(2048))
  // 20 bytes of headers, the text, 8 for the header of the binary part, then 36 of corners and 6
  // of order, filled up to 44.
  const file = new Uint8Array(20 + text.length + 8 + 44)
  const view = new DataView(file.buffer)
  // Only the header fields that `readGlb` looks at are set; the others stay zero.
  view.setUint32(0, 0x46546c67, true)
  view.setUint32(12, text.length, true)
  view.setUint32(16, 0x4e4f534a, true)
  file.set(text, 20)
  file.set(new Uint8Array(corners.buffer), 20 + text.length + 8)
  file.set(new Uint8Array(order.buffer), 20 + text.length + 8 + 36)
  return file.buffer
}

test('the corners stand where the nested parts of the model put them', () => {
  const { surfaces, center, radius } = readGlb(glb())
  expect(surfaces).toHaveLength(1)
  // The order 2, 0, 1 begins with (0, 2, 0): the quarter turn makes it (-2, 0, 0) and the parent's
  // move (8, 0, 0). Adding 0 turns a rounded -0 into 0, which `toEqual` tells apart.
  expect([...(surfaces[0]?.corners ?? [])].map((value) => Math.round(value) + 0)).toEqual([8, 0, 0, 10, 0, 0, 10, 2, 0])
  expect(surfaces[0]?.color).toEqual([1, 0.5, 0])
  expect(center.map(Math.round)).toEqual([9, 1, 0])
  expect(radius).toBeCloseTo(Math.SQRT2)
})

// The part within itself runs into the depth limit. The 40 doublings stay below that limit, so
// there the count of steps has to end the walk.
test.each([
  ['another file', () => new ArrayBuffer(64)],
  ['a file that ends early', () => glb({ bufferViews: [{ buffer: 0 }, { buffer: 0, byteOffset: 4000 }] })],
  ['parts within themselves', () => glb({ nodes: [{ children: [0] }] })],
  [
    'a part that is there a million million times',
    () =>
      glb({
        nodes: Array.from({ length: 40 }, (_, index) => ({ children: [index + 1, index + 1] })).concat([
          { children: [] },
        ]),
      }),
  ],
  [
    'a part whose corners are not counted, beside a sound one',
    () => {
      // Without a count the number of steps becomes NaN. The sound part beside it gives the model
      // a size, so `measure` alone wouldn't refuse the file.
      const corners = { bufferView: 0, componentType: 5126, type: 'VEC3' }
      const primitives = [{ attributes: { POSITION: 0 } }, { attributes: { POSITION: 1 } }]
      return glb({ accessors: [corners, { ...corners, count: 3 }], meshes: [{ primitives }] })
    },
  ],
  ['nothing to see', () => glb({ scenes: [{ nodes: [] }] })],
])('%s is refused', (_, make) => {
  expect(() => readGlb(make())).toThrow()
})
