import { isText, objectsOf } from '../shared/json'
import { shortToolName } from '../shared/shortHash'
import { toolHolders, toolsOf } from '../shared/toolHolders'
import type { JsonObject } from '../types'

/** Its tools are the agent's plain ones and go by their bare names. */
const BUILTIN_FUNCTIONS_NAMESPACE = 'functions'

/** The one tool of an agent in code mode. Its name is too common to stand for a tool of some other namespace. */
const CODE_MODE_EXEC_TOOL_NAME = 'exec'

export interface DeclaredTool {
  readonly kind: string
  readonly name: string
  readonly namespace?: string
  readonly tool: JsonObject
}

export const isBuiltin = (namespace: unknown): boolean => namespace === BUILTIN_FUNCTIONS_NAMESPACE

export function toolWireName(name: string, namespace?: unknown): string {
  return isText(namespace) && !isBuiltin(namespace) ? shortToolName(`${namespace}__${name}`) : name
}

/** A field that says something else than a namespace's name. Such selectors are left to the upstream. */
export const hasMalformedNamespace = ({ namespace }: JsonObject): boolean =>
  namespace !== undefined && (!isText(namespace) || !namespace.trim())

export function namespaceChildren(tool: JsonObject): JsonObject[] {
  return tool.type === 'namespace' ? objectsOf(tool.tools ?? tool.children) : []
}

/** Every tool that the request offers, those inside namespaces one by one. */
export function declaredTools(body: JsonObject): DeclaredTool[] {
  return toolHolders(body).flatMap((holder) =>
    toolsOf(holder).flatMap((tool): DeclaredTool[] => {
      if (tool.type !== 'namespace') return named(tool)
      return namespaceChildren(tool).flatMap((child) => named(child, String(tool.name)))
    }),
  )
}

const named = (tool: JsonObject, namespace?: string): DeclaredTool[] =>
  isText(tool.name) ? [{ kind: String(tool.type), name: tool.name, tool, ...(namespace ? { namespace } : {}) }] : []

export const bareToolNames = (tools: readonly DeclaredTool[]): ReadonlySet<string> =>
  new Set(tools.filter((tool) => !tool.namespace).map((tool) => tool.name))

/** Names that could mean more than one tool. */
export function collectAmbiguousDottedAliases(body: JsonObject): ReadonlySet<string> {
  const tools = declaredTools(body)
  const owners = new Map<string, string>()
  const ambiguous = new Set<string>()
  for (const tool of tools) {
    const owner = JSON.stringify([tool.namespace ?? '', tool.name])
    for (const name of claimedNames(tool)) {
      if ((owners.get(name) ?? owner) !== owner) ambiguous.add(name)
      owners.set(name, owner)
    }
  }
  // A model that mixes two namespaces up does so with either form.
  for (const { name, namespace } of tools) if (namespace && ambiguous.has(name)) ambiguous.add(`${namespace}.${name}`)
  return ambiguous
}

function claimedNames({ name, namespace }: DeclaredTool): string[] {
  if (!namespace || isBuiltin(namespace)) return [name]
  return [`${namespace}.${name}`, toolWireName(name, namespace), name]
}

/** The names under which a call may mean this tool. */
export function acceptedNames({ name, namespace }: DeclaredTool, ambiguous: ReadonlySet<string>): string[] {
  if (!namespace || isBuiltin(namespace)) return [name]
  const loose = [`${namespace}.${name}`, ...(name === CODE_MODE_EXEC_TOOL_NAME ? [] : [name])]
  return [toolWireName(name, namespace), ...loose.filter((alias) => !ambiguous.has(alias))]
}
