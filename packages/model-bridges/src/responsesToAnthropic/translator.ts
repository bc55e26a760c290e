/*
 * Reads the events of one streaming Messages answer and returns for each the Responses events that
 * follow from it. push opens, feeds and closes content blocks by their index; a block can become
 * an output item, whose events gather in #output until they are taken. The answer ends once,
 * through complete or fail, and `terminal` then makes further calls return an empty list. Tool
 * calls with partial arguments wait for complete, when the stop reason is known. Whatever comes
 * first starts the response, since the ids of its items are built on the response's id.
 */
import { CONTEXT_OVERFLOW } from '@marnu/maker-shared/contextOverflow'
import { BLOCKED } from '../shared/blockedAnswers'
import { type ItemIdPrefix, itemId } from '../shared/itemIds'
import { isObject, isText, parseJson, textOr } from '../shared/json'
import { callItemPrefix, outputCallItem, type ToolCall } from '../shared/outputItems'
import { GatheredText, outputText, ResponseOutput, summaryText, type TextPlace } from '../shared/responseOutput'
import { responseNameForMapping, type ToolEntry, type ToolMapping } from '../shared/toolMapping'
import type { JsonObject } from '../types'
import { packThinking } from './thinkingBlocks'
import { mapUsage, mergeUsage } from './usage'

/**
 * One content block between its start and its end, with what its deltas have brought so far.
 */
interface Block {
  readonly kind: 'text' | 'thinking' | 'redacted_thinking' | 'tool_use'
  /**
   * Kept whole, as a call's id and input and the data of redacted thinking are read from it later.
   */
  readonly start: JsonObject
  readonly entry: ToolEntry
  /** Set when the block is announced as an item of the output. */
  place: TextPlace
  /**
   * Words, thinking or the JSON of a call's arguments, depending on the kind.
   */
  readonly text: GatheredText
  signature: string
}

export interface TranslatorOptions {
  /** The model the agent asked for. */
  readonly wireModel: string
  /** The upstream's name of it, which its thinking is bound to. */
  readonly upstreamModel?: string
  /**
   * Has to be the mapping made with the request, or wire names wouldn't lead back to the agent's
   * tools.
   */
  readonly mapping: ToolMapping
  readonly now?: () => number
}

/** Turns the events of one Messages answer into those of a Responses answer. */
export class AnthropicSseTranslator {
  /**
   * Set before the closing event is made, after which push, complete and fail have nothing more to
   * give.
   */
  terminal = false
  readonly #options: TranslatorOptions
  readonly #output = new ResponseOutput()
  /**
   * Open blocks by the upstream's index. It can differ from the output index, as a text block that
   * stays empty takes none.
   */
  readonly #blocks = new Map<number, Block>()
  /** Tool calls without whole arguments. Only the end tells whether the model or its limit ended them. */
  readonly #unfinishedCalls: Block[] = []
  #isStarted = false
  /**
   * Stays true when the blocks are closed, so a second message_start is noticed between blocks,
   * too.
   */
  #hasBlocks = false
  #model = ''
  #stopReason: unknown
  #stopDetails: unknown
  #usage: JsonObject | undefined

  constructor(options: TranslatorOptions) {
    this.#options = options
  }

