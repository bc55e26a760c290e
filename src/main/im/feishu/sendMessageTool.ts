import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import * as z from 'zod'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { errorPayload, okPayload, type ToolServer } from '../../tools/framework'

const NAME = 'marnu_feishu_bot'
/** One card. */
const MAX_MESSAGE_CHARS = 6000

/** By which an agent reaches the user in Feishu, whatever it works on. It can write to nobody else. */
export function createFeishuTools(
  sendToOwner: (markdown: string) => Promise<{ readonly messageId: string }>,
  log: Pick<Logger, 'warn'>,
): ToolServer {
  return {
    name: NAME,
    isTrusted: true,
    create() {
      const server = new McpServer({ name: NAME, version: '1' })
      const description =
        'Sends a short message (Markdown) to the user in Feishu or Lark, where they are when away from the computer. Only when they have asked to be told there. What you answer to a message from Feishu is sent anyway.'
      const text = z.string().min(1).max(MAX_MESSAGE_CHARS).regex(/\S/)
      server.registerTool('send_message', { description, inputSchema: { text } }, async ({ text: said }) => {
        try {
          const { messageId } = await sendToOwner(said)
          return okPayload({ messageId })
        } catch (error) {
          log.warn(`sendMessage failed detail=${errorText(error)}`)
          return errorPayload('SEND_FAIL', 'Feishu did not take the message')
        }
      })
      return server
    },
  }
}
