import { isRecord } from '@marnu/maker-shared/records'

/** One that can be changed. */
export type JsonRecord = Record<string, unknown>

export const isJsonRecord = isRecord as (value: unknown) => value is JsonRecord

/** Undefined when the text is not JSON. */
export function tryParseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** A stored record; null when there is none, it does not parse, or it is something else. */
export function parseJsonRecord(text: string | null | undefined): JsonRecord | null {
  const value = text ? tryParseJson(text) : undefined
  return isJsonRecord(value) ? value : null
}
