/*
 * Flattens the declared tools, namespaces included, into one list of functions under upstream
 * names. The mapping is filled along the way and leads from each such name back to the agent's own
 * tool, so list and mapping belong together.
 */
import type { JsonObject } from '../types'
import { isObject, isText, objectsOf } from './json'
import { stripEncryptedSchemaMarker } from './schemaMarker'
import { CUSTOM_TOOL_PARAMETERS } from './toolArguments'
import { toolHolders, toolsOf } from './toolHolders'
import { addTool, createToolMapping, type ToolMapping } from './toolMapping'

/** The tools of a Responses request as plain functions. Those that only OpenAI's own services run are left out. */
export function functionTools(body: JsonObject): { tools: JsonObject[]; mapping: ToolMapping } {
  const mapping = createToolMapping()
  const tools = new Map<string, JsonObject>()
  const add = (tool: JsonObject, namespace?: string) => {
    // Children are added one by one under this name; in a nested namespace only the innermost name
    // counts.
    if (tool.type === 'namespace' && isText(tool.name)) {
      for (const child of objectsOf(tool.tools ?? tool.children)) add(child, tool.name)
      return
    }
    const converted = convertTool(tool, namespace, mapping)
    // A tool declared again gets the same upstream name from the mapping, so the first declaration
    // wins, and those of the request itself come before those in its input.
    if (converted && !tools.has(converted.name)) tools.set(converted.name, converted)
  }
  // Later ones come with the history: added by the agent, or found by a search.
  for (const tool of toolHolders(body, ['additional_tools', 'tool_search_output']).flatMap(toolsOf)) add(tool)
  return { tools: [...tools.values()], mapping }
}

function convertTool(tool: JsonObject, namespace: string | undefined, mapping: ToolMapping) {
  const { type } = tool
  const name = type === 'tool_search' ? 'tool_search' : tool.name
  if (!isText(name) || (type !== 'function' && type !== 'custom' && type !== 'tool_search')) return undefined
  // Only functions change kind: "read" in "fs" becomes a "namespace" tool, while a custom tool
  // keeps its kind and carries the namespace beside it.
  const kind = type === 'function' && namespace ? 'namespace' : type
  const entry = addTool(mapping, { name, kind, ...(namespace ? { namespace } : {}) })
  const description = [tool.description, type === 'custom' && grammarNote(tool.format)].filter(isText).join('\n\n')
  return {
    name: entry.wireName,
    ...(description ? { description } : {}),
    input_schema: type === 'custom' ? CUSTOM_TOOL_PARAMETERS : inputSchema(tool.parameters),
  }
}

function inputSchema(parameters: unknown): unknown {
  const schema = stripEncryptedSchemaMarker(parameters)
  // The top level is always declared an object, whatever the schema says; without a schema the
  // tool takes no described properties.
  return isObject(schema) ? { ...schema, type: 'object' } : { type: 'object', properties: {} }
}

function grammarNote(format: unknown): string | undefined {
  if (!isObject(format) || format.type !== 'grammar' || !isText(format.definition)) return undefined
  // A function schema can't carry the grammar, so it is told in words at the end of the
  // description.
  return `The input must follow this ${isText(format.syntax) ? `${format.syntax} ` : ''}grammar:\n${format.definition}`
}
