/*
 * Gives agents a tool that sends one Markdown message through `sendToOwner`, which takes a text
 * and no receiver. The schema asks for 1 to 6000 characters with at least one that isn't white
 * space.
 */
import * as z from 'zod'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { errorPayload, okPayload, type ToolServer } from '../../tools/framework'
import { createSendTool } from '../sendTool'

/** One card. */
const MAX_MESSAGE_CHARS = 6000

/** By which an agent reaches the user in Feishu, whatever it works on. It can write to nobody else. */
export const createFeishuTools = (
  sendToOwner: (markdown: string) => Promise<{ readonly messageId: string }>,
  log: Pick<Logger, 'warn'>,
): ToolServer =>
  createSendTool({
    ...{ server: 'marnu_feishu_bot', tool: 'send_message' },
    description:
      'Sends a short message (Markdown) to the user in Feishu or Lark, where they are when away from the computer. Only when they have asked to be told there. What you answer to a message from Feishu is sent anyway.',
    text: z.string().min(1).max(MAX_MESSAGE_CHARS).regex(/\S/),
    // Failures end here as an answer to the agent: the log gets the detail, while the agent reads
    // a fixed sentence without it.
    async send(text) {
      try {
        const { messageId } = await sendToOwner(text)
        return okPayload({ messageId })
      } catch (error) {
        log.warn(`sendMessage failed detail=${errorText(error)}`)
        return errorPayload('SEND_FAIL', 'Feishu did not take the message')
      }
    },
  })
