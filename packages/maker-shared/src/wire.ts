/** A value that has been made into JSON already, by a thread for example. Who receives the message gets the value itself. */
export class EncodedValue<T> {
  declare readonly of: T
  readonly json: Uint8Array
  constructor(json: Uint8Array) {
    this.json = json
  }
}

/** What can be sent where a T is expected: the whole of it may be encoded, or some of its members. */
export type Sendable<T> = T | EncodedValue<T> | { readonly [K in keyof T]: T[K] | EncodedValue<T[K]> }

/**
 * A message is JSON. Byte arrays and the undefined items of arrays, which JSON doesn't know, are replaced by a marker
 * that no text of the message can hold; the bytes follow the JSON in a binary message.
 */
export function encodeMessage(message: unknown): string | Uint8Array<ArrayBuffer> {
  const parts = encodeInParts(message)
  if (typeof parts === 'string') return parts
  const whole = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0))
  let at = 0
  for (const part of parts) {
    whole.set(part, at)
    at += part.length
  }
  return whole
}

/** The same for who can send a message in parts: nothing that is long has to be copied. */
export function encodeInParts(message: unknown): string | readonly Uint8Array[] {
  if (!needsMarkers(message)) return JSON.stringify(message)
  const marker = crypto.randomUUID()
  const parts: Uint8Array[] = []
  const text = JSON.stringify(message, function (this: Record<string, unknown>, key, value) {
    const original = this[key] // a byte array may have a toJSON of its own, which ran before
    if (original instanceof EncodedValue) return `${marker}${ENCODED}${parts.push(original.json) - 1}`
    const bytes = asBytes(original)
    if (bytes) return marker + (parts.push(bytes) - 1)
    return original === undefined && Array.isArray(this) ? marker : value
  })
  const head = new TextEncoder().encode(JSON.stringify([marker, parts.map((part) => part.length), text]))
  const headLength = new Uint8Array(4)
  new DataView(headLength.buffer).setUint32(0, head.length)
  return [headLength, head, ...parts]
}

export function decodeMessage(data: string | Uint8Array): unknown {
  if (typeof data === 'string') return JSON.parse(data)
  const headLength = new DataView(data.buffer, data.byteOffset, data.byteLength).getUint32(0)
  const [marker, lengths, text] = JSON.parse(new TextDecoder().decode(data.subarray(4, 4 + headLength)))
  const parts: Uint8Array[] = []
  let at = 4 + headLength
  for (const length of lengths as number[]) {
    parts.push(data.slice(at, at + length))
    at += length
  }
  return restore(JSON.parse(text), marker, parts)
}

const ENCODED = 'json '

function restore(value: unknown, marker: string, parts: readonly Uint8Array[]): unknown {
  if (typeof value === 'string' && value.startsWith(marker)) {
    const place = value.slice(marker.length)
    return place.startsWith(ENCODED)
      ? JSON.parse(new TextDecoder().decode(parts[Number(place.slice(ENCODED.length))]))
      : parts[Number(place || -1)]
  }
  if (Array.isArray(value)) return value.map((item) => restore(item, marker, parts))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, restore(item, marker, parts)]))
}

function needsMarkers(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  if (Array.isArray(value)) return value.some((item) => item === undefined || needsMarkers(item))
  return asBytes(value) !== undefined || Object.values(value).some(needsMarkers)
}

export function asBytes(value: unknown): Uint8Array | undefined {
  if (value instanceof Uint8Array) return value
  if (value instanceof ArrayBuffer) return new Uint8Array(value)
  return ArrayBuffer.isView(value) ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength) : undefined
}
