import { isObject, parseJson } from '../shared/json'
import type { JsonObject } from '../types'

/** Edits a body in its raw form. Nothing for one that is no JSON object, or that the edit leaves as it is. */
export function editRawBody(
  raw: Uint8Array,
  edit: (body: JsonObject) => JsonObject | undefined,
): Uint8Array | undefined {
  const body = parseJson(Buffer.from(raw.buffer, raw.byteOffset, raw.byteLength).toString('utf8'))
  const edited = isObject(body) ? edit(body) : undefined
  if (!edited || edited === body) return undefined
  try {
    return Buffer.from(JSON.stringify(edited))
  } catch {
    // Too deep to be written again: the body stays as it is.
    return undefined
  }
}
