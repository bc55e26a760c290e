/*
 * Turns the untyped arguments of a transaction into typed values, or throws a `CodedError` with
 * the code INVALID_ARGUMENT. `asRecord` opens an object, and the other checks then take one value
 * each, together with the path that starts their message. Failures go through `refuse`, whose
 * `never` result lets it stand as the last branch of an expression.
 */
import { CodedError } from './transactionErrors'

// Checks for the arguments of named transactions. Each runs before anything is written and names the argument's path.

export type Args = Readonly<Record<string, unknown>>

export function refuse(message: string): never {
  throw new CodedError('INVALID_ARGUMENT', message)
}

export function asRecord(value: unknown, path: string): Args {
  // `typeof` says 'object' for null, lists and a Buffer as well, so each is ruled out by itself.
  const plain = typeof value === 'object' && value !== null && !Array.isArray(value) && !ArrayBuffer.isView(value)
  return plain ? (value as Args) : refuse(`${path} must be an object`)
}

export function expectString(value: unknown, path: string, maxLength = Number.POSITIVE_INFINITY): string {
  if (typeof value !== 'string') return refuse(`${path} must be a string`)
  // The limit itself still passes. Length counts UTF-16 units, so most emoji take two.
  return value.length <= maxLength ? value : refuse(`${path} must have at most ${maxLength} characters`)
}

/** A name of something that exists, so never empty. */
export function expectId(value: unknown, path: string): string {
  // Only the empty string is falsy here: what is no string has thrown already.
  return expectString(value, path) || refuse(`${path} must not be empty`)
}

export function nullableString(value: unknown, path: string, maxLength?: number): string | null {
  return value === null || value === undefined ? null : expectString(value, path, maxLength)
}

function expectNumber(value: unknown, path: string): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : refuse(`${path} must be a number`)
}

/** Milliseconds since 1970 UTC. */
export function expectTimestamp(value: unknown, path: string): number {
  const time = expectNumber(value, path)
  // Zero passes; 1.5, -1 and anything above 2^53 - 1 do not.
  return Number.isSafeInteger(time) && time >= 0 ? time : refuse(`${path} must be a time in milliseconds`)
}

export function expectBoolean(value: unknown, path: string): boolean {
  return typeof value === 'boolean' ? value : refuse(`${path} must be a boolean`)
}

export function expectEnum<const T extends string>(value: unknown, allowed: readonly T[], path: string): T {
  return allowed.find((one) => one === value) ?? refuse(`${path} must be one of ${allowed.join(', ')}`)
}

export function expectArray(value: unknown, path: string, maxItems = Number.POSITIVE_INFINITY): readonly unknown[] {
  if (!Array.isArray(value)) return refuse(`${path} must be a list`)
  return value.length <= maxItems ? value : refuse(`${path} must have at most ${maxItems} items`)
}

/** Texts by text, given as a record or as a list of pairs: a `Map` does not survive every road here. */
export function normalizeStringMap(value: unknown, label: string): ReadonlyMap<string, string> {
  if (!Array.isArray(value)) {
    const entries = Object.entries(asRecord(value, label))
    return new Map(entries.map(([key, item]) => [key, expectString(item, `${label}.${key}`)]))
  }
  // A key that comes twice keeps its last value.
  return new Map(
    value.map((pair: unknown) => {
      if (!Array.isArray(pair) || pair.length !== 2) return refuse(`${label} entries must be pairs`)
      return [expectString(pair[0], `${label}.key`), expectString(pair[1], `${label}.value`)]
    }),
  )
}
