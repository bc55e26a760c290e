/*
 * Puts together the server with which an agent acts on the app. One registry takes the reading and
 * control tools and is then wrapped in a server that lists them by category. That same registry is
 * returned beside the server, so a tool registered later is found as well.
 */
import { createListedServer, ToolRegistry, type ToolServer } from '../framework'
import { addControlTools } from './control'
import { addReadingTools } from './readingTools'
import { HELPER_CATEGORIES, HELPER_GROUPS, type HelperOperations, type HelperRegistry } from './types'

export { sessionInput } from './sessionInput'
export type { HelperOperations, HelperRegistry } from './types'

/** The tools by which an agent acts on the app itself. Others add theirs. */
export function createHelperTools(operations: HelperOperations): ToolServer & { readonly registry: HelperRegistry } {
  const registry: HelperRegistry = new ToolRegistry(HELPER_CATEGORIES)
  addReadingTools(registry, operations)
  addControlTools(registry, operations)
  const server = createListedServer({
    name: 'marnu_helper',
    about:
      'Tools of Marnu, the app that you run in: your own session, other sessions and what was said there. Lists them by category.',
    registry,
    groups: HELPER_GROUPS,
    captureOwner: operations.captureOwner,
    rightsOf: operations.rightsOf,
  })
  // The spread keeps what the listed server brings and adds the registry for those who register
  // more tools.
  return { ...server, registry, worksForHosts: true }
}
