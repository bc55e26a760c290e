import { isObject, objectsOf } from '../../shared/json'
import { shortHash } from '../../shared/shortHash'
import { blockData, parseEvent, withBlockData } from '../../sse/blocks'
import type { JsonObject, SseBlockRewrite } from '../../types'

/**
 * Some services count their calls afresh in each answer, while the agent and the app know a call by its id. Gives a call
 * an id that the conversation doesn't have yet. Nothing when there was no call so far.
 */
export function createToolUseIdRewrite(request: JsonObject, answerId: string): SseBlockRewrite | undefined {
  const blocks = objectsOf(request.messages).flatMap(({ content }) => objectsOf(content))
  const used = new Set(blocks.flatMap(({ type, id }) => (type === 'tool_use' ? [String(id)] : [])))
  if (!used.size) return undefined
  const concerns = (text: string | Buffer) => text.includes('tool_use')
  const rewrite = (block: string) => {
    const event = concerns(block) ? parseEvent(blockData(block) ?? '') : undefined
    const call = isObject(event?.content_block) ? event.content_block : undefined
    if (!event || call?.type !== 'tool_use' || !used.has(String(call.id))) return [block]
    const id = `${call.id}_${shortHash(answerId)}`
    return [withBlockData(block, JSON.stringify({ ...event, content_block: { ...call, id } }))]
  }
  return Object.assign(rewrite, { concerns })
}
