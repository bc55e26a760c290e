/*
 * Turns the bytes of a binary glTF file into coloured triangles in one common space, and measures
 * them. `readGlb` checks the headers and parses the JSON, then a `GlbReader` walks the scene from
 * its roots, multiplying the matrices on the way down and reading the corners of each mesh through
 * its accessors. The count of steps runs through the whole walk, so a reader serves one file and
 * one walk. `measure` comes last, as it needs all corners in place.
 */
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { compose, IDENTITY, type Matrix, movePoint, multiply } from './matrices'

/** A surface of one colour, as triangles in the space of the whole model. */
export interface Surface {
  /** Three numbers a corner, three corners a triangle. */
  readonly corners: Float32Array
  /** Red, green and blue from 0 to 1. */
  readonly color: readonly [number, number, number]
}

export interface Model {
  readonly surfaces: readonly Surface[]
  readonly center: readonly [number, number, number]
  /** From the center to the farthest corner. */
  readonly radius: number
}

const MAGIC = 0x46546c67
const JSON_CHUNK = 0x4e4f534a
const TRIANGLES = 4
/** More parts and corners would take the page's memory, or all of its time: a small file can name them over and over. */
const MAX_STEPS = 10_000_000
/**
 * Charged even for an empty part, so a walk ends after 100,000 parts at the latest.
 */
const STEPS_OF_A_PART = 100
/**
 * Stops parts that contain themselves before the recursion exhausts the stack.
 */
const MAX_DEPTH = 64

/** The triangles of a binary glTF file. Throws for whatever it can't read; textures are left out. */
export function readGlb(buffer: ArrayBuffer): Model {
  const view = new DataView(buffer)
  // The length is checked first, since reading past the end would throw a RangeError instead of
  // this message.
  if (buffer.byteLength < 20 || view.getUint32(0, true) !== MAGIC || view.getUint32(16, true) !== JSON_CHUNK) {
    throw new Error('no binary glTF file')
  }
  // The text begins at byte 20. With 2048 bytes of it the end is 2068, and the binary part begins
  // at 2076, after its own header of 8 bytes.
  const jsonEnd = 20 + view.getUint32(12, true)
  const json: unknown = JSON.parse(new TextDecoder().decode(new Uint8Array(buffer, 20, jsonEnd - 20)))
  if (!isRecord(json)) throw new Error('no model in the file')
  return measure(new GlbReader(json, view, jsonEnd + 8).surfaces())
}

class GlbReader {
  readonly #json: JsonRecord
  readonly #view: DataView
  /** Where the binary part begins. */
  readonly #start: number
  /**
   * Never set back: a mesh that many parts name is counted again for each of them.
   */
  #steps = 0

  constructor(json: JsonRecord, view: DataView, start: number) {
    this.#json = json
    this.#view = view
    this.#start = start
  }

