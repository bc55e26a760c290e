/*
 * Both rewrites of a request body build a new list with flatMap, where an empty array drops an
 * entry, and return undefined when isSameList finds nothing changed. That comparison goes by
 * identity, so an entry that may stay has to be passed on as the same object: an equal copy would
 * count as a change.
 */
import { isObject } from '../shared/json'
import type { JsonObject } from '../types'
import { isSameList } from './lists'
import { withRemainingTools } from './remainingTools'

/** The service takes function tools and a bare web search. Nothing when the tools are like that already. */
export function sanitizeByteDanceSeedTools(body: JsonObject): JsonObject | undefined {
  if (!Array.isArray(body.tools)) return undefined
  const tools = body.tools.flatMap((tool) => {
    if (!isObject(tool)) return []
    if (tool.type === 'function') return [tool]
    if (tool.type !== 'web_search' || tool.external_web_access === false) return []
    // A search with nothing but its type stays the same object; any further key, even
    // external_web_access: true, leads to a bare replacement.
    return [Object.keys(tool).length === 1 ? tool : { type: 'web_search' }]
  })
  return isSameList(tools, body.tools) ? undefined : withRemainingTools(body, tools)
}

/** The service refuses empty texts, and earlier answers without a status. */
export function normalizeByteDanceSeedInput(body: JsonObject): JsonObject | undefined {
  if (!Array.isArray(body.input)) return undefined
  const input = body.input.flatMap((item) =>
    isObject(item) && item.type === 'message' ? normalizeMessage(item) : [item],
  )
  return isSameList(input, body.input) ? undefined : { ...body, input }
}

function normalizeMessage(item: JsonObject): JsonObject[] {
  const { content, role, status } = item
  if (content === '') return []
  const parts = Array.isArray(content) ? content.filter((part) => !isEmptyText(part)) : undefined
  const isShorter = Array.isArray(content) && parts?.length !== content.length
  // A message goes when dropping empty texts leaves no part. One whose array was empty from the
  // start isn't shorter, so it stays.
  if (isShorter && !parts?.length) return []
  const needsStatus = role === 'assistant' && typeof status !== 'string'
  if (!isShorter && !needsStatus) return [item]
  return [{ ...item, ...(isShorter ? { content: parts } : {}), ...(needsStatus ? { status: 'completed' } : {}) }]
}

const isEmptyText = (part: unknown) =>
  isObject(part) && (part.type === 'input_text' || part.type === 'output_text') && part.text === ''
