import { isObject, objectsOf } from '../../shared/json'
import type { JsonObject } from '../../types'
import { isSameList } from '../lists'
import { editRawBody } from '../rawBody'

/** A call whose id was used before gets one of its own, and its result follows it. */
export const dedupeDuplicateToolUseIdsFromBody = (raw: Uint8Array) =>
  editRawBody(raw, (body) => {
    const uses = new Map<string, number>()
    /** The new ids of the calls that wait for their results, by the id that they share and in their order. */
    const waiting = new Map<string, string[]>()
    let isUserTurn = false
    return mapBlocks(body, (block, { role }) => {
      // A call that never got a result doesn't take that of a later one.
      if (isUserTurn && role === 'assistant') waiting.clear()
      isUserTurn = role === 'user'
      if (block.type === 'tool_use') {
        const id = String(block.id)
        const use = (uses.get(id) ?? 0) + 1
        uses.set(id, use)
        const own = use === 1 ? id : `${id}_${use}`
        waiting.set(id, [...(waiting.get(id) ?? []), own])
        return own === id ? block : { ...block, id: own }
      }
      const own = block.type === 'tool_result' ? waiting.get(String(block.tool_use_id))?.shift() : undefined
      return own === undefined || own === block.tool_use_id ? block : { ...block, tool_use_id: own }
    })
  })

function mapBlocks(
  body: JsonObject,
  change: (block: JsonObject, message: JsonObject) => JsonObject,
): JsonObject | undefined {
  if (!Array.isArray(body.messages)) return undefined
  const messages = body.messages.map((message) => {
    if (!isObject(message) || !Array.isArray(message.content)) return message
    const content = message.content.map((block) => (isObject(block) ? change(block, message) : block))
    return isSameList(content, message.content) ? message : { ...message, content }
  })
  return isSameList(messages, body.messages) ? undefined : { ...body, messages }
}

/**
 * The API wants the results of a turn's calls at the head of the very next message, and no others. A result whose call is
 * gone stays readable as text.
 */
export const repairToolExchangeAdjacencyFromBody = (raw: Uint8Array) => editRawBody(raw, repairAdjacency)

function repairAdjacency(body: JsonObject): JsonObject | undefined {
  const messages = objectsOf(body.messages)
  if (messages.every((message, index) => isAnsweredBy(messages[index - 1], message))) return undefined
  const calls = new Set(messages.flatMap(callIds))
  const results = new Map<unknown, JsonObject>()
  for (const block of messages.flatMap(({ content }) => objectsOf(content))) {
    if (isResult(block) && !results.has(block.tool_use_id)) results.set(block.tool_use_id, block)
  }
  const repaired: JsonObject[] = []
  for (const message of messages) {
    const content = Array.isArray(message.content)
      ? objectsOf(message.content).flatMap((block) => {
          if (!isResult(block)) return [block]
          return calls.has(block.tool_use_id) ? [] : asText(block)
        })
      : undefined
    const hadResults = objectsOf(message.content).some(isResult)
    const last = repaired.at(-1)
    // Results stand in a message of their own by now; what came with them joins it.
    if (hadResults && content?.length && last?.role === 'user' && Array.isArray(last.content)) {
      repaired[repaired.length - 1] = { ...last, content: [...last.content, ...content] }
    } else if (!hadResults || content?.length) repaired.push(content ? { ...message, content } : message)
    const asked = callIds(message)
    if (asked.length) repaired.push({ role: 'user', content: asked.map((id) => results.get(id) ?? interrupted(id)) })
  }
  return { ...body, messages: repaired }
}

const isResult = (block: JsonObject) => block.type === 'tool_result'

const callIds = (message: JsonObject | undefined) =>
  objectsOf(message?.content).flatMap((block) => (block.type === 'tool_use' ? [block.id] : []))

function isAnsweredBy(before: JsonObject | undefined, message: JsonObject): boolean {
  const calls = callIds(before)
  const blocks = objectsOf(message.content)
  const head = blocks.slice(0, calls.length)
  return (
    calls.every((id) => head.some((block) => isResult(block) && block.tool_use_id === id)) &&
    blocks.filter(isResult).length === calls.length
  )
}

function asText({ content }: JsonObject): JsonObject[] {
  const blocks = typeof content === 'string' ? [{ type: 'text', text: content }] : objectsOf(content)
  return [{ type: 'text', text: '[result of an earlier tool call]' }, ...blocks]
}

const interrupted = (tool_use_id: unknown): JsonObject => ({
  type: 'tool_result',
  tool_use_id,
  content: 'The tool call was interrupted.',
  is_error: true,
})
