import { isObject } from '../../shared/json'
import type { JsonObject } from '../../types'
import { isSameList } from '../lists'
import { editRawBody } from '../rawBody'

const isBlank = (text: unknown) => typeof text !== 'string' || !text.trim()
const isEmptyText = (block: unknown) => isObject(block) && block.type === 'text' && isBlank(block.text)
/** A signature alone is thinking that is not shown, and the model needs it back. */
const isEmptyThinking = (block: unknown) =>
  isObject(block) && block.type === 'thinking' && isBlank(block.thinking) && isBlank(block.signature)

export const stripEmptyThinkingFromBody = (raw: Uint8Array) => editMessages(raw, withoutBlocks(isEmptyThinking))

/** What a model thought is bound to it, to the account and to everything that was said before. */
export const stripThinkingFromBody = (raw: Uint8Array) =>
  editMessages(
    raw,
    withoutBlocks((block) => isObject(block) && (block.type === 'thinking' || block.type === 'redacted_thinking')),
  )

export const stripEmptyTextFromBody = (raw: Uint8Array) => editMessages(raw, withoutBlocks(isEmptyText))

export const stripEmptyAssistantMessagesFromBody = (raw: Uint8Array) =>
  editMessages(raw, (message) => {
    if (message.role !== 'assistant') return [message]
    if (typeof message.content === 'string') return message.content.trim() ? [message] : []
    return withoutBlocks((block) => isEmptyText(block) || isEmptyThinking(block))(message)
  })

function editMessages(raw: Uint8Array, edit: (message: JsonObject) => unknown[]): Uint8Array | undefined {
  return editRawBody(raw, (body) => {
    if (!Array.isArray(body.messages)) return undefined
    const messages = body.messages.flatMap((message) => (isObject(message) ? edit(message) : [message]))
    return isSameList(messages, body.messages) ? undefined : { ...body, messages }
  })
}

/** A message that has nothing else is dropped with them. */
function withoutBlocks(isEmpty: (block: unknown) => boolean) {
  return (message: JsonObject): unknown[] => {
    const { content } = message
    if (!Array.isArray(content)) return [message]
    const kept = content.filter((block) => !isEmpty(block))
    if (kept.length === content.length) return [message]
    return kept.length ? [{ ...message, content: kept }] : []
  }
}
