/*
 * Converts the tools and the tool choice of a Messages request for a Responses service. The
 * conversation is replayed first to find which tools are on offer at its end; those are then
 * converted one by one, and the provider's server-side tools are added. The tool choice takes that
 * finished list, so it can't name a function that isn't sent. Names are shortened in the same way
 * in both places, which keeps them equal.
 */
import { isObject, isText, objectsOf } from '../shared/json'
import { shortToolName } from '../shared/shortHash'
import type { JsonObject } from '../types'

export function convertTools(
  body: JsonObject,
  isStrict: boolean,
  serverSideTools: readonly JsonObject[],
): JsonObject[] {
  const tools = offeredTools(body).flatMap((tool) => convertTool(tool, isStrict))
  // Without tools of its own, a request doesn't get the server-side ones either.
  if (!tools.length) return []
  // Compared by type, so a web search from the request, with its domain filters, displaces the
  // provider's plain one.
  const own = new Set(tools.map((tool) => tool.type))
  return [...tools, ...serverSideTools.filter((tool) => !own.has(tool.type))]
}

/** Tools come and go in mid-conversation: deferred ones count only once a search or a system message brought them in. */
function offeredTools(body: JsonObject): JsonObject[] {
  // For a repeated name the later definition wins, in the place of the first.
  const tools = new Map(objectsOf(body.tools).map((tool) => [String(tool.name), tool]))
  const offered = new Set([...tools].flatMap(([name, tool]) => (tool.defer_loading === true ? [] : [name])))
  // Applies one block to the set. Blocks must be replayed in order: a removal followed by an
  // addition leaves the tool on offer, the reverse doesn't.
  const change = (block: JsonObject) => {
    const tool = isObject(block.tool) ? block.tool : {}
    if (block.type === 'tool_reference') offered.add(String(block.tool_name))
    else if (block.type === 'tool_removal') offered.delete(String(tool.name))
    else if (block.type === 'tool_addition') {
      // An addition may carry a whole definition, which adds a new tool or replaces the one of
      // that name.
      if (isObject(tool.definition)) tools.set(String(tool.definition.name), tool.definition)
      offered.add(String(isObject(tool.definition) ? tool.definition.name : tool.name))
    } else if (block.type === 'tool_result') objectsOf(block.content).forEach(change)
  }
  for (const message of objectsOf(body.messages)) objectsOf(message.content).forEach(change)
  // Follows the order of definition, not of arrival, and drops offered names that have no
  // definition.
  return [...tools].flatMap(([name, tool]) => (offered.has(name) ? [tool] : []))
}

function convertTool(tool: JsonObject, isStrict: boolean): JsonObject[] {
  if (isText(tool.type) && tool.type !== 'custom') {
    // Tools that the model's own service runs; only the search has a counterpart.
    return isSearch(tool) ? [{ type: 'web_search', ...searchFilters(tool) }] : []
  }
  if (!isText(tool.name)) return []
  const parameters = isObject(tool.input_schema) ? tool.input_schema : { type: 'object', properties: {} }
  return [
    {
      type: 'function',
      name: shortToolName(tool.name),
      ...(isText(tool.description) ? { description: tool.description } : {}),
      parameters,
      strict: isStrict && allowsStrict(parameters),
    },
  ]
}

export const isSearch = ({ type }: JsonObject): boolean => isText(type) && type.startsWith('web_search')

const searchFilters = ({ allowed_domains: domains }: JsonObject) =>
  Array.isArray(domains) && domains.length ? { filters: { allowed_domains: domains } } : {}

/** Strict tools need schemas that leave nothing open; the upstream refuses the whole request otherwise. */
export function allowsStrict(schema: unknown): boolean {
  if (Array.isArray(schema)) return schema.every(allowsStrict)
  // Missing parts such as items or anyOf arrive here as undefined and must not count against the
  // schema.
  if (!isObject(schema)) return true
  if (schema.type === 'object' || schema.properties) {
    const names = Object.keys(isObject(schema.properties) ? schema.properties : {})
    const required = new Set(Array.isArray(schema.required) ? schema.required : [])
    // Every property must be required: with properties a and b but only a required, the schema
    // fails.
    if (schema.additionalProperties !== false || !names.every((name) => required.has(name))) return false
  }
  const bags = [schema.properties, schema.$defs, schema.definitions].flatMap((bag) =>
    isObject(bag) ? Object.values(bag) : [],
  )
  // An array such as anyOf is checked member by member through the first line, so a single open
  // schema at any depth reached makes the whole not strict.
  return [...bags, schema.items, schema.anyOf].every(allowsStrict)
}

export function convertToolChoice(choice: unknown, tools: readonly JsonObject[]): JsonObject {
  // With no tools there is nothing to choose, so both fields are left out.
  if (!tools.length) return {}
  const { type, name, disable_parallel_tool_use: oneByOne } = isObject(choice) ? choice : ({} as JsonObject)
  const wireName = isText(name) ? shortToolName(name) : undefined
  // A named tool that isn't among the functions sent, for instance one removed in
  // mid-conversation, falls through to 'auto'.
  const isNamed = type === 'tool' && tools.some((tool) => tool.type === 'function' && tool.name === wireName)
  return {
    tool_choice: isNamed
      ? { type: 'function', name: wireName }
      : type === 'any'
        ? 'required'
        : type === 'none'
          ? 'none'
          : 'auto',
    parallel_tool_calls: oneByOne !== true,
  }
}
