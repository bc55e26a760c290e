import { type ItemIdPrefix, itemId } from '../shared/itemIds'
import { isObject, isText, parseJson, textOr } from '../shared/json'
import type { JsonObject } from '../types'
import { callItemPrefix, outputCallItem, type ToolCall } from './outputItems'
import { packThinking } from './thinkingBlocks'
import { responseNameForMapping, type ToolEntry, type ToolMapping } from './toolNames'
import { mapUsage, mergeUsage } from './usage'

interface Block {
  readonly kind: 'text' | 'thinking' | 'redacted_thinking' | 'tool_use'
  readonly start: JsonObject
  readonly entry: ToolEntry
  /** -1 until the block is announced as an item of the output. */
  outputIndex: number
  itemId: string
  text: string
  signature: string
}

export interface TranslatorOptions {
  /** The model the agent asked for. */
  readonly wireModel: string
  /** The upstream's name of it, which its thinking is bound to. */
  readonly upstreamModel?: string
  readonly mapping: ToolMapping
  readonly now?: () => number
}

/** Turns the events of one Messages answer into those of a Responses answer. */
export class AnthropicSseTranslator {
  terminal = false
  terminalMarker = false
  readonly outputItems = new Map<number, JsonObject>()
  readonly #options: TranslatorOptions
  readonly #blocks = new Map<number, Block>()
  /** Tool calls without whole arguments. Only the end tells whether the model or its limit ended them. */
  readonly #unfinishedCalls: Block[] = []
  #out: JsonObject[] = []
  #sequence = 0
  #nextOutputIndex = 0
  #isStarted = false
  #id = ''
  #model = ''
  #stopReason: unknown
  #usage: JsonObject | undefined

  constructor(options: TranslatorOptions) {
    this.#options = options
  }

  push(event: unknown): JsonObject[] {
    if (this.terminal || !isObject(event)) return []
    this.#out = []
    switch (event.type) {
      case 'error':
        return this.fail(...failureOf(event.error))
      case 'message_start':
        this.#start(isObject(event.message) ? event.message : {})
        break
      case 'content_block_start':
        this.#openBlock(Number(event.index ?? 0), event.content_block)
        break
      case 'content_block_delta':
        this.#addDelta(this.#blocks.get(Number(event.index ?? 0)), event.delta)
        break
      case 'content_block_stop':
        this.#closeBlock(Number(event.index ?? 0))
        break
      case 'message_delta':
        if (isObject(event.delta)) this.#stopReason = event.delta.stop_reason ?? this.#stopReason
        this.#usage = mergeUsage(this.#usage, event.usage)
        break
      case 'message_stop':
        this.terminalMarker = true
        return this.complete()
    }
    return this.#out
  }

