/*
 * Rewrites one streamed Responses answer as Messages events, which it pushes onto the caller's
 * array. Events go in through handleEvent, which either holds one back or passes it through
 * #dispatch to the step for its type. These steps share a map of blocks by output index and one
 * open block at a time: opening a block closes the one before. What was held back behind an
 * unfinished tool call is replayed once that call is whole, or when the closing event arrives; a
 * failure drops it. The caller feeds events in order and calls finish when the stream ends.
 */
import { isObject, isText, numberOr, objectsOf, textOr } from '../shared/json'
import type { JsonObject } from '../types'
import { streamFailure } from './errors'
import { OutputPlaces } from './outputPlaces'
import { defaultSignaturePrefix, signReasoning } from './signatures'
import { Sources } from './sources'

interface Block {
  readonly kind: 'thinking' | 'message' | 'function_call'
  /** -1 until it is opened; an item that another one interrupted opens a block again. */
  blockIndex: number
  opened: boolean
  /** Text that waits for the block to open. */
  pending: string
  /**
   * Length of the argument text already passed on, counted as slice counts it, so that the closing
   * event adds only the rest.
   */
  argsSent: number
  /** Something of it went out, so its closing event repeats what is known. */
  hasOutput: boolean
  /**
   * Set once the whole item has arrived. Another closing event for the same item then adds nothing
   * to its block.
   */
  done: boolean
}

/**
 * An item of a type that isn't listed here gets no block.
 */
const KINDS: Readonly<Record<string, Block['kind']>> = {
  reasoning: 'thinking',
  message: 'message',
  function_call: 'function_call',
}

/**
 * Turns the events of one Responses answer into those of a Messages answer. There, one block follows the other, while the
 * items of a Responses answer may grow side by side: events of other items wait until an open tool call is whole.
 */
export class SseTranslator {
  messageStarted = false
  finished = false
  nextBlockIndex = 0
  hasToolUse = false
  /**
   * Keyed by the item's place in the Responses output, not by blockIndex, which follows the order
   * of opening. An entry stays after its block has closed, so the same item isn't added twice.
   */
  readonly blocks = new Map<number, Block>()
  /**
   * The one block that may take deltas now; undefined between blocks.
   */
  openOutputIndex: number | undefined
  model: string
  readonly modelPinned: boolean
  readonly serviceTier: string | undefined
  readonly signaturePrefix: string
  /** Events that wait, by their items. */
  readonly #deferred = new Map<number, JsonObject[]>()
  readonly #places = new OutputPlaces()
  readonly #toolName: (wireName: string) => string
  readonly #sources: Sources | undefined

  constructor(
    model: string,
    serviceTier?: string,
    signaturePrefix?: string,
    toolName: (wireName: string) => string = (name) => name,
    /** Only who asked for a search understands its result. */
    asksForSearch = false,
  ) {
    this.model = model
    // A model given here stays in the answer. Only with an empty one does #start take over the
    // name that the upstream reports; the default signature prefix is still derived from the name
    // given here.
    this.modelPinned = model !== ''
    this.serviceTier = serviceTier
    this.signaturePrefix = signaturePrefix ?? defaultSignaturePrefix(model)
    this.#toolName = toolName
    this.#sources = asksForSearch ? new Sources() : undefined
  }

