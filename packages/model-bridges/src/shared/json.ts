import { isRecord } from '@marnu/maker-shared/records'
import type { JsonObject } from '../types'

export { parseJson } from '@marnu/maker-shared/records'

/** Translators build objects piece by piece, so theirs can be written to. */
export const isObject = isRecord as (value: unknown) => value is JsonObject

/** The objects of a list; anything else counts as an empty list. */
export function objectsOf(value: unknown): JsonObject[] {
  return Array.isArray(value) ? value.filter(isObject) : []
}

export const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''

export const textOr = (value: unknown, fallback: string): string => (isText(value) ? value : fallback)

export const numberOr = (value: unknown, fallback: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? value : fallback

/** The value as JSON, or in its plain form when it has none. */
export function jsonText(value: unknown): string {
  try {
    return JSON.stringify(value) ?? String(value)
  } catch {
    return String(value)
  }
}