  /**
   * Events of an unknown type, and deltas for a block that isn't open, change nothing.
   */
  push(event: unknown): JsonObject[] {
    if (this.terminal || !isObject(event)) return []
    switch (event.type) {
      case 'error':
        return this.fail(...failureOf(event.error))
      case 'message_start':
        // What is there already would become a part of the new message, and half a call a whole one.
        if (this.#hasBlocks) return this.fail('the upstream began its message anew in the middle of the answer')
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
        if (isObject(event.delta)) {
          // A later delta without a reason keeps the one before.
          this.#stopReason = event.delta.stop_reason ?? this.#stopReason
          this.#stopDetails = event.delta.stop_details ?? this.#stopDetails
        }
        this.#usage = mergeUsage(this.#usage, event.usage)
        break
      case 'message_stop':
        return this.complete()
    }
    return this.#output.takeEvents()
  }

  complete(): JsonObject[] {
    if (this.terminal) return []
    // Comes before the blocks are closed, so that a refused answer leaves them open like other
    // failures.
    if (this.#stopReason === 'refusal') {
      const { explanation } = isObject(this.#stopDetails) ? this.#stopDetails : {}
      return this.fail(textOr(explanation, BLOCKED.message), BLOCKED.code)
    }
    this.#start({})
    // Has to run before the loop below: a call that is still open and not whole gets into
    // #unfinishedCalls here.
    for (const index of [...this.#blocks.keys()]) this.#closeBlock(index)
    const reason = incompleteReason(this.#stopReason)
    for (const block of this.#unfinishedCalls) {
      // A call that the limit cut off must not run, so the agent never hears that it is done.
      if (reason) this.#output.items.set(block.place.output_index, outputCallItem(this.#call(block), 'incomplete'))
      else this.#finishCall(block)
    }
    this.terminal = true
    if (reason) this.#end('incomplete', { incomplete_details: { reason } })
    else this.#end('completed')
    return this.#output.takeEvents()
  }

  /** Ends the response as failed. What is open stays open: an item that is reported as done would be used. */
  fail(message: string, code = 'server_error'): JsonObject[] {
    if (this.terminal) return []
    // An error can be the very first event, and the response must be created before it can fail.
    this.#start({})
    this.terminal = true
    this.#end('failed', { error: { code, message } })
    return this.#output.takeEvents()
  }

  #end(status: 'completed' | 'incomplete' | 'failed', extra?: JsonObject): void {
    this.#output.emit(`response.${status}`, { response: this.#responseObject(status, extra) })
  }

  /**
   * A snapshot of the response as it stands. The upstream's own name for the model wins over the
   * one the agent asked for.
   */
  #responseObject(status: string, extra: JsonObject = {}): JsonObject {
    const { wireModel, now = Date.now } = this.#options
    const usage = mapUsage(this.#usage)
    return {
      id: this.#output.responseId,
      object: 'response',
      created_at: Math.floor(now() / 1000),
      status,
      model: this.#model || wireModel,
      output: this.#output.sortedItems(),
      ...(usage ? { usage } : {}),
      ...extra,
    }
  }

  /**
   * Takes effect once: the ids of items depend on the response's id, so a later message can't
   * change it. The usage is read after the two opening events, whose snapshots therefore lack this
   * message's counts.
   */
  #start(message: JsonObject): void {
    if (this.#isStarted) return
    this.#isStarted = true
    this.#output.responseId = textOr(message.id, itemId('resp', this.#options.wireModel, 0))
    this.#model = textOr(message.model, '')
    this.#output.emit('response.created', { response: this.#responseObject('in_progress') })
    this.#output.emit('response.in_progress', { response: this.#responseObject('in_progress') })
    this.#usage = mergeUsage(undefined, message.usage)
  }

  #openBlock(index: number, start: unknown): void {
    const kind = isObject(start) ? start.type : undefined
    // Other kinds open no block, so their deltas find nothing to add to and are passed over.
    if (
      !isObject(start) ||
      (kind !== 'text' && kind !== 'thinking' && kind !== 'redacted_thinking' && kind !== 'tool_use')
    ) {
      return
    }
    this.#start({})
    this.#hasBlocks = true
    // A block that was not stopped is finished before another takes its index.
    this.#closeBlock(index)
    const name = textOr(start.name, '')
    const { mapping } = this.#options
    // A tool name that isn't in the mapping still needs an entry, which then comes from the name
    // alone. For text and thinking the name is empty and the entry isn't used.
    const entry = mapping.byWireName.get(name) ?? responseNameForMapping(mapping, name)
    const block: Block = { kind, start, entry, place: NOWHERE, text: new GatheredText(), signature: '' }
    this.#blocks.set(index, block)
    // Text isn't announced here but with its first words, so an empty block leaves no item behind.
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

  /**
   * The id depends on the output index, so the item comes as a function of the id. That function
   * must run after `place` is set, because #call reads its ids from there.
   */
  #announce(block: Block, prefix: ItemIdPrefix, item: (id: string) => JsonObject): void {
    const index = this.#output.takeIndex()
    const id = itemId(prefix, this.#output.responseId, index)
    // A message has one content part and reasoning one summary part, both at index 0; calls have
    // neither.
    const part = prefix === 'msg' ? { content_index: 0 } : prefix === 'rs' ? { summary_index: 0 } : {}
    block.place = { item_id: id, output_index: index, ...part }
    this.#output.addItem(index, item(id))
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
    // Has to be asked before the delta is added, as emptiness is what marks the first one.
    if (block.text.isEmpty) {
      const item = { type: 'message', status: 'in_progress', role: 'assistant', content: [] }
      this.#announce(block, 'msg', (id) => ({ id, ...item }))
      this.#output.emit('response.content_part.added', { ...block.place, part: outputText('') })
    }
    block.text.add(delta)
    this.#output.emitDelta('response.output_text.delta', block.place, delta)
  }

  #addThinking(block: Block, delta: unknown): void {
    if (!isText(delta)) return
    if (block.text.isEmpty) {
      this.#output.emit('response.reasoning_summary_part.added', { ...block.place, part: summaryText('') })
    }
    block.text.add(delta)
    this.#output.emitDelta('response.reasoning_summary_text.delta', block.place, delta)
  }

  #addArguments(block: Block, delta: unknown): void {
    if (!isText(delta)) return
    // Gathered for every kind, since #finishCall needs the whole arguments even where no delta is
    // passed on.
    block.text.add(delta)
    const { kind } = block.entry
    // The arguments of the other kinds only wrap what the agent wants.
    if (kind === 'function' || kind === 'namespace') {
      this.#output.emitDelta('response.function_call_arguments.delta', block.place, delta)
    }
  }

  /**
   * The block leaves the map first, so a second stop for the same index, or the sweep in complete,
   * can't finish it twice.
   */
  #closeBlock(index: number): void {
    const block = this.#blocks.get(index)
    if (!block) return
    this.#blocks.delete(index)
    if (block.kind === 'text') this.#finishText(block)
    else if (block.kind !== 'tool_use') this.#finishThinking(block)
    else if (hasWholeInput(block)) this.#finishCall(block)
    else this.#unfinishedCalls.push(block)
  }

  #finishText({ text: gathered, place }: Block): void {
    if (gathered.isEmpty) return
    const text = gathered.toString()
    const part = outputText(text)
    this.#output.emit('response.output_text.done', { ...place, text })
    this.#output.emit('response.content_part.done', { ...place, part })
    const item = { id: place.item_id, type: 'message', status: 'completed', role: 'assistant', content: [part] }
    this.#output.finishItem(place.output_index, item)
  }