  handleEvent(event: JsonObject, type: unknown, out: JsonObject[]): void {
    if (this.finished) return
    const index = this.#places.of(event)
    // While tool call 0 is open, a delta for item 1 is queued here and keeps its order among the
    // events of item 1. An event without an index is never held back.
    if (index !== undefined && this.#isWaitingFor(index)) {
      const waiting = this.#deferred.get(index)
      if (waiting) waiting.push(event)
      else this.#deferred.set(index, [event])
      return
    }
    this.#dispatch(event, type, index ?? 0, out)
    // The event just handled may have completed the tool call that the others waited for.
    if (this.#deferred.size) this.#drainDeferred(out, false)
  }

  /** Item by item, until a tool call is open again that isn't whole yet. */
  #drainDeferred(out: JsonObject[], force: boolean): void {
    for (const [index, events] of this.#deferred) {
      // Checked once per item, because the events of one item never wait for the tool call that
      // this same item opens. Items after it stay queued and keep their order.
      if (!force && this.#isWaitingFor(index)) return
      this.#deferred.delete(index)
      for (const event of events) this.#dispatch(event, event.type, index, out)
    }
  }

  /** The stream ended. Without a closing event the answer is broken off, which is an error and no end. */
  finish(message = 'the upstream ended the stream before the response was complete'): JsonObject[] {
    const out: JsonObject[] = []
    if (!this.finished) this.fail('api_error', message, out)
    return out
  }

  fail(type: string, message: string, out: JsonObject[]): void {
    // Text and thinking get their regular stop before the error, while an open tool call is left
    // without one.
    const open = this.#openBlock()
    // A closed tool call would run with half of its arguments.
    if (open && open.kind !== 'function_call') this.#close(open, out)
    this.finished = true
    this.#deferred.clear()
    out.push({ type: 'error', error: { type, message } })
  }

  #openBlock = () => (this.openOutputIndex === undefined ? undefined : this.blocks.get(this.openOutputIndex))

  #isWaitingFor(index: number): boolean {
    const open = this.#openBlock()
    // Only an unfinished tool call makes others wait. Text and thinking can be interrupted, since
    // a later delta opens a new block for the same item.
    return open?.kind === 'function_call' && !open.done && index !== this.openOutputIndex
  }

