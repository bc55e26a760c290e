/*
 * Writes two small ONNX models byte by byte, so tests need neither trained models nor a library
 * that builds them. `field` and `varint` make the bytes, the helpers after them make tensors,
 * nodes and constants, and `model` nests these into one file. One model scores loudness, the other
 * turns 80 bands over time into a single vector.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { VoiceModels } from '../speaker/work'

type Bytes = readonly number[]

/** Fields of a protocol buffer, by their numbers. */
const field = (id: number, value: Bytes | string | number): Bytes => {
  if (typeof value === 'number') return [...varint(id * 8), ...varint(value)]
  const bytes = typeof value === 'string' ? [...Buffer.from(value)] : value
  // The low three bits of the tag tell the kind: 0 for a number, 2 for bytes with their length in
  // front. So field(1, 'a') gives 10, 1, 97.
  return [...varint(id * 8 + 2), ...varint(bytes.length), ...bytes]
}
/**
 * Seven bits to a byte, the lowest first; 128 is added while more follow, so 300 gives 172, 2. The
 * value must not be negative and must fit in 31 bits, because of the shift.
 */
const varint = (value: number): Bytes => (value < 128 ? [value] : [(value % 128) + 128, ...varint(value >> 7)])

const FLOAT = 1
const INT64 = 7

/** Sizes that vary are named. */
const tensor = (name: string, type: number, sizes: readonly (number | string)[]): Bytes => {
  // A number is a fixed size, a name one that varies: [1, 'n'] is one row of whatever length.
  const shape = sizes.flatMap((size) => field(1, field(typeof size === 'number' ? 1 : 2, size)))
  return [...field(1, name), ...field(2, field(1, [...field(1, type), ...field(2, shape)]))]
}
const node = (op: string, inputs: readonly string[], output: string, attributes: readonly Bytes[] = []): Bytes => [
  ...inputs.flatMap((name) => field(1, name)),
  ...field(2, output),
  ...field(4, op),
  ...attributes.flatMap((one) => field(5, one)),
]
/**
 * With `keepsIt` the axis stays with size 1, so [1, 400] becomes [1, 1]; without it the axis goes,
 * and [1, 50, 80] becomes [1, 80].
 */
const meanOver = (axis: number, keepsIt: boolean): readonly Bytes[] => [
  [...field(1, 'axes'), ...field(8, axis), ...field(20, 7)],
  [...field(1, 'keepdims'), ...field(3, Number(keepsIt)), ...field(20, 2)],
]

interface Graph {
  readonly nodes: readonly Bytes[]
  readonly constants?: readonly Bytes[]
  readonly inputs: readonly Bytes[]
  readonly outputs: readonly Bytes[]
  readonly facts?: Readonly<Record<string, string>>
}

/**
 * A list is its field repeated. Nodes keep their order, and each has to come after those whose
 * output it reads.
 */
function model({ nodes, constants = [], inputs, outputs, facts = {} }: Graph): Uint8Array {
  const graph = [
    ...nodes.flatMap((one) => field(1, one)),
    ...field(2, 'tones'),
    ...constants.flatMap((one) => field(5, one)),
    ...inputs.flatMap((one) => field(11, one)),
    ...outputs.flatMap((one) => field(12, one)),
  ]
  const metadata = Object.entries(facts).flatMap(([key, value]) => field(14, [...field(1, key), ...field(2, value)]))
  return Uint8Array.from([...field(1, 8), ...field(7, graph), ...field(8, field(2, 13)), ...metadata])
}

/**
 * No sizes are written, so it is a single value that multiplies or limits a tensor of any shape.
 */
const factor = (name: string, value: number): Bytes => [
  ...field(2, FLOAT),
  ...field(8, name),
  ...field(9, [...Buffer.from(Float32Array.of(value).buffer)]),
]

/** Models of some hundred bytes for which whatever is loud is speech, and each pitch is a voice. */
export function writeToneModels(folder: string): VoiceModels {
  // The score is 20 times the mean of the absolute samples, at most 1: a mean of 0.02 gives 0.4,
  // and from 0.05 on it is 1. The state goes out as it came in, so one call does not colour the
  // next.
  const vad = model({
    nodes: [
      node('Abs', ['input'], 'loud'),
      node('ReduceMean', ['loud'], 'mean', meanOver(1, true)),
      node('Mul', ['mean', 'gain'], 'scaled'),
      node('Min', ['scaled', 'one'], 'output'),
      node('Identity', ['state'], 'stateN'),
    ],
    constants: [factor('gain', 20), factor('one', 1)],
    inputs: [tensor('input', FLOAT, [1, 'n']), tensor('state', FLOAT, [2, 1, 128]), tensor('sr', INT64, [1])],
    outputs: [tensor('output', FLOAT, [1, 1]), tensor('stateN', FLOAT, [2, 1, 128])],
  })
  // Averages each band over time, then takes away the mean of all bands. Raising all bands by the
  // same amount therefore changes nothing; only their pattern tells voices apart.
  const embedding = model({
    nodes: [
      node('ReduceMean', ['x'], 'bands', meanOver(1, false)),
      node('ReduceMean', ['bands'], 'all', meanOver(1, true)),
      node('Sub', ['bands', 'all'], 'embedding'),
    ],
    inputs: [tensor('x', FLOAT, [1, 't', 80])],
    outputs: [tensor('embedding', FLOAT, [1, 80])],
    facts: {
      ...{ framework: '3d-speaker', language: 'any', output_dim: '80', sample_rate: '16000' },
      ...{ normalize_samples: '1', feature_normalize_type: '' },
    },
  })
  const files = { vad: path.join(folder, 'vad.onnx'), embedding: path.join(folder, 'embedding.onnx') }
  fs.writeFileSync(files.vad, vad)
  fs.writeFileSync(files.embedding, embedding)
  return files
}
