import { isObject } from '../shared/json'
import type { JsonObject } from '../types'

/** The Messages API refuses a request with more. */
const MAX_CACHE_BREAKPOINTS = 4

const BREAKPOINT = { cache_control: { type: 'ephemeral' } }

/**
 * Marks where the upstream may cache the request: after the tools, after the system text, and at the last two messages of
 * the user, so that the next request finds what this one wrote.
 */
export function applyPromptCaching(body: JsonObject, enabled: boolean, topLevel = false): JsonObject {
  if (!enabled) return body
  let left = topLevel ? MAX_CACHE_BREAKPOINTS - 1 : MAX_CACHE_BREAKPOINTS
  const mark = (list: unknown, at: number): unknown => {
    if (!Array.isArray(list) || !isObject(list.at(at)) || left <= 0) return list
    left -= 1
    return list.with(at, { ...list.at(at), ...BREAKPOINT })
  }
  const marked: JsonObject = { ...body, ...(topLevel ? BREAKPOINT : {}) }
  if (body.tools) marked.tools = mark(body.tools, -1)
  if (body.system) marked.system = mark(body.system, -1)

  const messages = Array.isArray(body.messages) ? [...body.messages] : []
  const users = messages.flatMap((message, index) => (message.role === 'user' ? [index] : [])).slice(-2)
  for (const index of topLevel ? users.slice(0, -1) : users) {
    const { content } = messages[index]
    if (!Array.isArray(content) || !content.length) continue
    const lastText = content.findLastIndex((block) => isObject(block) && block.type === 'text')
    messages[index] = { ...messages[index], content: mark(content, lastText < 0 ? -1 : lastText) }
  }
  return { ...marked, messages }
}
