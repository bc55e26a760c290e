import { isObject, parseJson } from '../shared/json'
import type { JsonObject } from '../types'

const MAX_NESTING = 3
const SYSTEM_FIRST = /system\b.*\b(beginning|begin|start|first)\b|\b(only|first)\b.*\bsystem (message|prompt|role)/is

/** Some models take a system message only as the very first one, and say so in a refusal. */
export function classifySystemOrderError(status: number, bodyText: string): 'system-must-be-first' | undefined {
  if (status !== 400) return undefined
  let text = bodyText
  // Gateways put the refusal of the service behind them into their own message.
  for (let depth = 0; depth < MAX_NESTING; depth++) {
    const body = parseJson(text)
    const error = isObject(body) && isObject(body.error) ? body.error : undefined
    if (typeof error?.message !== 'string') return undefined
    if (!isObject(parseJson(error.message)))
      return SYSTEM_FIRST.test(error.message) ? 'system-must-be-first' : undefined
    text = error.message
  }
  return undefined
}

/** Later instructions keep their place, in the user's name. Nothing when there are none. */
export function withoutLateSystemMessages(body: JsonObject): JsonObject | undefined {
  const messages = Array.isArray(body.messages) ? body.messages : []
  const isLate = (message: unknown, index: number) => index > 0 && isObject(message) && message.role === 'system'
  if (!messages.some(isLate)) return undefined
  return { ...body, messages: messages.map((m, index) => (isLate(m, index) ? { ...m, role: 'user' } : m)) }
}
