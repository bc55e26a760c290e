import { isObject, objectsOf } from '../../shared/json'
import type { JsonObject } from '../../types'
import { isSameList } from '../lists'
import { editRawBody } from '../rawBody'

/** A call whose id was used before gets one of its own, and its result follows it. */
export function dedupeDuplicateToolUseIdsFromBody(raw: Uint8Array): Uint8Array | undefined {
  const uses = new Map<string, number>()
  const renamed = new Map<string, string>()
  return editRawBody(raw, (body) =>
    mapBlocks(body, (block) => {
      if (block.type === 'tool_use') {
        const id = String(block.id)
        const use = (uses.get(id) ?? 0) + 1
        uses.set(id, use)
        if (use === 1) return block
        renamed.set(id, `${id}_${use}`)
        return { ...block, id: `${id}_${use}` }
      }
      const id = block.type === 'tool_result' ? renamed.get(String(block.tool_use_id)) : undefined
      return id ? { ...block, tool_use_id: id } : block
    }),
  )
}

function mapBlocks(body: JsonObject, change: (block: JsonObject) => JsonObject): JsonObject | undefined {
  if (!Array.isArray(body.messages)) return undefined
  const messages = body.messages.map((message) => {
    if (!isObject(message) || !Array.isArray(message.content)) return message
    const content = message.content.map((block) => (isObject(block) ? change(block) : block))
    return isSameList(content, message.content) ? message : { ...message, content }
  })
  return isSameList(messages, body.messages) ? undefined : { ...body, messages }
}

/** The API wants the results of a turn's calls at the head of the very next message. */
export const repairToolExchangeAdjacencyFromBody = (raw: Uint8Array) => editRawBody(raw, repairAdjacency)

function repairAdjacency(body: JsonObject): JsonObject | undefined {
  const messages = objectsOf(body.messages)
  if (messages.every((message, index) => isAnsweredBy(message, messages[index + 1]))) return undefined
  const results = new Map<unknown, JsonObject>()
  for (const block of messages.flatMap(({ content }) => objectsOf(content))) {
    if (block.type === 'tool_result') results.set(block.tool_use_id, block)
  }
  const repaired: JsonObject[] = []
  for (const message of messages) {
    const content = objectsOf(message.content)
    const others = content.filter((block) => block.type !== 'tool_result')
    const isPlain = !Array.isArray(message.content) || others.length === content.length
    const last = repaired.at(-1)
    // Results stand in a message of their own by now; what came with them joins it.
    if (others.length && !isPlain && last?.role === 'user' && Array.isArray(last.content)) {
      repaired[repaired.length - 1] = { ...last, content: [...last.content, ...others] }
    } else if (isPlain || others.length) repaired.push(isPlain ? message : { ...message, content: others })
    const calls = callIds(message)
    if (calls.length) repaired.push({ role: 'user', content: calls.map((id) => results.get(id) ?? interrupted(id)) })
  }
  return { ...body, messages: repaired }
}

const callIds = (message: JsonObject) =>
  objectsOf(message.content).flatMap((block) => (block.type === 'tool_use' ? [block.id] : []))

function isAnsweredBy(message: JsonObject, next: JsonObject | undefined): boolean {
  const calls = callIds(message)
  const answers = objectsOf(next?.content).slice(0, calls.length)
  return calls.every((id) => answers.some((block) => block.type === 'tool_result' && block.tool_use_id === id))
}

const interrupted = (tool_use_id: unknown): JsonObject => ({
  type: 'tool_result',
  tool_use_id,
  content: 'The tool call was interrupted.',
  is_error: true,
})
