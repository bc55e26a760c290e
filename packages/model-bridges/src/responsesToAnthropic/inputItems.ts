/*
 * Translates the input items of a Responses request into Anthropic system texts and messages.
 * `convertInput` walks the items in order and `convertItem` turns each into at most one message:
 * calls and thinking on the assistant's side, results on the user's. Calls and outputs use the
 * same id cleaning and the same tool mapping, so that they still match upstream. What cannot be
 * translated throws, and the error names its place in the input.
 */
import { agentMessageText } from '../shared/agentMessages'
import { isObject, isText, objectsOf, parseJson } from '../shared/json'
import { responseNameForMapping, type ToolKind, type ToolMapping } from '../shared/toolMapping'
import { stringifyToolOutput } from '../shared/toolOutputs'
import { UnsupportedResponsesFeatureError } from '../shared/unsupportedFeature'
import type { JsonObject } from '../types'
import { imageBlockFromPart, readDataUrl } from './images'
import type { AnthropicMessage } from './normalizeMessages'
import { unpackThinking } from './thinkingBlocks'

export interface InputContext {
  readonly mapping: ToolMapping
  /** The upstream's model, whose own thinking may go back to it. */
  readonly model: string
}

/** System texts at the head of the conversation, and the conversation after them. */
export function convertInput(
  input: unknown,
  context: InputContext,
): { system: string[]; messages: AnthropicMessage[] } {
  if (typeof input === 'string') return { system: [], messages: [{ role: 'user', content: [textBlock(input)] }] }
  const items = Array.isArray(input) ? input : []
  const system: string[] = []
  const messages: AnthropicMessage[] = []
  for (const [index, item] of items.entries()) {
    if (!isObject(item)) throw new UnsupportedResponsesFeatureError(`input[${index}]`)
    // Only kept messages count, so a system item after a dropped one still belongs to the head.
    // Once a message stands, later system items go through `convertItem` and become user messages.
    if (isSystem(item) && !messages.length) system.push(...texts(item, index))
    else {
      const message = convertItem(item, index, context)
      // Nothing is pushed for a dropped item or for one whose texts were all blank.
      if (message?.content.length) messages.push(message)
    }
  }
  return { system: system.filter((text) => text.trim()), messages }
}

/**
 * An item without a type counts as a message, here as in `convertItem`.
 */
const isSystem = (item: JsonObject) =>
  (item.type ?? 'message') === 'message' && (item.role === 'system' || item.role === 'developer')

const texts = (item: JsonObject, index: number) =>
  messageBlocks(item.content, `input[${index}].content`).map((block) => String(block.text ?? ''))

/**
 * Gives one message per item and does not join neighbours of the same role.
 */
function convertItem(item: JsonObject, index: number, context: InputContext): AnthropicMessage | undefined {
  switch (item.type ?? 'message') {
    case 'message':
      // Instructions in mid-conversation keep their place, which also keeps the upstream's cache.
      return {
        role: item.role === 'assistant' ? 'assistant' : 'user',
        content: messageBlocks(item.content, `input[${index}].content`),
      }
    case 'agent_message':
      return { role: 'user', content: [textBlock(agentMessageText(item, index))] }
    case 'reasoning': {
      const block = unpackThinking(item, context.model)
      // Thinking that cannot go back to this model unpacks to nothing, and the item is left out.
      return block && { role: 'assistant', content: [block] }
    }
    case 'function_call':
      return toolUse(item, 'function', callInput(item.arguments), context)
    case 'custom_tool_call':
      // A tool's input must be an object upstream, so the free text `p` travels as `{ input: 'p'
      // }`.
      return toolUse(item, 'custom', { input: typeof item.input === 'string' ? item.input : '' }, context)
    case 'tool_search_call':
      // The name is set here because `toolUse` looks the tool up by name, and such an item need
      // not carry one.
      return toolUse({ ...item, name: 'tool_search' }, 'tool_search', callInput(item.arguments), context)
    case 'function_call_output':
    case 'custom_tool_call_output':
      return toolResult(item, outputContent(item.output))
    case 'tool_search_output':
      // Lists the names under which the model has to call the tools, `ns__run` for `run` in `ns`.
      return toolResult(item, `Tools found: ${foundTools(item, context.mapping).join(', ') || 'none'}`)
    default:
      // Traces of tools that OpenAI's services ran themselves; what they gave stands in the answers after them.
      return undefined
  }
}

const textBlock = (text: string): JsonObject => ({ type: 'text', text })

