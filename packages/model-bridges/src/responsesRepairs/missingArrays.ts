/*
 * Puts empty lists where an upstream sends null, so that agents can read the items. How much is
 * filled depends on the event: an item that has just been added also gets fields that are absent,
 * while finished items and whole responses only have their null replaced. No state is kept between
 * events.
 */
import { withField, withList } from '../shared/copyOnWrite'
import { isObject } from '../shared/json'
import type { JsonObject } from '../types'

const REQUIRED_ARRAY_FIELDS: Readonly<Record<string, readonly string[]>> = {
  message: ['content'],
  reasoning: ['summary'],
  file_search_call: ['queries'],
  tool_search_output: ['tools'],
}

/** Agents read these fields as lists and fail on anything else. Gives a whole event back. */
export function repairResponsesEventNullArrays(event: JsonObject): JsonObject {
  const { item, response } = event
  if (event.type === 'response.output_item.added') {
    return isObject(item) ? withField(event, 'item', repairAddedItem(item)) : event
  }
  if (event.type === 'response.output_item.done') {
    return isObject(item) ? withField(event, 'item', repairNullArrays(item)) : event
  }
  if (!isObject(response)) return event
  // Only null becomes a list; a response without output stays without it.
  const whole = response.output === null ? { ...response, output: [] } : response
  return withField(event, 'response', withList(whole, 'output', repairNullArrays))
}

function repairAddedItem(item: JsonObject): JsonObject {
  let repaired = repairNullArrays(item)
  for (const field of REQUIRED_ARRAY_FIELDS[String(item.type)] ?? []) {
    // Absent fields are filled here only, as repairNullArrays has already dealt with null.
    if (repaired[field] === undefined) repaired = { ...repaired, [field]: [] }
  }
  const textField = item.type === 'function_call' ? 'arguments' : item.type === 'custom_tool_call' ? 'input' : undefined
  // Treats null like absent. The empty string gives later pieces of text something to be appended
  // to.
  if (textField && (item[textField] ?? undefined) === undefined) repaired = { ...repaired, [textField]: '' }
  if (item.type !== 'message') return repaired
  return withList(repaired, 'content', (part) =>
    part.type === 'output_text' && (part.text ?? undefined) === undefined ? { ...part, text: '' } : part,
  )
}

function repairNullArrays(item: JsonObject): JsonObject {
  let repaired = item
  for (const field of REQUIRED_ARRAY_FIELDS[String(item.type)] ?? []) {
    if (item[field] === null) repaired = { ...repaired, [field]: [] }
  }
  // Applies to items of every type that have a content list.
  return withList(repaired, 'content', (part) => (part.annotations === null ? { ...part, annotations: [] } : part))
}
