/** Frames of the long connection: protocol buffers, of which these few forms occur. */

type Field = readonly [id: number, value: bigint | Uint8Array]

/**
 * Ids of the fields in a frame. HEADER may occur several times; each one is a small message of its
 * own with the name in field 1 and the value in field 2.
 */
const SERVICE = 3
const METHOD = 4
const HEADER = 5
const PAYLOAD = 8

export interface Frame {
  readonly headers: Readonly<Record<string, string>>
  readonly payload: Uint8Array
  /** The same frame with another payload: how the platform hears that an event was received. */
  answer(payload: string): Uint8Array
}

export function readFrame(bytes: Uint8Array): Frame {
  const fields = readFields(bytes)
  const payload = fields.find(([id]) => id === PAYLOAD)?.[1]
  const headers = fields.flatMap(([id, value]) => {
    if (id !== HEADER || typeof value === 'bigint') return []
    const parts = new Map(readFields(value))
    return [[textOf(parts.get(1)), textOf(parts.get(2))]]
  })
  return {
    headers: Object.fromEntries(headers),
    payload: payload instanceof Uint8Array ? payload : new Uint8Array(),
    // The other fields go back as they came, even those this code has no name for, and the new
    // payload is put last in place of the old.
    answer: (text) => writeFields([...fields.filter(([id]) => id !== PAYLOAD), [PAYLOAD, Buffer.from(text)]]),
  }
}

/** Without it the platform takes the connection for dead. */
export const pingFrame = (service: number): Uint8Array =>
  writeFrame({ type: 'ping' }, { isControl: true, service: BigInt(service) })

export function writeFrame(
  headers: Readonly<Record<string, string>>,
  { isControl = false, service = 0n, payload = new Uint8Array() } = {},
): Uint8Array {
  const entries = Object.entries(headers).map(
    ([name, value]): Field => [
      HEADER,
      writeFields([
        [1, Buffer.from(name)],
        [2, Buffer.from(value)],
      ]),
    ],
  )
  const numbers: Field[] = [
    [1, 0n],
    [2, 0n],
    [SERVICE, service],
    [METHOD, isControl ? 0n : 1n],
  ]
  return writeFields([...numbers, ...entries, [PAYLOAD, payload]])
}

const textOf = (value: bigint | Uint8Array | undefined) =>
  value instanceof Uint8Array ? Buffer.from(value).toString() : ''

function readFields(bytes: Uint8Array): readonly Field[] {
  const fields: Field[] = []
  let at = 0
  function readNumber(): bigint {
    // Seven bits per byte, the lowest first; a byte below 0x80 is the last. The bytes 172 and 2
    // give 44 + (2 << 7) = 300. After ten bytes, or when the input runs out, the frame counts as
    // broken.
    for (let value = 0n, shift = 0n; shift < 70n; shift += 7n) {
      const byte = bytes[at++]
      if (byte === undefined) break
      value |= BigInt(byte & 0x7f) << shift
      if (byte < 0x80) return value
    }
    throw new Error('a broken frame')
  }
  while (at < bytes.length) {
    // The low three bits tell the form and the rest is the id: 66 is 8 << 3 | 2, a payload with a
    // length.
    const key = Number(readNumber())
    // Depending on the form this is the value itself or the length of the bytes that follow. Other
    // forms are refused below.
    const value = readNumber()
    if ((key & 7) === 0) fields.push([key >> 3, value])
    else {
      const end = at + Number(value)
      if ((key & 7) !== 2 || end > bytes.length) throw new Error('a broken frame')
      // A view and not a copy: the input must stay unchanged while the frame is in use.
      fields.push([key >> 3, bytes.subarray(at, end)])
      at = end
    }
  }
  return fields
}

function writeFields(fields: readonly Field[]): Uint8Array {
  const parts = fields.flatMap(([id, value]) =>
    typeof value === 'bigint'
      ? [writeNumber(BigInt(id << 3)), writeNumber(value)]
      : [writeNumber(BigInt((id << 3) | 2)), writeNumber(BigInt(value.length)), value],
  )
  return Buffer.concat(parts)
}

function writeNumber(value: bigint): Uint8Array {
  const bytes: number[] = []
  let rest = value
  // The reverse of `readNumber`: 300 becomes 172 and 2. The value must not be negative, or the
  // loop would end at once.
  for (; rest > 0x7fn; rest >>= 7n) bytes.push(Number(rest & 0x7fn) | 0x80)
  return Uint8Array.from([...bytes, Number(rest)])
}
