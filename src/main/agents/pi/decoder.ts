import { randomUUID } from 'node:crypto'
import type { AgentMeta } from '@marnu/maker-shared/agentEvents'
import { isRecord } from '@marnu/maker-shared/records'
import { InlineThinking, partInlineThinking } from '@marnu/model-bridges/responsesToChat/inlineThinking'
import { steadyNow } from '../../foundation/clock'
import type { Emit } from '../shared/emit'
import { blocksOf, type PiEvent, type PiMessage, type PiStreamEvent, textOfContent } from './protocol'

const MAX_SUMMARY = 200

interface Thought {
  readonly startedAt: number
  readonly durationMs?: number
  /** It has shown something, and more may come. */
  readonly isOpen: boolean
}

/**
 * Turns what pi says and does into records. Text is streamed piece by piece and then confirmed as a whole. The answer to
 * a request that is sent again takes the place of the one that broke off.
 */
export class PiDecoder {
  readonly #emit: Emit
  readonly #now: () => number
  #messageId = ''
  /** The last answer broke off, and nothing has taken its place yet. */
  #isBroken = false
  /** What was streamed of texts that are not confirmed, by their ids. */
  readonly #openTexts = new Map<string, { text: string; isReplaced: boolean }>()
  readonly #thoughts = new Map<string, Thought>()
  /** Some services write their thinking into the text. */
  readonly #textReaders = new Map<string, InlineThinking>()
  readonly #openTools = new Map<string, string>()

  constructor(emit: Emit, now: () => number = steadyNow) {
    this.#emit = emit
    this.#now = now
  }

  get hasOpenTools(): boolean {
    return this.#openTools.size > 0
  }

  messageStart(): void {
    if (!this.#isBroken) this.#messageId = randomUUID()
    this.#isBroken = false
    this.#thoughts.clear()
    this.#textReaders.clear()
    for (const open of this.#openTexts.values()) open.isReplaced = true
  }

  streamEvent({ type, contentIndex = 0, delta = '' }: PiStreamEvent): void {
    const id = this.#blockId(contentIndex)
    if (type === 'text_delta') this.#readText(id, delta)
    else if (type === 'thinking_start') this.#thoughts.set(id, { startedAt: this.#now(), isOpen: false })
    else if (type === 'thinking_delta' && delta) this.#streamThought(id, delta)
    else if (type === 'thinking_end') this.#closeThought(id)
  }

  readonly #blockId = (index: number) => `${this.#messageId}:${index}`

  #streamThought(blockId: string, text: string): void {
    const startedAt = this.#thoughts.get(blockId)?.startedAt ?? this.#now()
    this.#thoughts.set(blockId, { startedAt, durationMs: this.#now() - startedAt, isOpen: true })
    this.#emit('thinking', { stage: 'delta', blockId, text })
  }

  /** Nobody has to wait for the whole answer to see that the thought is complete. */
  #closeThought(blockId: string): void {
    const thought = this.#thoughts.get(blockId)
    if (!thought?.isOpen) return
    this.#thoughts.set(blockId, { ...thought, isOpen: false })
    this.#emit('thinking', { stage: 'final', blockId, text: '', durationMs: thought.durationMs })
  }

  #readText(id: string, piece: string): void {
    const reader = this.#textReaders.get(id) ?? new InlineThinking(true)
    this.#textReaders.set(id, reader)
    for (const { kind, text } of reader.push(piece)) {
      if (kind === 'reasoning') this.#streamThought(thoughtIn(id), text)
      else {
        this.#closeThought(thoughtIn(id))
        this.#streamText(id, text)
      }
    }
  }

  #streamText(agentMessageId: string, piece: string): void {
    if (!piece) return
    const before = this.#openTexts.get(agentMessageId)
    const replaces = before?.isReplaced === true
    this.#openTexts.set(agentMessageId, { text: replaces ? piece : (before?.text ?? '') + piece, isReplaced: false })
    this.#emit('text', { text: piece, isFinal: false, agentMessageId, ...(replaces && { isFullText: true }) })
  }

  messageEnd(message: PiMessage, meta: AgentMeta): void {
    if (message.stopReason === 'error') {
      this.#isBroken = true
      return
    }
    for (const [index, { type, text, thinking }] of blocksOf(message.content).entries()) {
      const id = this.#blockId(index)
      if (type === 'text' && text) {
        const { thought, said } = partInlineThinking(text)
        if (thought) this.#finishThought(thoughtIn(id), thought, meta)
        if (said) this.#finishText(id, said, meta)
      } else if (type === 'thinking' && thinking) this.#finishThought(id, thinking, meta)
    }
    // Of the answer that broke off, more was shown than the new one has.
    for (const id of this.#openTexts.keys()) this.#finishText(id, '', meta)
  }

  #finishThought(blockId: string, text: string, meta: AgentMeta): void {
    const durationMs = this.#thoughts.get(blockId)?.durationMs
    this.#emit('thinking', { stage: 'final', blockId, text, ...(durationMs !== undefined && { durationMs }) }, meta)
  }

  #finishText(agentMessageId: string, text: string, meta?: AgentMeta): void {
    this.#openTexts.delete(agentMessageId)
    this.#emit('text', { text, isFinal: true, isFullText: true, agentMessageId }, meta)
  }

  toolStart({ toolCallId: toolUseId, toolName = '', args }: PiEvent): void {
    if (!toolUseId || this.#openTools.has(toolUseId)) return
    this.#openTools.set(toolUseId, toolName)
    this.#emit('tool_use', { toolUseId, toolName, input: isRecord(args) ? { ...args } : {} })
  }

  toolEnd({ toolCallId: toolUseId, result, isError = false }: PiEvent): void {
    const toolName = toolUseId && this.#openTools.get(toolUseId)
    if (!toolUseId || toolName === undefined) return
    this.#openTools.delete(toolUseId)
    const content = isRecord(result) ? result.content : undefined
    // Pictures that were only read lie in the workspace already.
    for (const { type, data, mimeType } of toolName === 'read' ? [] : blocksOf(content)) {
      if (type === 'image' && data && mimeType) {
        this.#emit('image', { url: `data:${mimeType};base64,${data}`, mimeType, toolUseId })
      }
    }
    const fullText = textOfContent(content)
    this.#emit('tool_result_full', { toolUseId, fullText, isError })
    this.#emit('tool_result', { summary: summarize(fullText), toolUseIds: [toolUseId] })
  }

  /** Closes what the turn left open. */
  finish(): void {
    for (const [id, { text }] of [...this.#openTexts]) this.#finishText(id, text)
    for (const toolUseId of this.#openTools.keys()) this.#emit('tool_result', { summary: '', toolUseIds: [toolUseId] })
    this.#openTools.clear()
    this.#isBroken = false
  }
}

/** The id of the thinking that a text holds. */
const thoughtIn = (textId: string) => `${textId}:thought`

/** The first line that says something. */
function summarize(text: string): string {
  const line = text.match(/\S[^\n]*/)?.[0] ?? ''
  return line.length > MAX_SUMMARY ? `${line.slice(0, MAX_SUMMARY - 1)}…` : line
}