  surfaces(): readonly Surface[] {
    const roots = this.#get('scenes', this.#json.scene ?? 0).nodes
    return numbersOf(roots).flatMap((node) => this.#node(node, IDENTITY, 0))
  }

  #node(index: number, outer: Matrix, depth: number): readonly Surface[] {
    if (depth > MAX_DEPTH) throw new Error('the parts of the model are nested too deeply')
    this.#count(STEPS_OF_A_PART)
    const { matrix, rotation, scale, translation, mesh, children } = this.#get('nodes', index)
    // A matrix takes precedence over the separate values. Those that are missing become empty
    // lists, for which `compose` puts in no turn, a scale of 1 and no move.
    const own = Array.isArray(matrix)
      ? numbersOf(matrix)
      : compose(numbersOf(rotation), numbersOf(scale), numbersOf(translation))
    const place = multiply(outer, own)
    // A part without a mesh only groups and places its children.
    const { primitives } = typeof mesh === 'number' ? this.#get('meshes', mesh) : {}
    const parts = Array.isArray(primitives) ? primitives.filter(isRecord) : []
    return [
      ...parts.flatMap((part) => this.#surface(part, place)),
      ...numbersOf(children).flatMap((child) => this.#node(child, place, depth + 1)),
    ]
  }

  #surface({ mode = TRIANGLES, attributes, indices, material }: JsonRecord, place: Matrix): readonly Surface[] {
    this.#count(STEPS_OF_A_PART)
    // Lines and points are left out without an error; the rest of the model is still shown.
    if (mode !== TRIANGLES || !isRecord(attributes)) return []
    const points = this.#read(attributes.POSITION)
    // Without indices the corners are drawn as they are stored: nine numbers give the order 0, 1,
    // 2.
    const order =
      indices === undefined ? points.map((_, index) => index).slice(0, points.length / 3) : this.#read(indices)
    const corners = new Float32Array(order.length * 3)
    order.forEach((point, index) => {
      // An index beyond the points reads as zeros and so lands on the origin of the part.
      const from = point * 3
      const [x, y, z] = movePoint(place, points[from] ?? 0, points[from + 1] ?? 0, points[from + 2] ?? 0)
      // "set" is slow for three numbers at a time.
      corners[index * 3] = x
      corners[index * 3 + 1] = y
      corners[index * 3 + 2] = z
    })
    return [{ corners, color: this.#color(material) }]
  }

  #color(material: unknown): Surface['color'] {
    const { pbrMetallicRoughness: look } = typeof material === 'number' ? this.#get('materials', material) : {}
    // A light grey where the material names no colour; a fourth number, the opacity, is ignored.
    const [red = 0.8, green = 0.8, blue = 0.8] = isRecord(look) ? numbersOf(look.baseColorFactor) : []
    return [red, green, blue]
  }

  #count(steps: number): void {
    this.#steps += steps
    // A count that is no number would let everything pass.
    if (!(this.#steps <= MAX_STEPS)) throw new Error('the model is too large')
  }

  /** All numbers of an accessor, one after the other. */
  #read(index: unknown): Float32Array {
    const { bufferView, byteOffset = 0, componentType, count, type, sparse } = this.#get('accessors', index)
    const width = type === 'VEC3' ? 3 : 1
    // Before the array is made, so that a huge count is refused instead of taking the memory.
    this.#count(Number(count))
    const read = READERS[Number(componentType)]
    const view = this.#get('bufferViews', bufferView)
    if (!read || sparse || view.buffer !== 0) throw new Error('the model is packed in an unknown way')
    const start = this.#start + Number(view.byteOffset ?? 0) + Number(byteOffset)
    // Without a stride the entries lie close together, 12 bytes apart for three floats; a stride
    // leaves room for other data between them.
    const step = Number(view.byteStride ?? read.size * width)
    // Checks where the last entry ends: three corners of 12 bytes need 12 * 2 + 12 = 36 bytes from
    // the start.
    if (start + step * (Number(count) - 1) + read.size * width > this.#view.byteLength)
      throw new Error('the file is cut')
    // Indices pass through here too: a 32-bit float holds whole numbers exactly up to 16,777,216,
    // which is more than `MAX_STEPS` lets a list have.
    const numbers = new Float32Array(Number(count) * width)
    for (let place = 0; place < numbers.length; place++) {
      // For corners of three floats, place 5 is the third number of the second corner: 1 * 12 + 2
      // * 4 = 20 bytes from the start.
      const offset = start + Math.floor(place / width) * step + (place % width) * read.size
      numbers[place] = read.at(this.#view, offset)
    }
    return numbers
  }

  /**
   * A missing index becomes NaN, finds no entry and throws like one that is out of range.
   */
  #get(list: string, index: unknown): JsonRecord {
    const entries = this.#json[list]
    const entry: unknown = Array.isArray(entries) ? entries[Number(index)] : undefined
    if (!isRecord(entry)) throw new Error(`the model names missing ${list}`)
    return entry
  }
}

interface NumberReader {
  readonly size: number
  at(view: DataView, offset: number): number
}

/**
 * By the `componentType` of an accessor; `#read` refuses a type that isn't listed. Numbers of
 * several bytes are little-endian, hence the `true`.
 */
const READERS: Readonly<Record<number, NumberReader>> = {
  5121: { size: 1, at: (view, offset) => view.getUint8(offset) },
  5123: { size: 2, at: (view, offset) => view.getUint16(offset, true) },
  5125: { size: 4, at: (view, offset) => view.getUint32(offset, true) },
  5126: { size: 4, at: (view, offset) => view.getFloat32(offset, true) },
}

/**
 * Drops what is no number instead of throwing, so a list may come out shorter and the callers fill
 * in their defaults.
 */
const numbersOf = (value: unknown): readonly number[] =>
  Array.isArray(value) ? value.filter((one) => typeof one === 'number') : []

function measure(surfaces: readonly Surface[]): Model {
  const low = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY]
  // The box starts inside out, so the first corner sets both of its edges.
  const high = low.map((edge) => -edge)
  for (const { corners } of surfaces) {
    corners.forEach((value, index) => {
      const axis = index % 3
      low[axis] = Math.min(low[axis] ?? value, value)
      high[axis] = Math.max(high[axis] ?? value, value)
    })
  }
  const middle = (axis: number) => ((low[axis] ?? 0) + (high[axis] ?? 0)) / 2
  // Half the diagonal of the box around the model, so no corner lies farther from the center than
  // this.
  const radius = Math.hypot(...low.map((edge, axis) => ((high[axis] ?? 0) - edge) / 2))
  // Without corners the radius is infinite, with a NaN among them it is NaN, and with all in one
  // spot it is 0, by which `drawModel` would divide.
  if (!Number.isFinite(radius) || radius === 0) throw new Error('there is nothing to see in the model')
  return { surfaces, center: [middle(0), middle(1), middle(2)], radius }
}
