import { isObject, isText, objectsOf } from '../shared/json'
import { toolHolders, toolsOf } from '../shared/toolHolders'
import type { EventRepair } from '../sse/blocks'
import type { JsonObject } from '../types'

interface ScrubAuthorization {
  readonly customToolCallNames: ReadonlySet<string>
  readonly functionCallNames: ReadonlySet<string>
}

/**
 * Some upstreams call a tool without namespace as "name" in the namespace "name", which the agent doesn't know. The names
 * for which that is certainly wrong: a namespace that really holds a tool of its own name is left alone.
 */
function collectSelfNamedNamespaceScrubAuthorization(
  body: JsonObject,
  allowedCustomNames: ReadonlySet<string>,
  allowedFunctionNames: ReadonlySet<string>,
): ScrubAuthorization {
  const tools = toolHolders(body, ['additional_tools', 'tool_search_output']).flatMap(toolsOf)
  const selfNamed = new Set(
    tools
      .filter((tool) => tool.type === 'namespace' && objectsOf(tool.tools).some((child) => child.name === tool.name))
      .map((tool) => tool.name),
  )
  const bare = (type: string) => new Set(tools.filter((tool) => tool.type === type).map((tool) => tool.name))
  const customTools = bare('custom')
  const functions = bare('function')
  // A name that only a function has can't be a custom call.
  const isCustom = (name: string) => !selfNamed.has(name) && (customTools.has(name) || !functions.has(name))
  const customToolCallNames = new Set([...allowedCustomNames].filter(isCustom))
  const functionNames = [...customToolCallNames, ...allowedFunctionNames].filter((name) => !selfNamed.has(name))
  return { customToolCallNames, functionCallNames: new Set(functionNames) }
}

/** The repair for the events that answer a request. */
export function createNamespaceScrub(body: JsonObject): EventRepair {
  const bare = toolHolders(body).flatMap(toolsOf)
  const names = (type: string) =>
    new Set(bare.flatMap((tool) => (tool.type === type && isText(tool.name) ? tool.name : [])))
  const authorization = collectSelfNamedNamespaceScrubAuthorization(body, names('custom'), names('function'))
  return (event) => scrub(event, authorization) as JsonObject
}

function scrub(value: unknown, authorization: ScrubAuthorization): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) {
    const copy = value.map((item) => scrub(item, authorization))
    return copy.some((item, index) => item !== value[index]) ? copy : value
  }
  let object = value as JsonObject
  for (const [key, child] of Object.entries(value)) {
    const scrubbed = scrub(child, authorization)
    if (scrubbed === child) continue
    if (object === value) object = { ...object }
    object[key] = scrubbed
  }
  return isObject(object) && isSelfNamed(object, authorization) ? without(object, 'namespace') : object
}

function isSelfNamed({ type, name, namespace }: JsonObject, authorization: ScrubAuthorization): boolean {
  if (!isText(name) || namespace !== name) return false
  if (type === 'custom_tool_call') return authorization.customToolCallNames.has(name)
  return type === 'function_call' && authorization.functionCallNames.has(name)
}

function without(object: JsonObject, field: string): JsonObject {
  const { [field]: _, ...rest } = object
  return rest
}
