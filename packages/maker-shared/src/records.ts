export type JsonRecord = Readonly<Record<string, unknown>>

export function isRecord(value: unknown): value is JsonRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/** Empty for what is no record. */
export const recordOf = (value: unknown): JsonRecord => (isRecord(value) ? value : {})

/** What of a list are records; nothing of what is no list. */
export const recordsIn = (list: unknown): readonly JsonRecord[] => (Array.isArray(list) ? list.filter(isRecord) : [])

/** Undefined for text that is not JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** The record that a JSON text holds; nothing when it holds something else. */
export function parseJsonRecord(text: string | null | undefined): JsonRecord | undefined {
  const value = text && /^\s*\{/.test(text) ? parseJson(text) : undefined
  return isRecord(value) ? value : undefined
}

/** The record in the answer of a model, which may say more around it. */
export const findJsonRecord = (answer: string): JsonRecord | undefined =>
  parseJsonRecord(answer.slice(answer.indexOf('{'), answer.lastIndexOf('}') + 1))

/** A text that says something, or nothing. */
export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() ? value : undefined
}
