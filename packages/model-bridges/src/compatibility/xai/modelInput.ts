/*
 * Rewrites the input list of a request for xAI: each item is normalized first and then kept or
 * dropped by its type. Unchanged items keep their identity, which lets the final comparison report
 * that nothing had to be done.
 */
import { isObject } from '../../shared/json'
import type { JsonObject } from '../../types'
import { isSameList } from '../lists'

const XAI_MODEL_INPUT_TYPES = new Set([
  'message',
  'reasoning',
  'function_call',
  'function_call_output',
  'web_search_call',
  'x_search_call',
  'code_interpreter_call',
  'file_search_call',
  'mcp_call',
])

/** The input without what xAI refuses to read. Nothing when there is no such thing. */
export function sanitizeXaiModelInputBody(
  body: JsonObject,
  supportsReasoning: (model: string) => boolean,
): JsonObject | undefined {
  // A lone object is wrapped in a list, so such a body always comes back as a new one.
  const input = isObject(body.input) ? [body.input] : body.input
  if (!Array.isArray(input)) return undefined
  const dropsReasoning = !supportsReasoning(String(body.model ?? ''))
  const items = input.filter(isObject).flatMap((item) => {
    const normalized = normalizeItem(item)
    const type = String(normalized.type)
    return XAI_MODEL_INPUT_TYPES.has(type) && !(type === 'reasoning' && dropsReasoning) ? [normalized] : []
  })
  return input === body.input && isSameList(items, input) ? undefined : { ...body, input: items }
}

function normalizeItem(item: JsonObject): JsonObject {
  // An item with a role but no type counts as a message; with neither, it is dropped later as an
  // unknown type.
  const type = item.type ?? (item.role === undefined ? undefined : 'message')
  const isDeveloper = type === 'message' && item.role === 'developer'
  const entries = Object.entries(item).filter(([, value]) => value !== null)
  if (type === item.type && !isDeveloper && entries.length === Object.keys(item).length) return item
  return { ...Object.fromEntries(entries), type, ...(isDeveloper ? { role: 'system' } : {}) }
}
