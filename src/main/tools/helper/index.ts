import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { createLogger } from '../../foundation/logger'
import {
  createTaskToolCallAuthorizer,
  errorPayload,
  logToolResultErrorCode,
  registerCallToolEntry,
  registerListToolsEntry,
  type ToolCaller,
  ToolRegistry,
  type ToolResult,
  type ToolServer,
  unexpectedFailure,
  withToolCallAuthority,
} from '../framework'
import { addControlTools } from './control'
import { addReadingTools } from './reading'
import { HELPER_CATEGORIES, type HelperOperations, type HelperRegistry } from './types'

export { sessionInput } from './sessionInput'
export type { HelperOperations, HelperRegistry } from './types'

const NAME = 'marnu_helper'

/** The tools by which an agent acts on the app itself. Others add theirs. */
export function createHelperTools(operations: HelperOperations): ToolServer & { readonly registry: HelperRegistry } {
  const registry: HelperRegistry = new ToolRegistry(HELPER_CATEGORIES)
  addReadingTools(registry, operations)
  addControlTools(registry, operations)
  const authorizer = createTaskToolCallAuthorizer(operations.captureOwner)
  const logger = createLogger('tools/helper')

  async function call(name: string, args: unknown, caller: ToolCaller): Promise<ToolResult> {
    const { sessionId } = caller
    const result = registry.get(name)
      ? await withToolCallAuthority(authorizer, sessionId, () =>
          registry.call(name, args, caller).catch(unexpectedFailure),
        )
      : errorPayload('UNKNOWN_TOOL', 'Unknown helper tool.', { available: registry.list().map((tool) => tool.name) })
    logToolResultErrorCode({ logger, server: NAME, tool: name, result, sessionId })
    return result
  }

  return {
    name: NAME,
    isTrusted: true,
    registry,
    create(caller) {
      const server = new McpServer({ name: NAME, version: '1' })
      const about = 'Tools of Marnu, the app that you run in: your own session, other sessions and what was said there.'
      registerListToolsEntry(server, registry, `${about} Lists them by category.`)
      registerCallToolEntry(server, 'Calls a tool that list_tools has named.', (name, args) => call(name, args, caller))
      return server
    },
  }
}
