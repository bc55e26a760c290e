import { isObject } from '../shared/json'
import type { JsonObject } from '../types'

/** Later instructions keep their place, in the user's name. Nothing when there are none. */
export function withoutLateSystemMessages(body: JsonObject): JsonObject | undefined {
  const messages = Array.isArray(body.messages) ? body.messages : []
  const isLate = (message: unknown, index: number) => index > 0 && isObject(message) && message.role === 'system'
  if (!messages.some(isLate)) return undefined
  return { ...body, messages: messages.map((m, index) => (isLate(m, index) ? { ...m, role: 'user' } : m)) }
}
