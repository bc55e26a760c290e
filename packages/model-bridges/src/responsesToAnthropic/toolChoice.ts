/*
 * Translates the Responses tool choice into the Messages form and narrows the tools to those that
 * an allowed_tools choice names. Both go through the mapping, since the converted tools bear wire
 * names.
 */
import { isObject } from '../shared/json'
import { namedTool, responseNameForMapping, type ToolMapping } from '../shared/toolMapping'
import type { JsonObject } from '../types'

export function mapToolChoice(choice: unknown, mapping: ToolMapping): JsonObject {
  if (choice === 'required') return { type: 'any' }
  if (choice === 'none') return { type: 'none' }
  if (!isObject(choice)) return { type: 'auto' }
  if (choice.type === 'allowed_tools') return { type: choice.mode === 'required' ? 'any' : 'auto' }
  const named = ['function', 'custom', 'tool_search'].includes(String(choice.type)) ? namedTool(choice) : undefined
  // Another type of tool, or a name that can't be read, leaves the choice to the model.
  if (!named) return { type: 'auto' }
  return { type: 'tool', name: responseNameForMapping(mapping, named.name, named.namespace, named.kind).wireName }
}

export function filterToolsForChoice(tools: JsonObject[], choice: unknown, mapping: ToolMapping): JsonObject[] {
  if (!tools.length || !isObject(choice) || choice.type !== 'allowed_tools' || !Array.isArray(choice.tools))
    return tools
  // Entries without a readable name are skipped; if nothing matches, the result is an empty list.
  const allowed = new Set(
    choice.tools.flatMap((entry) => {
      const named = namedTool(entry)
      return named ? [responseNameForMapping(mapping, named.name, named.namespace, named.kind).wireName] : []
    }),
  )
  return tools.filter((tool) => allowed.has(String(tool.name)))
}
