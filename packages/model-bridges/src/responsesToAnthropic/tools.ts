/*
 * Collects the tools of a request, from its own list and from the history, and converts them to
 * the Messages form while recording their names in a fresh mapping. That mapping has to be filled
 * first: the functions for the tool choice look up in it the wire names under which the tools were
 * converted, so that a forced or allowed tool is found in the list.
 */
import { isObject, isText, objectsOf } from '../shared/json'
import { CUSTOM_TOOL_PARAMETERS } from '../shared/toolArguments'
import type { JsonObject } from '../types'
import { stripEncryptedSchemaMarker } from './schema'
import { addTool, createToolMapping, namedTool, responseNameForMapping, type ToolMapping } from './toolNames'

/** The request's tools in the Messages form. Tools that only OpenAI's own services run have none and are left out. */
export function convertTools(body: JsonObject): { tools: JsonObject[]; mapping: ToolMapping } {
  const mapping = createToolMapping()
  const tools = new Map<string, JsonObject>()
  // Unpacks namespaces down to their tools. A namespace within another passes on its own name
  // alone, so the inner one counts.
  const add = (tool: JsonObject, namespace?: string) => {
    if (tool.type === 'namespace' && isText(tool.name)) {
      for (const child of objectsOf(tool.tools ?? tool.children)) add(child, tool.name)
      return
    }
    const converted = convertTool(tool, namespace, mapping)
    // The first declaration of a wire name stays, and the Map keeps the order in which they came.
    if (converted && !tools.has(converted.name)) tools.set(converted.name, converted)
  }
  for (const tool of declaredTools(body)) add(tool)
  return { tools: [...tools.values()], mapping }
}

/** Tools come with the request, and later ones with the history: added by the agent, or found by a search. */
function declaredTools(body: JsonObject): JsonObject[] {
  const later = objectsOf(body.input).filter(
    (item) => item.type === 'additional_tools' || item.type === 'tool_search_output',
  )
  return [body, ...later].flatMap((holder) => objectsOf(holder.tools))
}

function convertTool(tool: JsonObject, namespace: string | undefined, mapping: ToolMapping) {
  const { type } = tool
  const name = type === 'tool_search' ? 'tool_search' : tool.name
  if (!isText(name) || (type !== 'function' && type !== 'custom' && type !== 'tool_search')) return undefined
  // A custom tool in a namespace stays custom, so the kind still tells that its arguments wrap the
  // input.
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
  // The type is set last and overrides the schema's own. Parameters that are no object become a
  // schema without properties.
  return isObject(schema) ? { ...schema, type: 'object' } : { type: 'object', properties: {} }
}

/**
 * The grammar goes into the description, because custom tools share one fixed input schema.
 */
function grammarNote(format: unknown): string | undefined {
  if (!isObject(format) || format.type !== 'grammar' || !isText(format.definition)) return undefined
  return `The input must follow this ${isText(format.syntax) ? `${format.syntax} ` : ''}grammar:\n${format.definition}`
}

export function mapToolChoice(choice: unknown, mapping: ToolMapping): JsonObject {
  if (choice === 'required') return { type: 'any' }
  if (choice === 'none') return { type: 'none' }
  if (!isObject(choice)) return { type: 'auto' }
  if (choice.type === 'allowed_tools') return { type: choice.mode === 'required' ? 'any' : 'auto' }
  // Other types of choice, and names that can't be read, fall back to auto.
  const named = ['function', 'custom', 'tool_search'].includes(String(choice.type)) ? namedTool(choice) : undefined
  if (!named) return { type: 'auto' }
  return { type: 'tool', name: responseNameForMapping(mapping, named.name, named.namespace, named.kind).wireName }
}

export function filterToolsForChoice(tools: JsonObject[], choice: unknown, mapping: ToolMapping): JsonObject[] {
  // An empty list of allowed tools is still a list and removes everything; without a list the
  // tools stay as they are.
  if (!tools.length || !isObject(choice) || choice.type !== 'allowed_tools' || !Array.isArray(choice.tools))
    return tools
  const allowed = new Set(
    choice.tools.flatMap((entry) => {
      const named = namedTool(entry)
      return named ? [responseNameForMapping(mapping, named.name, named.namespace, named.kind).wireName] : []
    }),
  )
  return tools.filter((tool) => allowed.has(String(tool.name)))
}