  #dispatch(event: JsonObject, type: unknown, index: number, out: JsonObject[]): void {
    switch (type) {
      case 'response.created':
      case 'response.in_progress':
        this.#start(event.response, out)
        break
      case 'response.output_item.added':
        this.#addItem(index, event.item, out)
        break
      case 'response.output_text.delta':
      case 'response.refusal.delta':
        this.#addText(index, event.delta, out)
        break
      case 'response.reasoning_summary_part.added':
        this.#separateThinking(index)
        break
      case 'response.reasoning_summary_text.delta':
      case 'response.reasoning_text.delta':
        this.#addThinking(index, event.delta, out)
        break
      case 'response.function_call_arguments.delta':
        this.#addArguments(this.blocks.get(index), event.delta, out)
        break
      case 'response.output_item.done':
        this.#finishItem(index, event.item, out)
        break
      case 'response.completed':
      case 'response.incomplete':
        this.#onCompleted(isObject(event.response) ? event.response : {}, type, out)
        break
      case 'response.failed':
      case 'error':
      case undefined:
        // An event without a type counts as a failure only when it carries an error object;
        // otherwise it is ignored like an unknown type.
        if (type !== undefined || isObject(event.error)) this.fail(...streamFailure(event), out)
    }
  }

  #start(response: unknown, out: JsonObject[]): void {
    // Several steps call this first, so message_start goes out once and before any block, even if
    // the upstream never sent response.created.
    if (this.messageStarted) return
    this.messageStarted = true
    const { id, model } = isObject(response) ? response : ({} as JsonObject)
    if (!this.modelPinned) this.model = textOr(model, this.model)
    const message = {
      id: textOr(id, `msg_${Date.now()}`),
      type: 'message',
      role: 'assistant',
      model: this.model,
      content: [],
      stop_reason: null,
      stop_sequence: null,
      usage: this.#usage({}),
    }
    out.push({ type: 'message_start', message })
  }

  #addItem(index: number, item: unknown, out: JsonObject[]): void {
    this.#start(undefined, out)
    const kind = isObject(item) ? KINDS[String(item.type)] : undefined
    // An index that is already known keeps its block. That lets #finishItem call this for every
    // item, including those that were never announced.
    if (!isObject(item) || !kind || this.blocks.has(index)) return
    const block = this.#remember(index, kind)
    // A tool call opens at once, as its id and name are known. Message and thinking blocks wait
    // for content, so an empty item leaves no empty block behind.
    if (kind !== 'function_call') return
    this.hasToolUse = true
    this.#open(index, block, out, (blockIndex) => ({
      type: 'tool_use',
      id: textOr(item.call_id, textOr(item.id, `call_${blockIndex}`)),
      name: this.#toolName(textOr(item.name, '')),
      input: {},
    }))
  }

  #remember(index: number, kind: Block['kind']): Block {
    const block = { kind, blockIndex: -1, opened: false, pending: '', argsSent: 0, hasOutput: false, done: false }
    this.blocks.set(index, block)
    return block
  }

  #open(index: number, block: Block, out: JsonObject[], content: (blockIndex: number) => JsonObject): void {
    this.#start(undefined, out)
    const other = this.#openBlock()
    // Blocks must not overlap, so the stop of the old one has to go out before the new start.
    if (other) this.#close(other, out)
    // An item that is opened again gets a fresh index. If thinking has index 0 and text then takes
    // 1, further thinking goes on as 2.
    block.blockIndex = this.nextBlockIndex++
    block.opened = true
    this.openOutputIndex = index
    const data = { type: 'content_block_start', index: block.blockIndex, content_block: content(block.blockIndex) }
    out.push(data)
  }

  #delta(block: Block, delta: JsonObject, out: JsonObject[]): void {
    block.hasOutput = true
    out.push({ type: 'content_block_delta', index: block.blockIndex, delta })
  }

  #close(block: Block, out: JsonObject[]): void {
    if (!block.opened) return
    block.opened = false
    // Cleared together with opened, otherwise #openBlock would go on returning a closed block.
    this.openOutputIndex = undefined
    out.push({ type: 'content_block_stop', index: block.blockIndex })
  }

  #addText(index: number, delta: unknown, out: JsonObject[]): void {
    if (!isText(delta)) return
    const block = this.blocks.get(index) ?? this.#remember(index, 'message')
    if (block.kind !== 'message') return
    block.pending += delta
    // Models like to begin with blank lines; a block of nothing else would be refused in the next request.
    if (!block.opened && !block.pending.trim()) return
    // What was held back goes out with the first visible text: "\n\n" followed by "Hi" becomes one
    // delta "\n\nHi".
    if (!block.opened) this.#open(index, block, out, () => ({ type: 'text', text: '' }))
    const text = block.pending
    block.pending = ''
    this.#delta(block, { type: 'text_delta', text }, out)
  }

  #separateThinking(index: number): void {
    const block = this.blocks.get(index)
    // The blank line waits for the next delta, so a part that stays empty leaves no trailing gap.
    // Assigning instead of appending keeps it to one gap when several parts begin in a row.
    if (block?.kind === 'thinking' && block.hasOutput) block.pending = '\n\n'
  }

  #addThinking(index: number, delta: unknown, out: JsonObject[]): void {
    if (!isText(delta)) return
    const block = this.blocks.get(index) ?? this.#remember(index, 'thinking')
    if (block.kind !== 'thinking') return
    if (!block.opened) this.#openThinking(index, block, out)
    const thinking = block.pending + delta
    block.pending = ''
    this.#delta(block, { type: 'thinking_delta', thinking }, out)
  }

  #openThinking(index: number, block: Block, out: JsonObject[]): void {
    this.#open(index, block, out, () => ({ type: 'thinking', thinking: '', signature: '' }))
  }

  #addArguments(block: Block | undefined, delta: unknown, out: JsonObject[]): void {
    if (!isText(delta) || block?.kind !== 'function_call' || !block.opened) return
    block.argsSent += delta.length
    this.#delta(block, { type: 'input_json_delta', partial_json: delta }, out)
  }

  #finishItem(index: number, item: unknown, out: JsonObject[]): void {
    this.#addItem(index, item, out)
    // Read before the checks below, because items that have no block of their own may be handed to
    // the sources too.
    if (isObject(item)) this.#sources?.read(item)
    const block = this.blocks.get(index)
    if (!block || block.done || !isObject(item)) return
    // Some services send an item only when it is whole.
    if (block.kind === 'function_call' && isText(item.arguments)) {
      // If '{"a":' was streamed and the whole is '{"a":1}', argsSent is 5 and only '1}' is sent.
      // With nothing streamed, the whole text goes out.
      this.#addArguments(block, item.arguments.slice(block.argsSent), out)
    } else if (block.kind === 'message' && !block.hasOutput && !block.pending) {
      // The full text is used only if no delta came; otherwise it would be repeated. Blank text
      // that still waits counts as received.
      for (const part of objectsOf(item.content)) this.#addText(index, part.text ?? part.refusal, out)
    } else if (block.kind === 'thinking') {
      if (!block.hasOutput)
        this.#addThinking(
          index,
          objectsOf(item.summary)
            .map((part) => part.text)
            .join('\n\n'),
          out,
        )
      // The signature has to follow the thinking and precede the stop of its block.
      this.#sign(index, block, item.encrypted_content, out)
    }
    block.done = true
    this.#close(block, out)
  }

  #sign(index: number, block: Block, encryptedContent: unknown, out: JsonObject[]): void {
    if (!isText(encryptedContent)) return
    // Reasoning without a visible summary still gets a block with empty thinking, since the
    // signature needs one to travel in. The same happens when another item closed the block in the
    // meantime.
    if (!block.opened) this.#openThinking(index, block, out)
    const signature = signReasoning(this.signaturePrefix, encryptedContent)
    this.#delta(block, { type: 'signature_delta', signature }, out)
  }

  #onCompleted(response: JsonObject, type: unknown, out: JsonObject[]): void {
    this.#start(response, out)
    // Nothing more will come to complete an open tool call, so the waiting events are played out
    // regardless.
    this.#drainDeferred(out, true)
    // Without any block so far, the items are taken from the closing event itself. This must
    // follow the replay above, which may still create blocks.
    if (!this.blocks.size) {
      for (const [index, item] of objectsOf(response.output).entries()) this.#finishItem(index, item, out)
    }
    const open = this.#openBlock()
    if (open) this.#close(open, out)
    this.#nameSources(response, out)
    const delta = { stop_reason: this.#stopReason(response, type), stop_sequence: null }
    const usage = this.#usage(isObject(response.usage) ? response.usage : {})
    out.push({ type: 'message_delta', delta, usage })
    out.push({ type: 'message_stop' })
    this.finished = true
  }

  #nameSources(response: JsonObject, out: JsonObject[]): void {
    for (const item of objectsOf(response.output)) this.#sources?.read(item)
    for (const { block, delta } of this.#sources?.blocks() ?? []) {
      // Continues the numbering of the answer's own blocks, the last of which has been closed by
      // now.
      const index = this.nextBlockIndex++
      out.push({ type: 'content_block_start', index, content_block: block })
      if (delta) out.push({ type: 'content_block_delta', index, delta })
      out.push({ type: 'content_block_stop', index })
    }
  }

  #stopReason(response: JsonObject, type: unknown): string {
    const details = isObject(response.incomplete_details) ? response.incomplete_details : {}
    // Tested first, because a filtered answer is usually incomplete as well and would otherwise be
    // reported as max_tokens.
    if (details.reason === 'content_filter') return 'refusal'
    if (type === 'response.incomplete' || response.status === 'incomplete') return 'max_tokens'
    // Reached only by complete answers; one that was cut off reports max_tokens even if it holds a
    // tool call.
    return this.hasToolUse ? 'tool_use' : 'end_turn'
  }

  /** The Responses API counts cached tokens among the input, the Messages API beside it. */
  #usage(usage: JsonObject): JsonObject {
    const details = isObject(usage.input_tokens_details) ? usage.input_tokens_details : {}
    // Grok on Azure reads more from its cache than there was.
    const read = Math.min(numberOr(details.cached_tokens, 0), numberOr(usage.input_tokens, 0))
    const written = numberOr(details.cache_write_tokens, 0)
    // With 1000 input tokens, 600 of them cached and 100 written, this gives 300, 600 and 100. If
    // 1200 are reported as cached, read is capped at 1000 and the input ends at 0 instead of
    // below.
    return {
      input_tokens: Math.max(0, numberOr(usage.input_tokens, 0) - read - written),
      output_tokens: numberOr(usage.output_tokens, 0),
      cache_read_input_tokens: read,
      cache_creation_input_tokens: written,
      ...(this.serviceTier ? { service_tier: this.serviceTier } : {}),
    }
  }
}