  #finishThinking({ kind, signature, start, text: gathered, place }: Block): void {
    const text = gathered.toString()
    // Redacted thinking has no text, so its item carries an empty summary and no events for a
    // part.
    const summary = text ? [summaryText(text)] : []
    if (text) {
      this.#output.emit('response.reasoning_summary_text.done', { ...place, text })
      this.#output.emit('response.reasoning_summary_part.done', { ...place, part: summary[0] })
    }
    // The text is packed as it was gathered, because the signature belongs to exactly these words.
    // Thinking without a signature yields an empty string here, and its item goes out without
    // encrypted_content.
    const original =
      kind === 'redacted_thinking'
        ? { type: kind, data: start.data }
        : signature && { type: kind, thinking: text, signature }
    // Has to be the name that the next request is built with, since unpackThinking drops a block
    // packed under another.
    const model = this.#options.upstreamModel ?? this.#options.wireModel
    const packed = original ? { encrypted_content: packThinking(original, model) } : {}
    this.#output.finishItem(place.output_index, { id: place.item_id, type: 'reasoning', summary, ...packed })
  }

  #finishCall(block: Block): void {
    const { place } = block
    const call = this.#call(block)
    const item = outputCallItem(call, 'completed')
    // Functions report the text of their arguments, custom tools the input taken out of it; other
    // items go straight to finishItem.
    if (item.type === 'function_call') {
      this.#output.emit('response.function_call_arguments.done', { ...place, arguments: call.argumentText })
    } else if (item.type === 'custom_tool_call') {
      this.#output.emit('response.custom_tool_call_input.done', { ...place, input: item.input })
    }
    this.#output.finishItem(place.output_index, item)
  }

  /**
   * Gathered deltas win over the input from the block's start, and '{}' stands in where there is
   * neither. A missing call id is derived from the item's place in the output, so it is the same
   * whenever it is asked for.
   */
  #call({ entry, place, start, text }: Block): ToolCall {
    const whole = isObject(start.input) ? JSON.stringify(start.input) : '{}'
    return {
      itemId: place.item_id,
      callId: textOr(start.id, itemId('call', this.#output.responseId, place.output_index)),
      entry,
      argumentText: text.toString() || whole,
    }
  }
}

/** A block that is no item yet. */
const NOWHERE: TextPlace = { item_id: '', output_index: -1 }

/**
 * '{"a":1}' is whole, '{"a":' is not. An empty input without deltas doesn't count as whole either,
 * since it can mean a call without arguments or one cut off before the first. The stop reason
 * settles it in complete: the call is finished with '{}' or marked incomplete.
 */
const hasWholeInput = ({ text, start }: Block) =>
  text.isEmpty ? isObject(start.input) && Object.keys(start.input).length > 0 : parseJson(text.toString()) !== undefined

function incompleteReason(stopReason: unknown): string | undefined {
  // A full context window is reported like a reached token limit, under the same reason.
  const isCutOff = stopReason === 'max_tokens' || stopReason === 'model_context_window_exceeded'
  return isCutOff ? 'max_output_tokens' : undefined
}

/** The agent looks at the code to know whether to try again. */
function failureOf(error: unknown): [message: string, code: string] {
  // An error that is no object is taken for the message itself.
  const { type, message } = isObject(error) ? error : { type: undefined, message: error }
  const text = textOr(message, 'the upstream reported an error without a message')
  // Asked before the type, or an overflow that comes as invalid_request_error would be reported as
  // invalid_prompt.
  if (CONTEXT_OVERFLOW.test(text)) return [text, 'context_length_exceeded']
  if (type === 'rate_limit_error') return [text, 'rate_limit_exceeded']
  return [text, type === 'invalid_request_error' ? 'invalid_prompt' : 'server_error']
}
