import type { ToolGroup } from '@marnu/maker-shared/channels'
import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import * as z from 'zod'
import { okPayload } from './toolPayloads'
import { describeTool, type ToolRegistry } from './toolRegistry'
import type { ToolCaller, ToolResult } from './types'

/**
 * The agent finds the tools of a server behind two entries, so that its list stays short however many there are. Of a
 * server that shows its callers different tools, `isShown` tells which.
 */
export function registerListToolsEntry<Category extends string>(
  server: McpServer,
  registry: ToolRegistry<Category>,
  description: string,
  isShown: (category: Category) => boolean | Promise<boolean> = () => true,
): void {
  const categories = registry.listCategories()
  const category = z.enum(categories).optional().describe('Leave it out for an overview of all categories.')
  server.registerTool('list_tools', { description, inputSchema: { category } }, async ({ category: asked }) => {
    const shown = await Promise.all(categories.map(async (one) => ((await isShown(one)) ? [one] : [])))
    const open = shown.flat()
    if (asked) {
      const tools = open.includes(asked as Category) ? registry.list(asked as Category).map(describeTool) : []
      return okPayload({ category: asked, tools, hint: 'Call one with call_tool({name, args}).' })
    }
    const counted = open.map((name) => ({ name, tool_count: registry.list(name).length }))
    return okPayload({ categories: counted, hint: 'list_tools({category}) names the tools of a category.' })
  })
}

export function registerCallToolEntry(
  server: McpServer,
  description: string,
  call: (name: string, args: Readonly<Record<string, unknown>>) => Promise<ToolResult>,
): void {
  const inputSchema = {
    name: z.string().min(1).describe('As list_tools names it.'),
    args: z
      .record(z.string(), z.unknown())
      .default({})
      .describe("The tool's arguments. An empty object answers with what the tool expects."),
  }
  server.registerTool('call_tool', { description, inputSchema }, ({ name, args }) => call(name, args))
}

/** Makes one server for one call: who calls is known by then, and nothing of it outlives the call. */
export interface ToolServer {
  readonly name: string
  /** Its tools ask the user themselves where that is needed, so the agent doesn't. */
  readonly isTrusted: boolean
  /** The groups that its tools belong to. Of servers of the user there are none. */
  readonly groups?: readonly ToolGroup[]
  /** Agents on hosts get it, too: it reaches no file and no program of this computer. */
  readonly worksForHosts?: true
  create(caller: ToolCaller): Pick<McpServer, 'connect' | 'close'> | Promise<Pick<McpServer, 'connect' | 'close'>>
}

/**
 * A server that the app only leads to. It talks to the agent itself, over one connection for each that the agent opens, and
 * may remember what happened there.
 */
export interface PassedToolServer extends Pick<ToolServer, 'name' | 'groups'> {
  readonly isTrusted: false
  /** It ends with the agent's side. */
  passOn(agent: Transport): void
}