/** The upstream refuses blank texts, so they are left out. */
function messageBlocks(content: unknown, path: string): JsonObject[] {
  if (typeof content === 'string') return content.trim() ? [textBlock(content)] : []
  // Missing content is refused as well, not taken as empty.
  if (!Array.isArray(content)) throw new UnsupportedResponsesFeatureError(path)
  return content
    .map((part) => contentBlock(part, path))
    .filter((block) => block.type !== 'text' || String(block.text).trim())
}

function contentBlock(part: unknown, path: string): JsonObject {
  if (!isObject(part) || !isText(part.type)) throw new UnsupportedResponsesFeatureError(path)
  if (part.type === 'input_image') return imageBlockFromPart(part)
  if (part.type === 'input_file') return documentBlock(part)
  // Takes `text`, `input_text` and `output_text`, and the words of a refusal as ordinary text. Any
  // other type leaves `text` undefined and is refused with its path, such as
  // `input[2].content.input_audio`.
  const text =
    part.type === 'refusal' ? part.refusal : /^(input_|output_)?text$/.test(part.type) ? part.text : undefined
  if (typeof text !== 'string') throw new UnsupportedResponsesFeatureError(`${path}.${part.type}`)
  return textBlock(text)
}

/**
 * An address wins over inline data, which has to be a Base64 data URL of a PDF. The error names
 * `file_id` when the part has one, since that is then what could not be used.
 */
function documentBlock(part: JsonObject): JsonObject {
  const title = isText(part.filename) ? { title: part.filename } : {}
  if (isText(part.file_url)) return { type: 'document', source: { type: 'url', url: part.file_url }, ...title }
  const file = isText(part.file_data) ? readDataUrl(part.file_data) : undefined
  if (file?.mediaType !== 'application/pdf') {
    throw new UnsupportedResponsesFeatureError(part.file_id ? 'input_file.file_id' : 'input_file.file_data')
  }
  return { type: 'document', source: { type: 'base64', media_type: file.mediaType, data: file.data }, ...title }
}

function toolUse(item: JsonObject, kind: ToolKind, input: JsonObject, { mapping }: InputContext): AnthropicMessage {
  const namespace = isText(item.namespace) ? item.namespace : undefined
  // The name must be the one under which the tool was declared upstream, so it is looked up by
  // name, namespace and kind.
  const { wireName } = responseNameForMapping(mapping, String(item.name ?? ''), namespace, kind)
  return { role: 'assistant', content: [{ type: 'tool_use', id: callId(item), name: wireName, input }] }
}

function callInput(args: unknown): JsonObject {
  // Blank arguments become `{}`. Broken ones such as `{"a":` are kept as text under `arguments`,
  // so the call stays in the conversation and its result still has a partner.
  const value = typeof args === 'string' ? parseJson(args.trim() || '{}') : args
  // The model sees what it wrote, even when that was no JSON.
  return isObject(value) ? value : { arguments: args }
}

/**
 * The id passes through `callId` here and in `toolUse`, so `call 1.a` becomes `call_1_a` on both
 * sides.
 */
const toolResult = (item: JsonObject, content: unknown): AnthropicMessage => ({
  role: 'user',
  content: [{ type: 'tool_result', tool_use_id: callId(item), content }],
})

/** The upstream takes only these characters in an id. */
const callId = (item: JsonObject) => String(item.call_id ?? item.id ?? '').replace(/[^\w-]/g, '_') || 'call'

/**
 * Without an image the whole output becomes one string, empty for null. With one it becomes a list
 * of blocks in the given order, so that the picture stays a picture.
 */
function outputContent(output: unknown): unknown {
  const hasImage = Array.isArray(output) && output.some((part) => isObject(part) && part.type === 'input_image')
  if (!hasImage) return stringifyToolOutput(output ?? '')
  return output
    .map((part) => {
      const isImage = isObject(part) && part.type === 'input_image'
      // Wrapped in a list so that a single part is written out the way it would be in a whole
      // output.
      return isImage ? imageBlockFromPart(part) : textBlock(stringifyToolOutput([part]))
    })
    .filter((block) => block.type !== 'text' || String(block.text).trim())
}

/**
 * Goes down into namespaces and passes their name along, since `run` alone would not find the tool
 * in `ns`. Tools without a name are skipped.
 */
function foundTools(item: JsonObject, mapping: ToolMapping): string[] {
  const names = (tools: unknown, namespace?: string): string[] =>
    objectsOf(tools).flatMap((tool) => {
      if (!isText(tool.name)) return []
      if (tool.type === 'namespace') return names(tool.tools, tool.name)
      return [responseNameForMapping(mapping, tool.name, namespace).wireName]
    })
  return names(item.tools)
}