  complete(): JsonObject[] {
    if (this.terminal) return []
    this.#out = []
    this.#start({})
    for (const index of [...this.#blocks.keys()]) this.#closeBlock(index)
    const reason = incompleteReason(this.#stopReason)
    for (const block of this.#unfinishedCalls) {
      // A call that the limit cut off must not run, so the agent never hears that it is done.
      if (reason) this.outputItems.set(block.outputIndex, outputCallItem(this.#call(block), 'incomplete'))
      else this.#finishCall(block)
    }
    this.terminal = true
    if (reason) {
      this.#emit('response.incomplete', {
        response: this.responseObject('incomplete', { incomplete_details: { reason } }),
      })
    } else this.#emit('response.completed', { response: this.responseObject('completed') })
    return this.#out
  }

  /** Ends the response as failed. What is open stays open: an item that is reported as done would be used. */
  fail(message: string, code = 'server_error'): JsonObject[] {
    if (this.terminal) return []
    this.#out = []
    this.#start({})
    this.terminal = true
    this.#emit('response.failed', { response: this.responseObject('failed', { error: { code, message } }) })
    return this.#out
  }

  responseObject(status: string, extra: JsonObject = {}): JsonObject {
    const { wireModel, now = Date.now } = this.#options
    const usage = mapUsage(this.#usage)
    return {
      id: this.#responseId(),
      object: 'response',
      created_at: Math.floor(now() / 1000),
      status,
      model: this.#model || wireModel,
      output: [...this.outputItems].sort(([a], [b]) => a - b).map(([, item]) => item),
      ...(usage ? { usage } : {}),
      ...extra,
    }
  }

  #responseId = () => this.#id || itemId('resp', this.#options.wireModel, 0)

  #emit(type: string, fields: JsonObject): void {
    this.#out.push({ type, sequence_number: this.#sequence++, ...fields })
  }

  #start(message: JsonObject): void {
    if (this.#isStarted) return
    this.#isStarted = true
    this.#id = textOr(message.id, '')
    this.#model = textOr(message.model, '')
    this.#emit('response.created', { response: this.responseObject('in_progress') })
    this.#emit('response.in_progress', { response: this.responseObject('in_progress') })
    this.#usage = mergeUsage(undefined, message.usage)
  }

  #openBlock(index: number, start: unknown): void {
    const kind = isObject(start) ? start.type : undefined
    if (
      !isObject(start) ||
      (kind !== 'text' && kind !== 'thinking' && kind !== 'redacted_thinking' && kind !== 'tool_use')
    ) {
      return
    }
    this.#start({})
    this.#closeBlock(index)
    const name = textOr(start.name, '')
    const { mapping } = this.#options
    const entry = mapping.byWireName.get(name) ?? responseNameForMapping(mapping, name)
    const block: Block = { kind, start, entry, outputIndex: -1, itemId: '', text: '', signature: '' }
    this.#blocks.set(index, block)
    if (kind === 'text') {
      this.#addText(block, start.text)
    } else if (kind === 'tool_use') {
      this.#announce(block, callItemPrefix(entry.kind), () =>
        outputCallItem({ ...this.#call(block), argumentText: '' }, 'in_progress'),
      )
    } else {
      this.#announce(block, 'rs', (id) => ({ id, type: 'reasoning', summary: [] }))
      block.signature = textOr(start.signature, '')
      this.#addThinking(block, start.thinking)
    }
  }

  #announce(block: Block, prefix: ItemIdPrefix, item: (id: string) => JsonObject): void {
    block.outputIndex = this.#nextOutputIndex++
    block.itemId = itemId(prefix, this.#responseId(), block.outputIndex)
    this.#emit('response.output_item.added', { output_index: block.outputIndex, item: item(block.itemId) })
  }

  #addDelta(block: Block | undefined, delta: unknown): void {
    if (!block || !isObject(delta)) return
    if (delta.type === 'text_delta' && block.kind === 'text') this.#addText(block, delta.text)
    else if (delta.type === 'thinking_delta' && block.kind === 'thinking') this.#addThinking(block, delta.thinking)
    else if (delta.type === 'signature_delta') block.signature += textOr(delta.signature, '')
    else if (delta.type === 'input_json_delta' && block.kind === 'tool_use')
      this.#addArguments(block, delta.partial_json)
  }

  #addText(block: Block, delta: unknown): void {
    if (!isText(delta)) return
    if (!block.text) {
      this.#announce(block, 'msg', (id) => ({
        id,
        type: 'message',
        status: 'in_progress',
        role: 'assistant',
        content: [],
      }))
      this.#emit('response.content_part.added', { ...at(block), content_index: 0, part: outputText('') })
    }
    block.text += delta
    this.#emit('response.output_text.delta', { ...at(block), content_index: 0, delta })
  }

  #addThinking(block: Block, delta: unknown): void {
    if (!isText(delta)) return
    const place = { ...at(block), summary_index: 0 }
    if (!block.text) this.#emit('response.reasoning_summary_part.added', { ...place, part: summaryText('') })
    block.text += delta
    this.#emit('response.reasoning_summary_text.delta', { ...place, delta })
  }

  #addArguments(block: Block, delta: unknown): void {
    if (!isText(delta)) return
    block.text += delta
    const { kind } = block.entry
    // The arguments of the other kinds only wrap what the agent wants.
    if (kind === 'function' || kind === 'namespace') {
      this.#emit('response.function_call_arguments.delta', { ...at(block), delta })
    }
  }

  #closeBlock(index: number): void {
    const block = this.#blocks.get(index)
    if (!block) return
    this.#blocks.delete(index)
    if (block.kind === 'text') this.#finishText(block)
    else if (block.kind !== 'tool_use') this.#finishThinking(block)
    else if (hasWholeInput(block)) this.#finishCall(block)
    else this.#unfinishedCalls.push(block)
  }

  #finishText(block: Block): void {
    if (!block.text) return
    const place = { ...at(block), content_index: 0 }
    const part = outputText(block.text)
    this.#emit('response.output_text.done', { ...place, text: block.text })
    this.#emit('response.content_part.done', { ...place, part })
    this.#finishItem(block, {
      id: block.itemId,
      type: 'message',
      status: 'completed',
      role: 'assistant',
      content: [part],
    })
  }

  #finishThinking(block: Block): void {
    const place = { ...at(block), summary_index: 0 }
    const summary = block.text ? [summaryText(block.text)] : []
    if (block.text) {
      this.#emit('response.reasoning_summary_text.done', { ...place, text: block.text })
      this.#emit('response.reasoning_summary_part.done', { ...place, part: summary[0] })
    }
    const { kind, signature, start, text } = block
    const original =
      kind === 'redacted_thinking'
        ? { type: kind, data: start.data }
        : signature && { type: kind, thinking: text, signature }
    const model = this.#options.upstreamModel ?? this.#options.wireModel
    const packed = original ? { encrypted_content: packThinking(original, model) } : {}
    this.#finishItem(block, { id: block.itemId, type: 'reasoning', summary, ...packed })
  }

  #finishCall(block: Block): void {
    const call = this.#call(block)
    const item = outputCallItem(call, 'completed')
    if (item.type === 'function_call') {
      this.#emit('response.function_call_arguments.done', { ...at(block), arguments: call.argumentText })
    } else if (item.type === 'custom_tool_call') {
      this.#emit('response.custom_tool_call_input.done', { ...at(block), input: item.input })
    }
    this.#finishItem(block, item)
  }

  #finishItem({ outputIndex }: Block, item: JsonObject): void {
    this.outputItems.set(outputIndex, item)
    this.#emit('response.output_item.done', { output_index: outputIndex, item })
  }

  #call(block: Block): ToolCall {
    const whole = isObject(block.start.input) ? JSON.stringify(block.start.input) : '{}'
    return {
      itemId: block.itemId,
      callId: textOr(block.start.id, itemId('call', this.#responseId(), block.outputIndex)),
      entry: block.entry,
      argumentText: block.text || whole,
    }
  }
}

