/*
 * Moves tools out of namespaces into the plain list under their wire names, and later turns the
 * names of returned calls back into name and namespace. One lookup, built from the declared tools,
 * drives the rewriting of tool lists, past calls and the tool choice, so the three agree. The same
 * pass yields an alias map, narrowed by the tool choice, which the way back needs. Objects are
 * copied on change, and an unchanged value comes back as the same object, which is how the way
 * back detects a change.
 */
import { mapObjects, withField, withList } from '../shared/copyOnWrite'
import { isObject, isText } from '../shared/json'
import type { JsonObject } from '../types'
import {
  acceptedNames,
  bareToolNames,
  collectAmbiguousDottedAliases,
  type DeclaredTool,
  declaredTools,
  hasMalformedNamespace,
  isBuiltin,
  namespaceChildren,
  toolWireName,
} from './naming'

/**
 * The declared tool that a returned call name stands for. Tools of other kinds get no alias.
 */
interface ToolAlias {
  readonly kind: 'function' | 'custom'
  readonly namespace: string
  readonly name: string
}

/**
 * Keys are the names that a model may use in a call, such as a__only, b.only or only.
 */
export type AliasMap = ReadonlyMap<string, ToolAlias>

interface Names {
  /** Lower-case namespace and name to the name used upstream. */
  readonly identities: ReadonlyMap<string, string>
  /** Bare names, where they mean one tool only. */
  readonly selectors: ReadonlyMap<string, string>
  /**
   * Names of tools declared outside namespaces. They win over equal names from inside one.
   */
  readonly bare: ReadonlySet<string>
}

/** Puts the tools of namespaces into the plain list, for upstreams that know no namespaces. */
export function flattenNamespaces(body: JsonObject): { body: JsonObject; aliases: AliasMap } {
  const tools = declaredTools(body)
  const inside = tools.filter((tool): tool is DeclaredTool & { namespace: string } => tool.namespace !== undefined)
  // Without namespaced tools the caller gets the same body object back, not a copy.
  if (!inside.length) return { body, aliases: new Map() }
  // Worked out on the untouched body, since the namespaces are gone after flattening.
  const ambiguous = collectAmbiguousDottedAliases(body)
  const names: Names = {
    identities: new Map(
      inside.map(({ name, namespace }) => [identity(namespace, name), toolWireName(name, namespace)]),
    ),
    selectors: new Map(
      inside
        .filter(({ name }) => !ambiguous.has(name))
        .map(({ name, namespace }) => [name, toolWireName(name, namespace)] as const),
    ),
    bare: bareToolNames(tools),
  }
  // Shared by the body and its additional_tools items, with the body first, so a tool declared
  // again in the input is dropped there and not in the body.
  const emitted = new Set<string>()
  const withTools = flattenHolder(body, names, emitted)
  const withInput = withList(withTools, 'input', (item) => {
    if (item.type === 'additional_tools') return flattenHolder(item, names, emitted)
    const isCall = item.type === 'function_call' || item.type === 'custom_tool_call'
    // Past calls must carry the names under which their tools are now declared. A bare name in a
    // past call stays as it is.
    return isCall ? rewriteNamedSelector(item, names, false) : item
  })
  const choice = rewriteToolChoice(body.tool_choice, names)
  return {
    body: withField(withInput, 'tool_choice', choice),
    aliases: authorizedAliases(collectAliases(inside, names.bare, ambiguous), body.tool_choice),
  }
}

/**
 * The pair is encoded as JSON so that a dot or underscore in a name cannot blur the border between
 * the two parts. Case is folded: A and Find give ["a","find"].
 */
const identity = (namespace: unknown, name: unknown) => JSON.stringify([namespace, name]).toLowerCase()

function collectAliases(
  tools: readonly (DeclaredTool & { namespace: string })[],
  bare: ReadonlySet<string>,
  ambiguous: ReadonlySet<string>,
): AliasMap {
  const aliases = new Map<string, ToolAlias>()
  for (const tool of tools) {
    const { kind, name, namespace } = tool
    if (kind !== 'function' && kind !== 'custom') continue
    for (const alias of acceptedNames(tool, ambiguous)) {
      // A bare declaration keeps its name, and among namespaced tools the first to claim an alias
      // holds it. With find in both a and b, the ambiguous forms are already left out, so a__find
      // and b__find remain.
      if (!bare.has(alias) && !aliases.has(alias)) aliases.set(alias, { kind, name, namespace })
    }
  }
  return aliases
}

const flattenHolder = (holder: JsonObject, names: Names, emitted: Set<string>): JsonObject =>
  Array.isArray(holder.tools) ? { ...holder, tools: rewriteToolList(holder.tools, names, emitted) } : holder

