import type { JsonObject, MemoryBudget, SseBlockRewrite } from '../types'
import { type CustomToolRoute, rewriteRoutedCustomToolsForUpstream } from './customTools'
import { flattenNamespaces } from './namespaces'
import { createRoutedToolsRewrite, type RoutedNames, restoreRoutedCalls } from './restore'
import { routeToolSearch } from './toolSearch'

export { createArgumentRepair } from './argumentRepair'

/** What the upstream of a route takes as the agent says it. */
export interface ToolRoute extends CustomToolRoute {
  readonly supportsNamespaces: boolean
  readonly supportsToolSearch: boolean
}

export interface RoutedTools {
  /** The very body that came when nothing had to change. */
  readonly body: JsonObject
  /** For an answer in one piece. */
  restore(value: unknown): { value: unknown; changed: boolean }
  /** For the stream of one answer. Nothing when it can go on as it comes. */
  createRewrite(budget?: MemoryBudget): SseBlockRewrite | undefined
}

/** Declares the request's tools so that the upstream takes them, and undoes it in the answer. */
export function routeTools(request: JsonObject, route: ToolRoute): RoutedTools {
  const search = route.supportsToolSearch ? { body: request } : routeToolSearch(request)
  const custom = rewriteRoutedCustomToolsForUpstream(search.body, route)
  const flat = route.supportsNamespaces ? { body: custom.body, aliases: new Map() } : flattenNamespaces(custom.body)
  const names: RoutedNames = {
    aliases: flat.aliases,
    customNames: new Set([...custom.names, ...custom.repairNames]),
    toolSearchName: search.name,
  }
  const hasRouted = names.aliases.size > 0 || names.customNames.size > 0 || names.toolSearchName !== undefined
  return {
    body: flat.body,
    restore: (value) => restoreRoutedCalls(value, names),
    createRewrite: (budget) => (hasRouted ? createRoutedToolsRewrite(names, budget) : undefined),
  }
}
