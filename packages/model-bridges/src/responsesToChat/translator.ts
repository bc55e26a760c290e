/*
 * Drives one answer from its first chunk to its closing event. push spreads the parts of a chunk
 * over the reasoning items, the message and the tool calls, which share one ResponseOutput, and
 * then hands out the events gathered there. Plain content passes through InlineThinking first,
 * which splits it into reasoning and visible text. The answer is closed by end, complete or fail;
 * from then on terminal is set and further calls give no events. markTerminal has to come before
 * end, which uses the mark to tell a finished answer from a broken one.
 */
import { isObject, isText, objectsOf, textOr } from '../shared/json'
import { ResponseOutput } from '../shared/responseOutput'
import type { JsonObject } from '../types'
import { failureCode } from './failures'
import { InlineThinking } from './inlineThinking'
import { addReasoningDetail, packKeepsake } from './keepsakes'
import { annotationsFrom, MessageItem } from './messageItem'
import { ReasoningItems } from './reasoningItems'
import { ToolCallItems } from './toolCallItems'
import type { ToolContext } from './tools'
import { mapChatUsage } from './usage'

export interface TranslatorOptions {
  readonly responseId: string
  /** The model the agent asked for. */
  readonly model: string
  readonly toolContext: ToolContext
  /**
   * On unless it is false: leaving it out also splits thinking from the content.
   */
  readonly inlineReasoning?: boolean
  /** The ids of the calls that the conversation has already. */
  readonly usedCallIds?: ReadonlySet<string>
  /** Who answers: what it wants back with the answer goes to nobody else. */
  readonly upstream?: string
  /** The agent gives back only reasoning that is signed. */
  readonly signsReasoning?: boolean
  /** The upstream is one of our own adapters, whose chunks may carry a history for the agent to keep. */
  readonly acceptsEncryptedReasoning?: boolean
  /**
   * Milliseconds, as Date.now gives them, which is the default.
   */
  readonly now?: () => number
}

/** Turns the chunks of one Chat Completions answer into the events of a Responses answer. */
export class ChatSseTranslator {
  /** No more output. */
  terminal = false
  /**
   * The last finish reason seen. It doesn't close the answer by itself, so chunks that follow it,
   * such as one with the usage, are still read until end.
   */
  pendingFinishReason: string | undefined
  readonly #options: TranslatorOptions
  readonly #output: ResponseOutput
  readonly #reasoning: ReasoningItems
  readonly #message: MessageItem
  readonly #calls: ToolCallItems
  readonly #inline: InlineThinking
  #isStarted = false
  #isMarkedDone = false
  #model = ''
  #usage: JsonObject | undefined
  readonly #details: JsonObject[] = []

  constructor(options: TranslatorOptions) {
    this.#options = options
    this.#output = new ResponseOutput(options.responseId)
    this.#reasoning = new ReasoningItems(this.#output, options.signsReasoning === true)
    this.#message = new MessageItem(this.#output)
    this.#calls = new ToolCallItems(this.#output, options.toolContext, options.usedCallIds ?? new Set())
    this.#inline = new InlineThinking(options.inlineReasoning !== false)
  }

  push(chunk: unknown): JsonObject[] {
    if (this.terminal || !isObject(chunk)) return []
    // The first name that isn't empty stays. It has to be set before #start, whose events already
    // carry the model.
    this.#model ||= textOr(chunk.model, '')
    this.#start()
    // A later count replaces the earlier one as a whole, and a chunk without usage leaves it as it
    // was.
    this.#usage = mapChatUsage(chunk.usage) ?? this.#usage
    // Other choices are ignored, as a Responses answer has room for one. A chunk without choices
    // can still bring usage.
    const choice = objectsOf(chunk.choices).find(({ index }) => index === undefined || index === 0)
    // Services that answer a stream request in one piece send a message instead of deltas.
    const delta = choice && [choice.delta, choice.message].find(isObject)
    if (delta) this.#addDelta(delta)
    if (isText(choice?.finish_reason)) {
      this.pendingFinishReason = choice.finish_reason
      this.#calls.announceAll(false)
    }
    return this.#output.takeEvents()
  }

  /** The "[DONE]" frame has come. */
  markTerminal(): void {
    this.#isMarkedDone = true
  }