function rewriteToolList(tools: readonly unknown[], names: Names, emitted: Set<string>): unknown[] {
  // Asking also reserves the name, so ask once per tool and after the other reasons to drop it.
  // Tools without a text name, such as a tool_search entry, are kept.
  const isNew = (name: unknown) => {
    if (!isText(name)) return true
    if (emitted.has(name)) return false
    emitted.add(name)
    return true
  }
  return tools.flatMap((tool) => {
    if (!isObject(tool) || tool.type !== 'namespace') return !isObject(tool) || isNew(tool.name) ? [tool] : []
    return namespaceChildren(tool).flatMap((child) => {
      const wireName = names.identities.get(identity(tool.name, child.name))
      // A child of the builtin namespace has its bare name as wire name, so it yields to a plain
      // tool of that name even if that one comes later in the list. The isNew check stands last so
      // that a dropped child reserves nothing.
      if (!wireName || (isBuiltin(tool.name) && names.bare.has(wireName)) || !isNew(wireName)) return []
      return [{ ...child, name: wireName }]
    })
  })
}

/**
 * Plain strings such as auto pass through. The entries of allowed_tools go through this same
 * function one by one.
 */
function rewriteToolChoice(choice: unknown, names: Names): unknown {
  if (!isObject(choice)) return choice
  if (choice.type === 'allowed_tools') {
    if (!Array.isArray(choice.tools)) return choice
    return withField(
      choice,
      'tools',
      mapObjects(choice.tools, (entry) => rewriteToolChoice(entry, names)),
    )
  }
  return choice.type === 'function' || choice.type === 'custom' ? rewriteNamedSelector(choice, names, true) : choice
}

function rewriteNamedSelector(selector: JsonObject, names: Names, isChoice: boolean): JsonObject {
  if (hasMalformedNamespace(selector) || !isText(selector.name)) return selector
  // The namespace field goes, as its content moves into the name: edit in a becomes a__edit.
  const { namespace, ...rest } = selector
  if (isText(namespace)) {
    const known = names.identities.get(identity(namespace, selector.name))
    // A past call may name a tool that is no longer declared. Its name is then composed from the
    // two parts, so the call still reads like the others.
    return { ...rest, name: known ?? toolWireName(selector.name, namespace).toLowerCase() }
  }
  // A choice may use a bare name where one tool alone has it: only becomes b__only, while find in
  // both a and b stays find.
  const wireName = isChoice ? names.selectors.get(selector.name) : undefined
  return wireName ? withField(selector, 'name', wireName) : selector
}

/** Only what the agent let the model call may come back as a call. */
function authorizedAliases(aliases: AliasMap, choice: unknown): AliasMap {
  if (choice === undefined || choice === null || choice === 'auto' || choice === 'required') return aliases
  // Other strings, such as none, allow no call, so no name is restored.
  if (!isObject(choice)) return new Map()
  const entries = choice.type === 'allowed_tools' ? (Array.isArray(choice.tools) ? choice.tools : []) : [choice]
  const selected = entries.filter((entry) => isObject(entry) && !hasMalformedNamespace(entry))
  // A selector without a namespace may give the alias or the tool's own name; one with a namespace
  // must match both parts. Choosing edit in a keeps the aliases a__edit, a.edit and edit.
  return new Map(
    [...aliases].filter(([alias, tool]) =>
      selected.some(
        ({ type, name, namespace }) =>
          type === tool.kind &&
          (namespace === undefined
            ? name === alias || name === tool.name
            : name === tool.name && namespace === tool.namespace),
      ),
    ),
  )
}

/** Gives the calls inside a value their own names and namespaces back. */
export function restoreRoutedNamespaceCalls(value: unknown, aliases: AliasMap): { value: unknown; changed: boolean } {
  const restored = aliases.size ? mapCalls(value, (call) => restoreNamespace(call, aliases)) : value
  return { value: restored, changed: restored !== value }
}

function restoreNamespace(call: JsonObject, aliases: AliasMap): JsonObject {
  const tool = isText(call.name) ? aliases.get(call.name) : undefined
  // A function call may name a custom tool, since such tools can be offered as functions. A custom
  // call cannot stand for a function tool.
  if (!tool || (call.type === 'custom_tool_call' && tool.kind !== 'custom')) return call
  // A call that already names another namespace is left alone: only in x does not become only in
  // b.
  if (isText(call.namespace) && call.namespace !== tool.namespace) return call
  return { ...call, name: tool.name, namespace: tool.namespace }
}

/** Changes every call inside a value, at any depth, and nothing else. */
export function mapCalls(value: unknown, change: (call: JsonObject) => JsonObject): unknown {
  if (Array.isArray(value)) {
    const copy = value.map((item) => mapCalls(item, change))
    // The old array is returned when no item changed, so that callers can compare by identity.
    return copy.some((item, index) => item !== value[index]) ? copy : value
  }
  if (!isObject(value)) return value
  // The walk ends at a call. What lies inside its arguments is not searched for further calls.
  if (value.type === 'function_call' || value.type === 'custom_tool_call') return change(value)
  let copy: JsonObject | undefined
  for (const [key, child] of Object.entries(value)) {
    const changed = mapCalls(child, change)
    if (changed !== child) {
      // The copy is made at the first changed child; later changes go into the same copy.
      copy ??= { ...value }
      copy[key] = changed
    }
  }
  return copy ?? value
}
