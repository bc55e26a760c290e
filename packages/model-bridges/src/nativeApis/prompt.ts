/*
 * Translates the messages, tools and tool choice of a Chat request into the call options of an AI
 * SDK model. toPrompt goes through the messages once and in order, since later ones depend on what
 * it noted earlier: the names of calls, which their results need, and how often an answer was
 * seen. An assistant message is swapped for the native answer that looks the same, which brings
 * its signatures and thinking back. Calls and results get their ids from the same function, so
 * they still match after shortening.
 */
import { isObject, isText, objectsOf, parseJson, textOr } from '../shared/json'
import { shortId } from '../shared/shortHash'
import type { JsonObject } from '../types'
import { type NativeContent, visibleHistoryKey } from './history'
import type { NativeRequest } from './models'

type Message = NativeRequest['prompt'][number]
type Content<Role extends Message['role']> = Extract<Message, { role: Role }>['content']

export interface PromptOptions {
  /** The answers of earlier turns as their API gave them. */
  readonly history: ReadonlyMap<string, readonly NativeContent[]>
  readonly callIdLength?: number
}

/** The messages of a Chat request as the adapters take them. */
export function toPrompt(chat: JsonObject, { history, callIdLength }: PromptOptions): Message[] {
  const prompt: Message[] = []
  const toolNames = new Map<string, string>()
  // Equal answers share a key, so this counts them: the second "ok" of a conversation takes the
  // second entry stored under that key.
  const used = new Map<string, number>()
  const idOf = (id: string) => {
    // With a length of 9, "abcDEF123" stays as it is, while "call_1" is too short and has an
    // underscore, so it goes through shortId.
    const isFitting = !callIdLength || (id.length === callIdLength && /^[a-zA-Z0-9]+$/.test(id))
    return isFitting ? id : shortId(id, callIdLength)
  }
  for (const message of objectsOf(chat.messages)) {
    const last = prompt.at(-1)
    // Only system messages at the very start keep their role. One that comes later falls through
    // to the last branch and is sent as a user message.
    if (message.role === 'system' && (!last || last.role === 'system')) {
      prompt.push({ role: 'system', content: String(message.content) })
    } else if (message.role === 'tool') {
      const id = String(message.tool_call_id)
      const output = { type: 'text', value: String(message.content) } as const
      // Names are stored under the ids as the agent sent them, so the lookup has to use the id
      // before it is shortened. A result whose call wasn't seen earlier is named "tool".
      const toolName = toolNames.get(id) ?? 'tool'
      const result = { type: 'tool-result', toolCallId: idOf(id), toolName, output } as const
      // The results of one turn belong together.
      if (last?.role === 'tool') last.content.push(result)
      else prompt.push({ role: 'tool', content: [result] })
    } else if (message.role === 'assistant') {
      const visible = assistantContent(message)
      for (const block of visible) if (block.type === 'toolCall') toolNames.set(block.id, block.name)
      const key = visibleHistoryKey(visible)
      const use = used.get(key) ?? 0
      used.set(key, use + 1)
      // The visible content is the fallback when no native answer is left for this key, for
      // example because another model gave it.
      const content = (history.get(key)?.[use] ?? visible).map((block) => assistantPart(block, idOf))
      prompt.push({ role: 'assistant', content })
    } else prompt.push({ role: 'user', content: userContent(message.content) })
  }
  return prompt
}

function assistantContent(message: JsonObject): NativeContent {
  const text = isText(message.content) ? [{ type: 'text' as const, text: message.content }] : []
  const calls = objectsOf(message.tool_calls).map((call) => {
    const { name, arguments: args } = isObject(call.function) ? call.function : ({} as JsonObject)
    // Arguments that aren't a JSON object are wrapped so that their text isn't lost: "[1]" becomes
    // { arguments: "[1]" }.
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

function assistantPart(block: NativeContent[number], idOf: (id: string) => string): Content<'assistant'>[number] {
  if (block.type === 'text') return { type: 'text', text: block.text, ...signed(block.textSignature) }
  if (block.type === 'thinking') return { type: 'reasoning', text: block.thinking, ...signed(block.thinkingSignature) }
  const { id, name, arguments: input, thoughtSignature } = block
  return { type: 'tool-call', toolCallId: idOf(id), toolName: name, input, ...signed(thoughtSignature) }
}

/**
 * An empty signature counts as none, and then no provider options are added.
 */
const signed = (thoughtSignature: string | undefined) =>
  thoughtSignature ? { providerOptions: { google: { thoughtSignature } } } : {}

function userContent(content: unknown): Content<'user'> {
  if (typeof content === 'string') return [{ type: 'text', text: content }]
  return objectsOf(content).map((part) => {
    const url = isObject(part.image_url) ? String(part.image_url.url) : ''
    // "data:image/png;base64,AAAA" gives "image/png" and "AAAA". A web address doesn't match and
    // ends up as a text that names it.
    const [, mediaType, data] = /^data:([^;,]+);base64,(.*)$/s.exec(url) ?? []
    if (mediaType && data) return { type: 'file', mediaType, data }
    // These APIs take no addresses of images; the model should at least know of it.
    return { type: 'text', text: isText(part.text) ? part.text : `[image at ${url}]` }
  })
}

export const toTools = (tools: readonly JsonObject[]): NativeRequest['tools'] =>
  tools.map(({ name, description, parameters }) => ({
    type: 'function',
    name: String(name),
    description: textOr(description, ''),
    inputSchema: isObject(parameters) ? parameters : { type: 'object', properties: {} },
  }))

/**
 * Unknown shapes give undefined, so that no choice is passed to the adapter.
 */
export function toToolChoice(choice: unknown): NativeRequest['toolChoice'] {
  if (choice === 'auto' || choice === 'none' || choice === 'required') return { type: choice }
  const name = isObject(choice) && isObject(choice.function) ? choice.function.name : undefined
  return isText(name) ? { type: 'tool', toolName: name } : undefined
}
