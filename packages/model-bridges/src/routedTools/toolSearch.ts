/*
 * Offers the agent's tool search to an upstream as an ordinary function and turns calls of it
 * back. On the way up one free name is chosen, then used alike in the tool lists, the past
 * searches and the tool choice. Tools that earlier searches found are added to the declared ones.
 * The caller must keep the returned name, since the way back recognises a search by it.
 */
import { withField, withList } from '../shared/copyOnWrite'
import { isObject, isText, jsonText, objectsOf } from '../shared/json'
import { toolSearchArguments } from '../shared/toolArguments'
import { toolHolders, toolsOf } from '../shared/toolHolders'
import type { JsonObject } from '../types'
import { withId } from './customTools'
import { declaredTools, toolWireName } from './naming'

/**
 * Serves both as the type that marks a search tool and as the first choice for the function's
 * name.
 */
const NAME = 'tool_search'
const DESCRIPTION = 'Searches for tools that are not listed yet. Tools that it finds can be called afterwards.'
/**
 * Used when the agent's tool brings no parameters object of its own.
 */
const PARAMETERS = {
  type: 'object',
  properties: {
    query: { type: 'string', description: 'What the tool should do.' },
    limit: { type: 'number', description: 'The most tools to find.' },
  },
  required: ['query'],
  additionalProperties: false,
}

/** Offers the agent's tool search as a function. Without such a tool there is no name. */
export function routeToolSearch(body: JsonObject): { body: JsonObject; name?: string } {
  const history = objectsOf(body.input)
  const isSearch = (item: JsonObject) => item.type === 'tool_search'
  // A search in the history is enough: its items need converting even if the tool itself is no
  // longer offered.
  const isUsed =
    toolHolders(body).flatMap(toolsOf).some(isSearch) ||
    history.some((item) => item.type === 'tool_search_call' || item.type === 'tool_search_output')
  if (!isUsed) return { body }
  const name = freeName(collectToolDeclarationNames(body))
  const convert = (tool: JsonObject) => (isSearch(tool) ? searchFunction(tool, name) : tool)
  const withTools = withList(body, 'tools', convert)
  const withInput = withList(withTools, 'input', (item) =>
    item.type === 'additional_tools' ? withList(item, 'tools', convert) : rewriteHistoryItem(item, name),
  )
  // The upstream lets the model call only what the request declares.
  const found = history.filter((item) => item.type === 'tool_search_output').flatMap((item) => objectsOf(item.tools))
  // Found entries are added as they are, namespaces included. With none found the list stays as it
  // was, even if missing.
  const tools = found.length ? [...objectsOf(withInput.tools), ...found] : withInput.tools
  return { name, body: { ...withInput, tools, ...convertChoice(body.tool_choice, name) } }
}

/**
 * Wire names are compared, as these are what the upstream sees. The search tool itself is left
 * out, or its own name would count as taken.
 */
function collectToolDeclarationNames(body: JsonObject): ReadonlySet<string> {
  return new Set(
    declaredTools(body)
      .filter((tool) => tool.kind !== NAME)
      .map(({ name, namespace }) => toolWireName(name, namespace)),
  )
}

function freeName(taken: ReadonlySet<string>): string {
  let name = NAME
  // With tool_search and tool_search_2 taken the result is tool_search_3.
  for (let count = 2; taken.has(name); count++) name = `${NAME}_${count}`
  return name
}

function searchFunction({ execution: _, defer_loading: __, ...tool }: JsonObject, name: string): JsonObject {
  return {
    ...tool,
    type: 'function',
    name,
    description: isText(tool.description) ? tool.description : DESCRIPTION,
    parameters: isObject(tool.parameters) ? tool.parameters : PARAMETERS,
  }
}

function convertChoice(choice: unknown, name: string): JsonObject {
  // For a missing choice the empty object keeps the spread from adding a tool_choice field.
  if (!isObject(choice)) return choice === undefined ? {} : { tool_choice: choice }
  const convert = (entry: JsonObject) => (entry.type === NAME ? { type: 'function', name } : entry)
  return { tool_choice: choice.type === 'allowed_tools' ? withList(choice, 'tools', convert) : convert(choice) }
}

function rewriteHistoryItem(item: JsonObject, name: string): JsonObject {
  if (item.type === 'tool_search_call') {
    const { execution: _, ...call } = item
    // Text stays as it is; an object such as query q becomes the text {"query":"q"}, and missing
    // arguments become {}.
    const args = isText(item.arguments) ? item.arguments : jsonText(item.arguments ?? {})
    return withId({ ...call, type: 'function_call', name, arguments: args }, 'tsc_', 'fc_')
  }
  if (item.type !== 'tool_search_output') return item
  // The found tools become the output text. The call_id stays in the rest and ties the output to
  // its call.
  const { execution: _, id: __, tools, status: ___, ...output } = item
  return { ...output, type: 'function_call_output', output: jsonText(tools ?? []) }
}

export function restoreRoutedToolSearchCall(call: JsonObject, name: string): JsonObject {
  // A call with a namespace means a tool of that namespace, even if the name is the same.
  if (call.type !== 'function_call' || call.name !== name || isText(call.namespace)) return call
  const { name: _, ...rest } = call
  const args = toolSearchArguments(String(call.arguments ?? ''))
  const restored = { ...rest, type: 'tool_search_call', execution: 'client', arguments: args }
  // A call without a status counts as completed.
  return withField(withId(restored, 'fc_', 'tsc_'), 'status', call.status ?? 'completed')
}
