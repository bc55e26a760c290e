import type { AgentContentBlock, AgentUserMessage } from '../../engine/types'
import type { AgentHost } from '../types'

/** The message with its files on the host, where its agent can read them. Pictures go with the message itself. */
export async function withFilesOn(host: AgentHost | undefined, message: AgentUserMessage): Promise<AgentUserMessage> {
  const { content } = message
  if (!host || typeof content === 'string') return message
  const bring = async (block: AgentContentBlock) =>
    block.type === 'file' ? { ...block, path: await host.bringFile(block.path) } : block
  return { ...message, content: await Promise.all(content.map(bring)) }
}
