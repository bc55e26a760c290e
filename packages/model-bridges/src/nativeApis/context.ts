/*
 * Walks the messages of a Chat request once, from first to last, and sorts them into a system
 * prompt and native messages. An assistant turn is looked up in the history by what is visible of
 * it, and the stored form replaces it when there is one. The names of tools and the count of
 * history entries already used build up on the way, so the order of the messages matters.
 */
import { isObject, isText, objectsOf, parseJson, textOr } from '../shared/json'
import type { JsonObject } from '../types'
import type { Context, NativeModel } from './adapters'
import { type NativeContent, visibleHistoryKey } from './history'

type Message = Context['messages'][number]
type UserContent = Exclude<Extract<Message, { role: 'user' }>['content'], string>

/**
 * Rebuilt assistant messages carry zeros, as the request tells no usage for them.
 */
const NO_USAGE = {
  input: 0,
  output: 0,
  cacheRead: 0,
  cacheWrite: 0,
  totalTokens: 0,
  cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0, total: 0 },
}

/** A Chat request as the adapters take it, with the answers of earlier turns as their API gave them. */
export function toNativeContext(
  chat: JsonObject,
  model: NativeModel,
  history: ReadonlyMap<string, readonly NativeContent[]>,
): Context {
  const system: string[] = []
  const messages: Message[] = []
  const toolNames = new Map<string, string>()
  const used = new Map<string, number>()
  const timestamp = 0
  for (const message of objectsOf(chat.messages)) {
    // Only system messages at the very front form the prompt. A later one falls through to the
    // last branch and goes out as a message of the user.
    if (message.role === 'system' && !messages.length) system.push(String(message.content))
    else if (message.role === 'tool') {
      const toolCallId = String(message.tool_call_id)
      const content: UserContent = [{ type: 'text', text: String(message.content) }]
      // A result names only the id of its call, so the name comes from the assistant message
      // before it.
      const toolName = toolNames.get(toolCallId) ?? 'tool'
      messages.push({ role: 'toolResult', toolCallId, toolName, content, isError: false, timestamp })
    } else if (message.role === 'assistant') {
      const visible = assistantContent(message)
      for (const block of visible) if (block.type === 'toolCall') toolNames.set(block.id, block.name)
      const key = visibleHistoryKey(visible)
      // Turns that look alike share a key. The first of them takes entry 0 of that key, the second
      // entry 1; once the entries run out, the visible form is used.
      const use = used.get(key) ?? 0
      used.set(key, use + 1)
      const content = [...(history.get(key)?.[use] ?? visible)]
      const { api, provider, id } = model
      const stopReason = 'stop'
      messages.push({ role: 'assistant', content, api, provider, model: id, usage: NO_USAGE, stopReason, timestamp })
    } else messages.push({ role: 'user', content: userContent(message.content), timestamp })
  }
  // A tool without a function object is dropped.
  const tools = objectsOf(chat.tools).flatMap((tool) => (isObject(tool.function) ? [tool.function] : []))
  return {
    ...(system.length ? { systemPrompt: system.join('\n\n') } : {}),
    messages,
    ...(tools.length ? { tools: tools.map(nativeTool) } : {}),
  }
}

const nativeTool = ({ name, description, parameters }: JsonObject) => ({
  name: String(name),
  description: textOr(description, ''),
  parameters: (isObject(parameters) ? parameters : { type: 'object', properties: {} }) as never,
})

function assistantContent(message: JsonObject): NativeContent {
  const text = isText(message.content) ? [{ type: 'text' as const, text: message.content }] : []
  const calls = objectsOf(message.tool_calls).map((call) => {
    const { name, arguments: args } = isObject(call.function) ? call.function : ({} as JsonObject)
    // Arguments that are no object are kept under a key of their own: "7" becomes { arguments: "7"
    // }.
    const parsed = parseJson(String(args))
    return {
      type: 'toolCall' as const,
      id: String(call.id),
      name: String(name),
      arguments: isObject(parsed) ? parsed : { arguments: args },
    }
  })
  return [...text, ...calls]
}

function userContent(content: unknown): string | UserContent {
  if (typeof content === 'string') return content
  return objectsOf(content).map((part) => {
    const url = isObject(part.image_url) ? String(part.image_url.url) : ''
    // "data:image/png;base64,AA" gives mimeType "image/png" and data "AA". Without a match, or
    // with empty data, the part is passed on as text.
    const [, mimeType, data] = /^data:([^;,]+);base64,(.*)$/s.exec(url) ?? []
    if (mimeType && data) return { type: 'image', mimeType, data }
    // These APIs take no addresses of images; the model should at least know of it.
    return { type: 'text', text: isText(part.text) ? part.text : `[image at ${url}]` }
  })
}
