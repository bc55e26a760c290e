/*
 * Turns the messages of an Anthropic request into the flat list of input items of a Responses
 * request. Content is first brought into the form of blocks, then takes one of two paths by role:
 * the assistant's blocks become messages, function calls and reasoning, while other roles yield
 * messages and function call outputs. One message can give several items or none, and the order of
 * its blocks is kept. Blocks without a counterpart drop out, except inside tool results, where
 * they survive as JSON.
 */
import { isObject, isText, jsonText, objectsOf } from '../shared/json'
import { shortToolName } from '../shared/shortHash'
import type { JsonObject } from '../types'
import { readReasoning } from './signatures'

export interface MessagesContext {
  readonly signaturePrefix: string
  /** The role of instructions in mid-conversation. */
  readonly systemRole: 'developer' | 'system' | 'user'
}

/** The system text without the line that only Anthropic's billing reads and that changes with every request. */
export function systemText(system: unknown): string {
  const texts = typeof system === 'string' ? [system] : objectsOf(system).map((block) => String(block.text ?? ''))
  return texts.filter((text) => text.trim() && !text.startsWith('x-anthropic-billing-header:')).join('\n\n')
}

export function convertMessages(messages: unknown, context: MessagesContext): JsonObject[] {
  const list = objectsOf(messages)
  // Is -1 without a user message, so that the check below then drops nothing.
  const lastUser = list.findLastIndex((message) => message.role === 'user')
  return list.flatMap((message, index) => {
    // Such a message holds only until the next user turn: at index 1 it goes once a user message
    // stands at index 2 or later, and stays while it comes after the last one.
    if (message.role === 'system' && message.clear_at === 'next_user_message' && index < lastUser) return []
    const blocks =
      typeof message.content === 'string' ? [{ type: 'text', text: message.content }] : objectsOf(message.content)
    return message.role === 'assistant' ? assistantItems(blocks, context) : userItems(blocks, message.role, context)
  })
}

function assistantItems(blocks: readonly JsonObject[], { signaturePrefix }: MessagesContext): JsonObject[] {
  return blocks.flatMap((block): JsonObject[] => {
    if (block.type === 'text') {
      // As parts, the published schema wants more of an answer than the agent keeps.
      return isText(block.text) ? [messageItem('assistant', block.text)] : []
    }
    if (block.type === 'tool_use') {
      const name = shortToolName(String(block.name))
      // The call's arguments are JSON in a string, so a missing input becomes "{}" rather than
      // nothing.
      return [{ type: 'function_call', call_id: block.id, name, arguments: jsonText(block.input ?? {}) }]
    }
    // Thinking signed under another prefix, like any block type not handled so far, leaves this
    // undefined and is dropped.
    const encrypted = block.type === 'thinking' ? readReasoning(signaturePrefix, block.signature) : undefined
    if (!encrypted) return []
    // The summary may be empty; the encrypted content alone is enough to keep the item.
    const summary = isText(block.thinking) ? [{ type: 'summary_text', text: block.thinking }] : []
    return [{ type: 'reasoning', summary, encrypted_content: encrypted }]
  })
}

/** Tool results are items of their own; what stands between them stays together in one message. */
function userItems(blocks: readonly JsonObject[], role: unknown, { systemRole }: MessagesContext): JsonObject[] {
  const items: JsonObject[] = []
  let parts: JsonObject[] = []
  const endMessage = () => {
    // The check for parts keeps two adjacent tool results from having an empty message between
    // them.
    if (parts.length) items.push(messageItem(role === 'system' ? systemRole : 'user', parts))
    parts = []
  }
  for (const block of blocks) {
    if (block.type === 'tool_result') {
      // Text gathered so far must go out first, or it would end up behind the result that it
      // preceded.
      endMessage()
      items.push({ type: 'function_call_output', call_id: block.tool_use_id, output: toolOutput(block.content) })
    } else parts.push(...contentParts(block))
  }
  endMessage()
  return items
}

const messageItem = (role: string, content: string | JsonObject[]): JsonObject => ({ type: 'message', role, content })

/** Plain text where there is nothing else: some services take nothing else. */
function toolOutput(content: unknown): string | JsonObject[] {
  if (content === undefined || content === null) return ''
  if (typeof content === 'string') return content
  if (!Array.isArray(content)) return jsonText(content)
  const parts = content.flatMap((part) => {
    const known = isObject(part) ? contentParts(part) : []
    // A text block without usable text is known though it gives no parts; otherwise its raw JSON
    // would land in the output.
    const isKnown = known.length > 0 || (isObject(part) && part.type === 'text')
    return isKnown ? known : [{ type: 'input_text', text: typeof part === 'string' ? part : jsonText(part) }]
  })
  // An empty list also passes this test and gives an empty string. A single image or file keeps
  // the whole list as parts.
  return parts.every((part) => part.type === 'input_text') ? parts.map((part) => part.text).join('\n') : parts
}

function contentParts(block: JsonObject): JsonObject[] {
  const source = isObject(block.source) ? block.source : {}
  const dataUrl = `data:${source.media_type};base64,${source.data}`
  if (block.type === 'text') return isText(block.text) ? [{ type: 'input_text', text: block.text }] : []
  if (block.type === 'image') {
    return [{ type: 'input_image', detail: 'auto', image_url: source.type === 'url' ? source.url : dataUrl }]
  }
  if (block.type !== 'document') return []
  if (source.type === 'text') return [{ type: 'input_text', text: String(source.data) }]
  // Nested content goes through the same conversion, so one document can yield several parts.
  if (source.type === 'content') return objectsOf(source.content).flatMap(contentParts)
  if (source.type === 'url') return [{ type: 'input_file', file_url: source.url }]
  return [{ type: 'input_file', filename: isText(block.title) ? block.title : 'document.pdf', file_data: dataUrl }]
}
