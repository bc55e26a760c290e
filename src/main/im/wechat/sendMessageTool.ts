import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import * as z from 'zod'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { errorPayload, okPayload, type ToolResult, type ToolServer } from '../../tools/framework'

const NAME = 'marnu_wechat'
const TOOL = 'send_message_to_user'
/** One message of the chat. */
const MAX_MESSAGE_CHARS = 3500

const TEXT = z.string().min(1).max(MAX_MESSAGE_CHARS)

export interface SendMessageDeps {
  /** Who wrote what the agent works on. Nobody, when the turn came from somewhere else. */
  readonly getPeerId: () => string | undefined
  readonly sendMessage: (peerId: string, text: string) => Promise<{ readonly messageId: string }>
  readonly log?: Pick<Logger, 'warn'>
}

/** By which an agent writes to the user's WeChat in the middle of its work. */
export function createWechatTools(deps: SendMessageDeps): ToolServer {
  return {
    name: NAME,
    isTrusted: true,
    create() {
      const server = new McpServer({ name: NAME, version: '1' })
      const description =
        'Sends a short plain text to the user on WeChat while you work: news that can not wait for your answer, or that it takes longer. Your answer itself is sent anyway.'
      server.registerTool(TOOL, { description, inputSchema: { text: z.string() } }, (args) =>
        sendMessageToUser(deps, args),
      )
      return server
    },
  }
}

export async function sendMessageToUser(
  { getPeerId, sendMessage, log }: SendMessageDeps,
  args: { readonly text?: unknown },
): Promise<ToolResult> {
  const { data: text } = TEXT.safeParse(args.text)
  if (!text?.trim()) return errorPayload('INVALID_ARGS', 'text 不能为空')
  const peerId = getPeerId()
  if (!peerId) return errorPayload('NO_PEER_CONTEXT', '当前任务不是由微信消息发起的，无法发送微信消息')
  try {
    const { messageId } = await sendMessage(peerId, text)
    return okPayload({ messageId })
  } catch (error) {
    log?.warn(`send_message_to_user failed peer=...${peerId.slice(-8)} detail=${errorText(error)}`)
    return errorPayload('SEND_FAILED', 'WeChat send failed')
  }
}
