import { isObject, isText } from './json'
import { MAX_TOOL_NAME_LENGTH, shortHash } from './shortHash'

/** "namespace" is a function inside a namespace. */
export type ToolKind = 'function' | 'custom' | 'tool_search' | 'namespace'

/** One tool of the agent and the name under which the upstream knows it. */
export interface ToolEntry {
  readonly wireName: string
  readonly name: string
  readonly namespace?: string
  readonly kind: ToolKind
}

export interface ToolMapping {
  readonly byResponseName: Map<string, ToolEntry>
  readonly byWireName: Map<string, ToolEntry>
}

export const createToolMapping = (): ToolMapping => ({ byResponseName: new Map(), byWireName: new Map() })

function responseToolIdentity(kind: ToolKind, name: string, namespace = ''): string {
  return JSON.stringify([family(kind), namespace.trim(), name])
}

/** Gives the tool a name of its own upstream; the same tool declared again keeps the one it has. */
export function addTool(mapping: ToolMapping, tool: Omit<ToolEntry, 'wireName'>): ToolEntry {
  const identity = identityOf(tool)
  const known = mapping.byResponseName.get(identity)
  if (known) return known
  const wireName = reserveWireToolName(wireForm(tool.name, tool.namespace), tool, mapping.byWireName)
  const entry = { ...tool, wireName }
  mapping.byResponseName.set(identity, entry)
  mapping.byWireName.set(wireName, entry)
  return entry
}

function reserveWireToolName(
  wireName: string,
  tool: Omit<ToolEntry, 'wireName'>,
  byWireName: ReadonlyMap<string, ToolEntry>,
): string {
  const identity = identityOf(tool)
  const isFree = (name: string) => {
    const holder = byWireName.get(name)
    return !holder || identityOf(holder) === identity
  }
  if (wireName.length <= MAX_TOOL_NAME_LENGTH && isFree(wireName)) return wireName
  for (let attempt = 0; ; attempt++) {
    const suffix = `__${shortHash(attempt ? `${identity}\0${attempt}` : identity)}`
    const candidate = wireName.slice(0, MAX_TOOL_NAME_LENGTH - suffix.length) + suffix
    if (isFree(candidate)) return candidate
  }
}

/** The entry of a tool as the agent names it. Tools that only the history knows get one that is not kept. */
export function responseNameForMapping(
  mapping: ToolMapping,
  name: string,
  namespace?: string,
  kind: ToolKind = 'function',
): ToolEntry {
  const known = mapping.byResponseName.get(responseToolIdentity(kind, name, namespace))
  if (known) return known
  const wireName = wireForm(name, namespace)
  const sameName = mapping.byWireName.get(wireName)
  if (sameName && family(sameName.kind) === family(kind)) return sameName
  const tool = {
    name,
    ...(namespace ? { namespace } : {}),
    kind: namespace && kind === 'function' ? 'namespace' : kind,
  }
  return { ...tool, wireName: reserveWireToolName(wireName, tool, mapping.byWireName) }
}

/** What a tool choice or a call says about its tool; nothing when it names none. */
export function namedTool(value: unknown): { name: string; namespace?: string; kind: ToolKind } | undefined {
  if (typeof value === 'string') return value.trim() ? { name: value.trim(), kind: 'function' } : undefined
  if (!isObject(value)) return undefined
  if (value.type === 'tool_search') return { name: 'tool_search', kind: 'tool_search' }
  const name = isText(value.name) ? value.name : isObject(value.function) ? value.function.name : undefined
  if (!isText(name)) return undefined
  const kind = value.type === 'custom' ? 'custom' : 'function'
  return { name, kind, ...(isText(value.namespace) ? { namespace: value.namespace } : {}) }
}

const family = (kind: ToolKind) => (kind === 'namespace' ? 'function' : kind)

const identityOf = (tool: Omit<ToolEntry, 'wireName'>) => responseToolIdentity(tool.kind, tool.name, tool.namespace)

const wireForm = (name: string, namespace?: string) =>
  (namespace?.trim() ? `${namespace.trim()}__${name}` : name).replace(/[^\w-]/g, '_')
