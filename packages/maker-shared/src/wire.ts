/**
 * A message is JSON. Byte arrays and the undefined items of arrays, which JSON doesn't know, are replaced by a marker
 * that no text of the message can hold; the bytes follow the JSON in a binary message.
 */
export function encodeMessage(message: unknown): string | Uint8Array<ArrayBuffer> {
  if (!needsMarkers(message)) return JSON.stringify(message)
  const marker = crypto.randomUUID()
  const parts: Uint8Array[] = []
  const text = JSON.stringify(message, function (this: Record<string, unknown>, key, value) {
    const original = this[key] // a byte array may have a toJSON of its own, which ran before
    const bytes = asBytes(original)
    if (bytes) return marker + (parts.push(bytes) - 1)
    return original === undefined && Array.isArray(this) ? marker : value
  })
  const head = new TextEncoder().encode(JSON.stringify([marker, parts.map((part) => part.length), text]))
  const whole = new Uint8Array(4 + head.length + parts.reduce((sum, part) => sum + part.length, 0))
  new DataView(whole.buffer).setUint32(0, head.length)
  whole.set(head, 4)
  let at = 4 + head.length
  for (const part of parts) {
    whole.set(part, at)
    at += part.length
  }
  return whole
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

function restore(value: unknown, marker: string, parts: readonly Uint8Array[]): unknown {
  if (typeof value === 'string' && value.startsWith(marker)) return parts[Number(value.slice(marker.length) || -1)]
  if (Array.isArray(value)) return value.map((item) => restore(item, marker, parts))
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, restore(item, marker, parts)]))
}

function needsMarkers(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  if (Array.isArray(value)) return value.some((item) => item === undefined || needsMarkers(item))
  return asBytes(value) !== undefined || Object.values(value).some(needsMarkers)
}

function asBytes(value: unknown): Uint8Array | undefined {
  if (value instanceof Uint8Array) return value
  if (value instanceof ArrayBuffer) return new Uint8Array(value)
  return ArrayBuffer.isView(value) ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength) : undefined
}
