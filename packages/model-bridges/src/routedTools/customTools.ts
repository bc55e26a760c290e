/*
 * Lets custom tools reach an upstream that takes only functions. The wire names of the tools to
 * convert are collected first, and the same set then decides about the declarations, the calls and
 * outputs in the history, and the tool choice, so that these stay in step. Custom tools that pass
 * as they are get collected apart, for repair in the answer. If there is nothing to convert, the
 * body goes back untouched.
 */
import { mapObjects, withField, withList } from '../shared/copyOnWrite'
import { isObject, isText, objectsOf } from '../shared/json'
import { CUSTOM_TOOL_PARAMETERS, wrapCustomToolInput } from '../shared/toolArguments'
import type { JsonObject } from '../types'
import { bareToolNames, declaredTools, isBuiltin, namespaceChildren, toolWireName } from './naming'

export interface CustomToolRoute {
  /** Whether the upstream takes custom tools itself: all of them, or the ones that are named. */
  readonly supportsCustomTools: boolean | ((name: string) => boolean)
}

export interface RoutedCustomTools {
  readonly body: JsonObject
  /** Wire names of the tools that became functions. */
  readonly names: ReadonlySet<string>
  /** Wire names of those that went up as they are, and that some upstreams call as functions all the same. */
  readonly repairNames: ReadonlySet<string>
}

export function rewriteRoutedCustomToolsForUpstream(body: JsonObject, route: CustomToolRoute): RoutedCustomTools {
  const names = collectRoutedCustomToolWireNames(body, route, false)
  const passing = collectRoutedCustomToolWireNames(body, route, true)
  // Only tools that the choice lets the model call can need repair; with the choice "none" this
  // set is empty.
  const repairNames = new Set([...passing].filter((name) => toolChoiceAllowsRoutedCustomTool(body, name, passing)))
  if (!names.size) return { body, names, repairNames }
  // An output is matched to its tool by call id, so the ids are collected from the whole history
  // before any of it is converted.
  const callIds = collectConvertedCallIds(body.input, names)
  const convert = (tool: JsonObject) => convertTool(tool, names)
  const withTools = withList(body, 'tools', convert)
  const input = Array.isArray(body.input) ? convertInput(body.input, names, callIds, convert) : body.input
  const withInput = withField(withTools, 'input', input)
  return { body: withField(withInput, 'tool_choice', convertChoice(body.tool_choice, names)), names, repairNames }
}

function collectRoutedCustomToolWireNames(
  body: JsonObject,
  { supportsCustomTools: supports }: CustomToolRoute,
  passThrough: boolean,
): ReadonlySet<string> {
  const tools = declaredTools(body)
  const bare = bareToolNames(tools)
  const passes = (name: string) => (typeof supports === 'function' ? supports(name) : supports)
  const wanted = tools.filter(({ kind, name, namespace }) => {
    // A custom tool in a built-in namespace gives way to a bare tool of the same name.
    if (kind !== 'custom' || (isBuiltin(namespace) && bare.has(name))) return false
    // What passes inside another namespace is that namespace's own affair.
    return passes(name) === passThrough && (!passThrough || !namespace || isBuiltin(namespace))
  })
  return new Set(wanted.map(({ name, namespace }) => toolWireName(name, namespace)))
}

export function toolChoiceAllowsRoutedCustomTool(
  body: JsonObject,
  wireName: string,
  wireNames: ReadonlySet<string>,
): boolean {
  const allows = (choice: unknown): boolean => {
    if (!isObject(choice)) return false
    // The entries of the list are judged by the same rules as a single choice.
    if (choice.type === 'allowed_tools') return Array.isArray(choice.tools) && choice.tools.some(allows)
    if ((choice.type !== 'function' && choice.type !== 'custom') || !isText(choice.name)) return false
    if (isText(choice.namespace)) return toolWireName(choice.name, choice.namespace) === wireName
    if (choice.name === wireName) return true
    // A choice without a namespace may still mean a tool inside one, if just one fits: "run"
    // allows "a__run" when that is the only such ending, but neither tool when "b__run" exists
    // too.
    const sameEnding = [...wireNames].filter((name) => name.endsWith(`__${choice.name}`))
    return sameEnding.length === 1 && sameEnding[0] === wireName
  }
  // A missing choice counts as "auto".
  const choice = body.tool_choice ?? 'auto'
  return choice === 'auto' || choice === 'required' || allows(choice)
}

