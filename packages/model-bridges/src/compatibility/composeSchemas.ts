/*
 * Merges two JSON schemas key by key into a new object and leaves both inputs unchanged.
 * composeProperties and composeMaps call each other, so a property that both sides describe is
 * merged too, at every depth of nested properties.
 */
import { isObject } from '../shared/json'
import type { JsonObject } from '../types'

/** Where two schemas both set a bound, the narrower one holds. */
const MOONSHOT_BOUND_KEYWORDS: Readonly<Record<string, (a: number, b: number) => number>> = {
  minimum: Math.max,
  exclusiveMinimum: Math.max,
  minLength: Math.max,
  minItems: Math.max,
  minProperties: Math.max,
  maximum: Math.min,
  exclusiveMaximum: Math.min,
  maxLength: Math.min,
  maxItems: Math.min,
  maxProperties: Math.min,
}

/** One schema that asks for what both ask. */
export function composeProperties(first: JsonObject, second: JsonObject): JsonObject {
  const merged = new Map(Object.entries(first))
  for (const [key, value] of Object.entries(second)) {
    const known = merged.get(key)
    // A bound is compared only if both sides give a number: minLength 1 and 3 make 3, maxLength 9
    // and 20 make 9. Other keys without a rule take the second value.
    const bound = MOONSHOT_BOUND_KEYWORDS[key]
    if (key === 'properties' && isObject(known) && isObject(value)) merged.set(key, composeMaps(known, value))
    else if (key === 'required' && Array.isArray(known) && Array.isArray(value)) {
      merged.set(key, [...new Set([...known, ...value])])
    } else if (bound && typeof known === 'number' && typeof value === 'number') merged.set(key, bound(known, value))
    else merged.set(key, value)
  }
  return Object.fromEntries(merged)
}

function composeMaps(first: JsonObject, second: JsonObject): JsonObject {
  const merged = new Map(Object.entries(first))
  for (const [name, schema] of Object.entries(second)) {
    const known = merged.get(name)
    merged.set(name, isObject(known) && isObject(schema) ? composeProperties(known, schema) : schema)
  }
  return Object.fromEntries(merged)
}
