/*
 * Repairs request bodies for upstreams that are stricter than the protocol: it removes tool
 * fields, fills blank tool results and completes web searches. The three repairs keep no state and
 * touch different kinds of entries, so their order doesn't matter. Each walks its lists copy on
 * write, so callers can tell by identity whether anything changed.
 */
import { withField, withList } from '../shared/copyOnWrite'
import { isObject } from '../shared/json'
import type { JsonObject } from '../types'

const TEXT_PART_TYPES = new Set(['input_text', 'output_text', 'text'])

/**
 * Must not be blank itself, or a second pass would find the output empty again.
 */
export const EMPTY_TOOL_OUTPUT_ANNOTATION = '(the tool gave no output)'

interface CanonicalOnlyField {
  readonly field: string
  /** Absent means every type. */
  readonly types?: ReadonlySet<unknown>
  /** Removed elsewhere, and only where the upstream is known to lack the capability. */
  readonly capabilityGated?: boolean
}

/** Fields of tools that OpenAI's own service knows and others refuse. */
const CANONICAL_ONLY_TOOL_FIELDS: readonly CanonicalOnlyField[] = [
  { field: 'external_web_access', types: new Set(['web_search', 'web_search_preview']) },
  { field: 'search_content_types', types: new Set(['web_search', 'web_search_preview']) },
  { field: 'output_schema', types: new Set(['function']) },
  { field: 'defer_loading', capabilityGated: true },
]

export function isWhitespaceOnlyTextPartArray(parts: readonly unknown[]): boolean {
  // A part that can't be read as text becomes undefined and so makes the answer false: an image or
  // an unknown type is content that must not be overwritten.
  const texts = parts.map((part) => {
    if (!isObject(part)) return undefined
    if (part.type === 'refusal') return part.refusal
    return TEXT_PART_TYPES.has(String(part.type)) ? part.text : undefined
  })
  return texts.every((text) => typeof text === 'string' && !text.trim())
}

export function stripCanonicalOnlyToolFields(body: JsonObject): JsonObject {
  const cleaned = withList(body, 'tools', stripFields)
  // Tools can also arrive within the input, in items that carry a list of their own.
  return withList(cleaned, 'input', (item) =>
    item.type === 'additional_tools' ? withList(item, 'tools', stripFields) : item,
  )
}

function stripFields(tool: JsonObject): JsonObject {
  // The type matters: "external_web_access" goes from a web search but stays on a function.
  const unwanted = CANONICAL_ONLY_TOOL_FIELDS.filter(
    ({ field, types, capabilityGated }) =>
      !capabilityGated && Object.hasOwn(tool, field) && (!types || types.has(tool.type)),
  )
  if (!unwanted.length) return tool
  const copy = { ...tool }
  for (const { field } of unwanted) delete copy[field]
  return copy
}

/** Some upstreams refuse a tool result without text. */
export function annotateEmptyResponsesToolOutputs(body: JsonObject): JsonObject {
  return withList(body, 'input', (item) => {
    const isOutput = item.type === 'function_call_output' || item.type === 'custom_tool_call_output'
    return isOutput && isEmptyOutput(item.output) ? { ...item, output: EMPTY_TOOL_OUTPUT_ANNOTATION } : item
  })
}

function isEmptyOutput(output: unknown): boolean {
  if (Array.isArray(output)) return isWhitespaceOnlyTextPartArray(output)
  // Numbers, objects and other values count as output and stay.
  return output === undefined || output === null || (typeof output === 'string' && !output.trim())
}

/** The protocol once had "query" and has "queries" now; upstreams ask for either. */
export function backfillWebSearchQueries(body: JsonObject): JsonObject {
  return withList(body, 'input', (item) =>
    item.type === 'web_search_call' && isObject(item.action) && item.action.type === 'search'
      ? withField(item, 'action', completeSearch(item.action))
      : item,
  )
}

function completeSearch(action: JsonObject): JsonObject {
  const { query, queries } = action
  // An empty list is filled from the query, or with one empty string if there is none: { queries:
  // [] } becomes { query: '', queries: [''] }.
  if (Array.isArray(queries) && !queries.length) {
    const known = typeof query === 'string' ? query : ''
    return { ...action, query: known, queries: [known] }
  }
  // The first of several queries stands for all, so ['a', 'b'] gives "a". A list with anything but
  // strings is left alone.
  if (typeof query !== 'string' && Array.isArray(queries) && queries.every((one) => typeof one === 'string')) {
    return { ...action, query: queries[0] }
  }
  // When both fields are filled they stay, even if they disagree.
  return typeof query === 'string' && queries === undefined ? { ...action, queries: [query] } : action
}