/** The ids of the history's calls to these tools, whose outputs change with them. */
function collectConvertedCallIds(input: unknown, names: ReadonlySet<string>): ReadonlySet<unknown> {
  const ids = new Set<unknown>()
  const collect = (list: unknown): void => {
    for (const item of objectsOf(list)) {
      if (isCallTo(item, names)) ids.add(item.call_id)
      // Items can hold an input list of their own. convertInput goes down the same way, so calls
      // at any depth are found.
      collect(item.input)
    }
  }
  collect(input)
  return ids
}

const isCallTo = (item: JsonObject, names: ReadonlySet<string>) =>
  (item.type === 'custom_tool_call' || item.type === 'function_call') &&
  isText(item.name) &&
  names.has(toolWireName(item.name, item.namespace))

function convertTool(tool: JsonObject, names: ReadonlySet<string>, namespace?: unknown): JsonObject {
  // The children are converted in place and keep their namespace, whose name is handed down
  // because it is part of their wire names.
  if (tool.type === 'namespace') {
    const field = Array.isArray(tool.tools) ? 'tools' : 'children'
    return namespaceChildren(tool).length
      ? withList(tool, field, (child) => convertTool(child, names, tool.name))
      : tool
  }
  if (tool.type !== 'custom' || !isText(tool.name) || !names.has(toolWireName(tool.name, namespace))) return tool
  // A function has no field for the format, so the grammar moves into the description, where the
  // model can still read it. A format without a definition is dropped.
  const format = isObject(tool.format) && isText(tool.format.definition) ? tool.format : undefined
  const grammar = format && `The input must follow this ${format.syntax ?? ''} grammar:\n${format.definition}`
  return {
    type: 'function',
    name: tool.name,
    description: [tool.description, grammar].filter(isText).join('\n\n'),
    parameters: CUSTOM_TOOL_PARAMETERS,
    strict: false,
  }
}

function convertInput(
  input: readonly unknown[],
  names: ReadonlySet<string>,
  callIds: ReadonlySet<unknown>,
  convert: (tool: JsonObject) => JsonObject,
): unknown[] {
  return mapObjects(input, (item) => {
    if (item.type === 'additional_tools') return withList(item, 'tools', convert)
    // isCallTo accepts function calls as well, but these already have the right form, so only
    // custom calls are rewritten.
    if (item.type === 'custom_tool_call' && isCallTo(item, names)) {
      // The free text becomes the wrapped arguments of a function, and an id such as "ctc_7"
      // becomes "fc_7".
      const { input: text, ...rest } = item
      return withId({ ...rest, type: 'function_call', arguments: wrapCustomToolInput(text) }, 'ctc_', 'fc_')
    }
    // Outputs of other custom tools keep their type, as their calls do.
    if (item.type === 'custom_tool_call_output' && callIds.has(item.call_id)) {
      // The name is left out of the converted output; the call id still ties it to its call.
      const { name: _, ...rest } = item
      return withId({ ...rest, type: 'function_call_output' }, 'ctco_', 'fco_')
    }
    return Array.isArray(item.input)
      ? withField(item, 'input', convertInput(item.input, names, callIds, convert))
      : item
  })
}

/** The prefix of an id follows the type of its item. */
export function withId(item: JsonObject, from: string, to: string): JsonObject {
  const { id } = item
  // An id with another prefix, or none at all, stays as it is.
  return isText(id) && id.startsWith(from) ? { ...item, id: to + id.slice(from.length) } : item
}

function convertChoice(choice: unknown, names: ReadonlySet<string>): unknown {
  if (!isObject(choice)) return choice
  // Each allowed entry is converted like a choice of its own, so the list names the tools by the
  // type they now have.
  if (choice.type === 'allowed_tools') return withList(choice, 'tools', (entry) => convertChoice(entry, names))
  const isRouted =
    choice.type === 'custom' && isText(choice.name) && names.has(toolWireName(choice.name, choice.namespace))
  // Name and namespace stay, because convertTool keeps them too; only the type has to match the
  // new declaration.
  return isRouted ? { ...choice, type: 'function' } : choice
}
