import { isRecord } from '@marnu/maker-shared/records'
import { asBytes, EncodedValue } from '@marnu/maker-shared/wire'

// What a request, an answer or a push holds travels as JSON. A record with just one key stands for what JSON doesn't know:
// bytes as Base64, null for a missing item of a list. A real record that looks like one is wrapped once more.
const KEY = '$bytes'

export function toLine(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (value instanceof EncodedValue) return toLine(JSON.parse(new TextDecoder().decode(value.json)))
  const bytes = asBytes(value)
  if (bytes) return { [KEY]: Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64') }
  if (Array.isArray(value)) return value.map((item) => (item === undefined ? { [KEY]: null } : toLine(item)))
  const encoded = mapValues(value, toLine)
  return isMarker(encoded) ? { [KEY]: encoded } : encoded
}

export function fromLine(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(fromLine)
  if (!isRecord(value)) return value
  if (!isMarker(value)) return mapValues(value, fromLine)
  const marked = value[KEY]
  if (typeof marked === 'string') return new Uint8Array(Buffer.from(marked, 'base64'))
  return isRecord(marked) ? mapValues(marked, fromLine) : undefined
}

function isMarker(value: object): value is { readonly [KEY]: unknown } {
  return Object.hasOwn(value, KEY) && Object.keys(value).length === 1
}

/** Without what JSON would leave out. */
const mapValues = (record: object, change: (value: unknown) => unknown): object =>
  Object.fromEntries(
    Object.entries(record).flatMap(([key, value]) => (value === undefined ? [] : [[key, change(value)]])),
  )
