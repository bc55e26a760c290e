/*
 * Carries a request's tools and tool choice over to Chat Completions and keeps the way back to the
 * original names. convertChatTools gives the functions together with a mapping, and
 * createToolContext wraps that mapping for lookups in both directions. translateToolChoice takes
 * the context to find the name under which a chosen tool went up, and a flag for a choice whose
 * tool was dropped.
 */
import { functionTools } from '../shared/functionTools'
import { isObject, isText, objectsOf } from '../shared/json'
import {
  namedTool,
  responseNameForMapping,
  type ToolEntry,
  type ToolKind,
  type ToolMapping,
} from '../shared/toolMapping'
import { UnsupportedResponsesFeatureError } from '../shared/unsupportedFeature'
import type { JsonObject } from '../types'

/** The tools as Chat functions, and the way back from their names. */
export interface ToolContext {
  lookupChatName(chatName: string): ToolEntry | undefined
  /** A name that arrives in pieces may still become one of the tools. */
  hasChatNamePrefix(start: string): boolean
  chatNameForResponse(name: string, namespace?: string, kind?: ToolKind): string
}

export function createToolContext(mapping: ToolMapping): ToolContext {
  // The names are copied here, so one added to the mapping later would be found by lookupChatName
  // but not by hasChatNamePrefix.
  const names = [...mapping.byWireName.keys()]
  return {
    lookupChatName: (chatName) => mapping.byWireName.get(chatName),
    // A complete name is no prefix of itself: with the tool "read_file", "read" gives true and
    // "read_file" gives false.
    hasChatNamePrefix: (start) => names.some((name) => name.length > start.length && name.startsWith(start)),
    chatNameForResponse: (name, namespace, kind) => responseNameForMapping(mapping, name, namespace, kind).wireName,
  }
}

export function convertChatTools(body: JsonObject): { tools: JsonObject[]; mapping: ToolMapping } {
  const { tools, mapping } = functionTools(body)
  return {
    mapping,
    tools: tools.map(({ name, description, input_schema }) => ({
      type: 'function',
      function: { name, ...(description ? { description } : {}), parameters: input_schema },
    })),
  }
}

const WEB_SEARCH = /^web_search(_preview.*)?$/

/** The choice names the service's own web search, which Chat Completions do not have. */
export function explicitlySelectsDroppedWebSearch(choice: unknown, tools: unknown): boolean {
  if (!isObject(choice)) return false
  if (WEB_SEARCH.test(String(choice.type))) return true
  const named = choice.type === 'function' || choice.type === 'custom' ? namedTool(choice) : undefined
  // A tool of the agent's own may also be called "web_search". The choice counts as dropped only
  // if no declared tool has the same type, name and namespace.
  return named?.name === 'web_search' && !hasRetainedTool(tools, String(choice.type), named.name, named.namespace)
}

function hasRetainedTool(tools: unknown, type: string, name: string, namespace?: string): boolean {
  const list = Array.isArray(tools) ? tools : []
  const isTool = (tool: unknown) => isObject(tool) && tool.type === type && tool.name === name
  // Without a namespace just the top level is searched, where a custom tool may also stand as a
  // bare string.
  if (namespace === undefined) return list.some((tool) => isTool(tool) || (type === 'custom' && tool === name))
  return objectsOf(tools).some(
    (tool) =>
      tool.type === 'namespace' &&
      tool.name === namespace &&
      [tool.tools, tool.children].some((children) => objectsOf(children).some(isTool)),
  )
}

export function translateToolChoice(choice: unknown, isDropped: boolean, context: ToolContext): unknown {
  if (choice === undefined || choice === null || choice === 'auto' || choice === 'none') return choice ?? undefined
  // With its tool gone, "required" would force a call to something else, so the model gets the
  // choice back.
  if (choice === 'required') return isDropped ? 'auto' : 'required'
  if (!isObject(choice)) throw new UnsupportedResponsesFeatureError('tool_choice')
  // This comes before the name is checked, because a choice of type "web_search" has no function
  // to name and would throw below.
  if (isDropped) return 'auto'
  const isNamed = (choice.type === 'function' || choice.type === 'custom') && isText(choice.name)
  const named = isNamed || choice.type === 'tool_search' ? namedTool(choice) : undefined
  if (!named) throw new UnsupportedResponsesFeatureError('tool_choice')
  const name = context.chatNameForResponse(named.name, named.namespace, named.kind)
  // Custom tools and the tool search are chosen as functions too, since convertChatTools declares
  // nothing else.
  return { type: 'function', function: { name } }
}
