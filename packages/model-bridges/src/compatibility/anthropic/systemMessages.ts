import { isObject, objectsOf } from '../../shared/json'
import type { JsonObject } from '../../types'
import { profileOf } from '../resolveProfile'

/**
 * Claude Code also gives instructions in mid-conversation, which only Anthropic's own service takes. Elsewhere they join the
 * system text. The very body when there are none.
 */
export function withoutSystemMessages(body: JsonObject): JsonObject {
  const { messages, system } = body
  if (!Array.isArray(messages) || !messages.some(isSystem)) return body
  const blocks = typeof system === 'string' ? [{ type: 'text', text: system }] : objectsOf(system)
  const late = messages
    .filter(isSystem)
    .flatMap(({ content }) => (typeof content === 'string' ? [{ type: 'text', text: content }] : objectsOf(content)))
  return { ...body, system: [...blocks, ...late], messages: messages.filter((message) => !isSystem(message)) }
}

const isSystem = (message: unknown): message is JsonObject => isObject(message) && message.role === 'system'

/** What single services refuse in a Messages request. The very body when nothing is. */
export const adaptToMessagesUpstream = (body: JsonObject, address: string): JsonObject =>
  profileOf(address)?.refusesSystemMessages ? withoutSystemMessages(body) : body
