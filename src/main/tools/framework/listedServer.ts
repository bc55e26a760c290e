import type { ToolGroup } from '@marnu/maker-shared/channels'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { createLogger } from '../../foundation/logger'
import type { CaptureOwner } from '../../foundation/ownerWork'
import { createTaskToolCallAuthorizer, type ReadTurnRights, withToolCallAuthority } from './authority'
import { registerCallToolEntry, registerListToolsEntry, type ToolServer } from './toolEntries'
import { errorPayload, logToolResultErrorCode, unexpectedFailure } from './toolPayloads'
import type { ToolRegistry } from './toolRegistry'
import type { ToolCaller, ToolResult } from './types'

export interface ListedServerOptions<Category extends string> {
  readonly name: string
  /** The agent reads it before it knows any of the tools. */
  readonly about: string
  readonly registry: ToolRegistry<Category>
  readonly captureOwner: CaptureOwner
  readonly rightsOf: ReadTurnRights
  /** By which groups the user switches its tools. Without them they are there whenever the server is. */
  readonly groups?: Readonly<Record<Category, ToolGroup>>
}

/** A server of tools that act on the app: shown by category, as far as the user lets the caller's project have them. */
export function createListedServer<Category extends string>(options: ListedServerOptions<Category>): ToolServer {
  const { name: server, about, registry, captureOwner, rightsOf, groups } = options
  const authorizer = createTaskToolCallAuthorizer(captureOwner, rightsOf)
  const logger = createLogger(`tools/${server}`)
  const isOn = (category: Category, { switchedOff }: ToolCaller) => !groups || !switchedOff?.includes(groups[category])

  async function call(name: string, args: unknown, caller: ToolCaller): Promise<ToolResult> {
    const { sessionId } = caller
    const open = registry.list().filter(({ category }) => isOn(category, caller))
    const tool = open.find((one) => one.name === name)
    const result = tool
      ? await withToolCallAuthority(authorizer, { sessionId, isOfCaller: tool.isOfCaller }, () =>
          registry.call(name, args, caller).catch(unexpectedFailure),
        )
      : errorPayload('UNKNOWN_TOOL', 'Unknown helper tool.', { available: open.map((one) => one.name) })
    logToolResultErrorCode({ logger, server, tool: name, result, sessionId })
    return result
  }

  return {
    name: server,
    isTrusted: true,
    ...(groups && { groups: [...new Set<ToolGroup>(Object.values(groups))] }),
    create(caller) {
      const made = new McpServer({ name: server, version: '1' })
      registerListToolsEntry(made, registry, about, (category) => isOn(category, caller))
      registerCallToolEntry(made, 'Calls a tool that list_tools has named.', (name, args) => call(name, args, caller))
      return made
    },
  }
}
