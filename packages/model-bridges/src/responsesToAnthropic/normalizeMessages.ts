import { isText } from '../shared/json'
import type { JsonObject } from '../types'
import { isSignedThinking } from './thinkingBlocks'

export interface AnthropicMessage {
  readonly role: 'user' | 'assistant'
  readonly content: readonly JsonObject[]
}

const CONTINUE_TEXT = 'Continue.'

const continueMessage: AnthropicMessage = { role: 'user', content: [{ type: 'text', text: CONTINUE_TEXT }] }

/** The API wants turns that alternate, begin and end with the user, and give every tool call its result at once. */
export function normalizeMessages(converted: readonly AnthropicMessage[]): AnthropicMessage[] {
  const first = converted[0]?.role === 'user' ? [] : [continueMessage]
  const messages = joinTurns(repairToolHistory(joinTurns([...first, ...converted])))
  return messages.at(-1)?.role === 'assistant' ? [...messages, continueMessage] : messages
}

function joinTurns(messages: readonly AnthropicMessage[]): AnthropicMessage[] {
  const turns: { role: AnthropicMessage['role']; content: JsonObject[] }[] = []
  for (const { role, content } of messages) {
    const last = turns.at(-1)
    if (last?.role === role) last.content.push(...content)
    else if (content.length) turns.push({ role, content: [...content] })
  }
  return turns
}

/**
 * Puts the results of each turn's calls straight behind it, wherever the history has them, and gives calls that used an id
 * again one of their own. A call without result gets one that says so; a result without call stays readable as text.
 */
function repairToolHistory(messages: readonly AnthropicMessage[]): AnthropicMessage[] {
  const results = new Map<string, JsonObject[]>()
  for (const block of messages.flatMap((message) => message.content)) {
    if (block.type !== 'tool_result') continue
    const id = String(block.tool_use_id)
    results.set(id, [...(results.get(id) ?? []), block])
  }
  const uses = new Map<string, number>()
  const taken = new Set<JsonObject>()
  return messages.flatMap(({ role, content }): AnthropicMessage[] => {
    if (role === 'user') {
      return [{ role, content: content.flatMap((block) => (taken.has(block) ? [] : withoutCall(block))) }]
    }
    const answers: JsonObject[] = []
    const calls = content.map((block) => {
      if (block.type !== 'tool_use') return block
      const id = String(block.id)
      const use = (uses.get(id) ?? 0) + 1
      uses.set(id, use)
      const ownId = use === 1 ? id : `${id}_${use}`
      const result = results.get(id)?.shift()
      if (result) taken.add(result)
      answers.push({ ...(result ?? MISSING_RESULT), tool_use_id: ownId })
      return { ...block, id: ownId }
    })
    return answers.length
      ? [
          { role, content: calls },
          { role: 'user', content: answers },
        ]
      : [{ role, content }]
  })
}

const MISSING_RESULT = { type: 'tool_result', content: 'The tool call was interrupted.', is_error: true }

function withoutCall(block: JsonObject): JsonObject[] {
  if (block.type !== 'tool_result') return [block]
  const { content } = block
  const blocks = Array.isArray(content) ? content : [{ type: 'text', text: String(content) }]
  return [{ type: 'text', text: '[result of an earlier tool call]' }, ...blocks.filter((part) => part.text !== '')]
}

/** Thinking can only be asked for when the turn that it continues began with thinking, too. */
export function trailingTurnSupportsThinking(messages: readonly AnthropicMessage[]): boolean {
  const last = messages.findLastIndex((message) => message.role === 'user')
  const results = messages[last]?.content.filter((block) => block.type === 'tool_result') ?? []
  if (!results.length) return true
  const turn = messages[last - 1]
  if (turn?.role !== 'assistant' || !turn.content.some(isSignedThinking)) return false
  const calls = new Set(turn.content.filter((block) => block.type === 'tool_use').map((block) => block.id))
  return results.every((result) => isText(result.tool_use_id) && calls.has(result.tool_use_id))
}