  /** The stream has ended. Without a finish reason or the closing mark the answer broke off, and that is an error. */
  end(): JsonObject[] {
    if (this.terminal) return []
    if (this.pendingFinishReason === 'error') return this.fail('the upstream ended its answer with an error')
    // The closing mark alone is enough only if no tool call is broken. With a finish reason
    // neither the mark nor the calls are checked here.
    if (!this.pendingFinishReason && (!this.#isMarkedDone || this.#calls.hasBrokenCall())) {
      return this.fail('the upstream ended the stream before the answer was complete')
    }
    return this.complete(this.pendingFinishReason)
  }

  complete(finishReason: string | undefined): JsonObject[] {
    if (this.terminal) return []
    this.#start()
    this.terminal = true
    // Held-back text may turn out to be reasoning or message text, so it has to come out before
    // the reasoning closes and the message finishes.
    this.#flushInline()
    this.#reasoning.close()
    this.#calls.announceAll(true)
    const reason = incompleteReason(finishReason)
    const message = {
      outputIndex: this.#message.outputIndex,
      finish: () => this.#message.finish(reason ? 'incomplete' : 'completed'),
    }
    const open = [message, ...this.#calls.finishers(reason !== undefined)]
    // Items finish in the order of their places in the output: with the message at 1 and calls at
    // 0 and 2, the order is call, message, call.
    for (const { finish } of open.sort((a, b) => a.outputIndex - b.outputIndex)) finish()
    if (reason) this.#end('incomplete', { incomplete_details: { reason } })
    else {
      // What the upstream wants back is packed only for a completed answer. It has to be added
      // before #end, which reads the output list for the closing event.
      const extraContent = Object.fromEntries(this.#calls.extraContent)
      const kept = packKeepsake({ extraContent, reasoningDetails: this.#details }, this.#options.upstream ?? '')
      if (kept) this.#reasoning.addEncrypted(kept)
      this.#end('completed')
    }
    return this.#output.takeEvents()
  }

  /** What is open stays open: an item that is reported as done would be used. */
  fail(message: string, code = failureCode({ message })): JsonObject[] {
    if (this.terminal) return []
    // A failure before the first chunk still opens the response, so the failed event doesn't stand
    // alone.
    this.#start()
    this.terminal = true
    this.#end('failed', { error: { code, message } })
    return this.#output.takeEvents()
  }

  #addDelta(delta: JsonObject): void {
    // Services differ in the name of this field. Taking the first that has text keeps a chunk that
    // fills two of them from being counted twice.
    const reasoning = [delta.reasoning_content, delta.reasoning, delta.reasoning_text].find(isText)
    if (reasoning) this.#addReasoning(reasoning)
    for (const piece of objectsOf(delta.reasoning_details)) addReasoningDetail(this.#details, piece)
    if (isText(delta.content)) this.#addContent(delta.content)
    else for (const part of objectsOf(delta.content)) this.#addContentPart(part)
    if (isText(delta.refusal)) {
      // Held-back text and open reasoning belong before the refusal, so they are settled first.
      this.#beginVisible()
      this.#message.addRefusal(delta.refusal)
    }
    if (delta.annotations) this.#message.annotate(annotationsFrom(delta.annotations))
    if (delta.tool_calls) {
      const calls = objectsOf(delta.tool_calls)
      // An empty list of calls must not close the reasoning, which may go on in the next chunk.
      if (calls.length) this.#beginVisible()
      for (const call of calls) this.#calls.add(call)
    }
    if (this.#options.acceptsEncryptedReasoning && isText(delta.encrypted_reasoning)) {
      // Text held back so far came before this piece and has to keep its place.
      this.#flushInline()
      this.#reasoning.addEncrypted(delta.encrypted_reasoning)
    }
  }

  #addContentPart(part: JsonObject): void {
    if (part.type === 'thinking') {
      // The thinking is either one string or a list of objects with a text each; entries without
      // text are skipped.
      const thinking = isText(part.thinking) ? [part.thinking] : objectsOf(part.thinking).map(({ text }) => text)
      for (const text of thinking.filter(isText)) this.#addReasoning(text)
    } else if (isText(part.text)) this.#addContent(part.text)
  }

  #addReasoning(text: string): void {
    // Reasoning from a field of its own doesn't pass the splitter, so without the flush it would
    // overtake content that came earlier.
    this.#flushInline()
    this.#reasoning.add(text)
  }

  #addContent(text: string): void {
    // The splitter may keep back part of the text; #flushInline gets it out at the next boundary.
    for (const piece of this.#inline.push(text)) this.#addPiece(piece)
  }

  #addPiece({ kind, text }: { kind: 'reasoning' | 'text'; text: string }): void {
    if (kind === 'reasoning') {
      this.#reasoning.add(text)
    } else {
      // Visible text ends the reasoning that is open, so the two don't run on side by side.
      this.#reasoning.close()
      this.#message.addText(text)
    }
  }

  #beginVisible(): void {
    this.#flushInline()
    this.#reasoning.close()
  }

  #flushInline(): void {
    for (const piece of this.#inline.flushInlineThinkAtBoundary()) this.#addPiece(piece)
  }

  #start(): void {
    if (this.#isStarted) return
    this.#isStarted = true
    const response = this.#responseObject('in_progress')
    this.#output.emit('response.created', { response })
    this.#output.emit('response.in_progress', { response })
  }

  #end(status: 'completed' | 'incomplete' | 'failed', extra: JsonObject = {}): void {
    // The extra fields come last, so they add to the response object or override it.
    this.#output.emit(`response.${status}`, { response: { ...this.#responseObject(status), ...extra } })
  }

  #responseObject(status: string): JsonObject {
    // The model the upstream reported goes before the one that was asked for. The time is cut to
    // whole seconds: 1700000000999 becomes 1700000000.
    const { responseId, model, now = Date.now } = this.#options
    return {
      id: responseId,
      object: 'response',
      created_at: Math.floor(now() / 1000),
      status,
      model: this.#model || model,
      output: this.#output.sortedItems(),
      ...(this.#usage ? { usage: this.#usage } : {}),
    }
  }
}

function incompleteReason(finishReason: string | undefined): string | undefined {
  // A reason here makes the answer incomplete. Others, such as "stop" or "tool_calls", and a
  // missing one give undefined, and complete then reports the answer as completed.
  if (finishReason === 'length') return 'max_output_tokens'
  return finishReason === 'content_filter' ? 'content_filter' : undefined
}
