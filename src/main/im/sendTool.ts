import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import type * as z from 'zod'
import type { ToolResult, ToolServer } from '../tools/framework'

interface SendTool {
  readonly server: string
  readonly tool: string
  readonly description: string
  readonly text: z.ZodType<string>
  readonly send: (text: string) => Promise<ToolResult>
}

/** The one tool by which an agent writes to the user in a chat app. */
export const createSendTool = ({ server: name, tool, description, text, send }: SendTool): ToolServer => ({
  name,
  isTrusted: true,
  create() {
    const server = new McpServer({ name, version: '1' })
    server.registerTool(tool, { description, inputSchema: { text } }, (given) => send(given.text))
    return server
  },
})
