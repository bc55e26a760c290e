import * as z from 'zod'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { errorPayload, okPayload, type ToolResult, type ToolServer } from '../../tools/framework'
import { createSendTool } from '../sendTool'

/** One message of the chat. */
const MAX_MESSAGE_CHARS = 3500

export interface SendMessageDeps {
  /** Who wrote what the agent works on. Nobody, when the turn came from somewhere else. */
  readonly getPeerId: () => string | undefined
  readonly sendMessage: (peerId: string, text: string) => Promise<{ readonly messageId: string }>
  readonly log?: Pick<Logger, 'warn'>
}

/** By which an agent writes to the user's WeChat in the middle of its work. */
export const createWechatTools = (deps: SendMessageDeps): ToolServer =>
  createSendTool({
    ...{ server: 'marnu_wechat', tool: 'send_message_to_user' },
    description:
      'Sends a short plain text to the user on WeChat while you work: news that can not wait for your answer, or that it takes longer. Your answer itself is sent anyway.',
    text: z.string(),
    send: (text) => sendMessageToUser(deps, text),
  })

export async function sendMessageToUser(
  { getPeerId, sendMessage, log }: SendMessageDeps,
  text: string,
): Promise<ToolResult> {
  if (!text.trim()) return errorPayload('INVALID_ARGS', 'text 不能为空')
  if (text.length > MAX_MESSAGE_CHARS) {
    return errorPayload('INVALID_ARGS', `text 不能超过 ${MAX_MESSAGE_CHARS} 个字符`)
  }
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
