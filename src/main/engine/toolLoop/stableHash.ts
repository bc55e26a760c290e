/*
 * Walks a value depth first and feeds a text much like JSON into one SHA-1 hash, piece by piece.
 * Keys are sorted at each level, so `{a: 1, b: 2}` and `{b: 2, a: 1}` give the same digest.
 */
import { createHash, type Hash } from 'node:crypto'

/** The same for equal values, in whatever order their keys stand. */
export function stableHash(value: unknown): string {
  const hash = createHash('sha1')
  writeStableValue(hash, value, new Set())
  return hash.digest('base64')
}

function writeStableValue(hash: Hash, value: unknown, path: Set<object>): void {
  // The quotes keep the string "1" apart from the number 1.
  if (typeof value === 'string') return void hash.update(JSON.stringify(value))
  if (typeof value === 'bigint') return void hash.update(`bigint:${value}`)
  if (typeof value === 'symbol' || typeof value === 'function') return void hash.update(typeof value)
  if (typeof value !== 'object' || value === null) return void hash.update(String(value))
  if (path.has(value)) return void hash.update('"[Circular]"')
  path.add(value)
  if (Array.isArray(value)) {
    hash.update('[')
    value.forEach((element, index) => {
      if (index) hash.update(',')
      writeStableValue(hash, element, path)
    })
    hash.update(']')
  } else {
    hash.update('{')
    Object.keys(value)
      .toSorted()
      .forEach((key, index) => {
        hash.update(`${index ? ',' : ''}${JSON.stringify(key)}:`)
        writeStableValue(hash, (value as Record<string, unknown>)[key], path)
      })
    hash.update('}')
  }
  // The path holds only the ancestors of a value. An object that stands twice side by side is
  // therefore written out twice, and only a real cycle gets the marker.
  path.delete(value)
}