const at = (block: Block) => ({ item_id: block.itemId, output_index: block.outputIndex })
const hasWholeInput = ({ text, start }: Block) =>
  text ? parseJson(text) !== undefined : isObject(start.input) && Object.keys(start.input).length > 0

const outputText = (text: string): JsonObject => ({ type: 'output_text', text, annotations: [] })
const summaryText = (text: string): JsonObject => ({ type: 'summary_text', text })

function incompleteReason(stopReason: unknown): string | undefined {
  if (stopReason === 'max_tokens' || stopReason === 'model_context_window_exceeded') return 'max_output_tokens'
  return stopReason === 'refusal' ? 'content_filter' : undefined
}

/** The agent looks at the code to know whether to try again. */
function failureOf(error: unknown): [message: string, code: string] {
  const { type, message } = isObject(error) ? error : { type: undefined, message: error }
  const text = textOr(message, 'the upstream reported an error without a message')
  if (isContextOverflow(text)) return [text, 'context_length_exceeded']
  if (type === 'rate_limit_error') return [text, 'rate_limit_exceeded']
  return [text, type === 'invalid_request_error' ? 'invalid_prompt' : 'server_error']
}

export const isContextOverflow = (message: string): boolean =>
  /prompt is too long|context[ _](window|length)|too many (input |prompt )?tokens/i.test(message)
