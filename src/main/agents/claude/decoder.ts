import type { AgentMeta } from '@marnu/maker-shared/agentEvents'
import { isRecord } from '@marnu/maker-shared/records'
import { steadyNow } from '../../foundation/clock'
import type { Emit } from '../shared/emit'
import { LastThought } from '../shared/lastThought'
import type { ClaudeBlock, ClaudeMessage, ClaudeStreamEvent } from './protocol'
import { extractAssistantMeta, readFilePatch, readToolResultText, summarizeToolResult } from './records'

interface OpenText {
  readonly id: string
  text: string
  /** The stream began anew: its next piece replaces what was shown. */
  isRestarted: boolean
}

interface OpenThinking {
  readonly id: string
  readonly startedAt: number
  /** What was thought in the same place before the answer broke off. */
  readonly before: string
  isRestarted: boolean
}

/**
 * Turns what Claude Code says and does into records. Text is streamed piece by piece and then confirmed as a whole. When
 * a stream breaks off and the request is sent again, the new answer takes the place of the old one.
 */
export class ClaudeDecoder {
  readonly #emit: Emit
  readonly #now: () => number
  #messageId = ''
  #text: OpenText | undefined
  #thinking: OpenThinking | undefined
  readonly #lastThought = new LastThought()
  /** Tools without a result, with the subagent call that they belong to. */
  readonly #openTools = new Map<string, { readonly name: string; readonly parent: string | undefined }>()

  constructor(emit: Emit, now: () => number = steadyNow) {
    this.#emit = emit
    this.#now = now
  }

  streamEvent(event: ClaudeStreamEvent): void {
    const { type, index = 0, content_block: block, delta } = event
    if (type === 'message_start') {
      this.#messageId = event.message?.id ?? ''
      if (this.#text) this.#text.isRestarted = true
      if (this.#thinking) this.#thinking.isRestarted = true
      this.#lastThought.noteRetry()
    } else if (type === 'message_delta') {
      this.#lastThought.forget()
    } else if (type === 'content_block_start') {
      const id = `${this.#messageId}:${index}`
      if (block?.type === 'text') this.#text ??= { id, text: '', isRestarted: false }
      if (block?.type === 'thinking') this.#thinking ??= this.#beginThinking(id)
    } else if (type === 'content_block_delta') {
      if (delta?.text) this.#streamText(delta.text)
      if (delta?.thinking) this.#streamThinking(delta.thinking)
    }
  }

  #streamText(piece: string): void {
    const open = this.#text
    if (!open) return
    const replaces = open.isRestarted && open.text !== ''
    open.text = open.isRestarted ? piece : open.text + piece
    open.isRestarted = false
    const data = { text: piece, isFinal: false, agentMessageId: open.id }
    this.#emit('text', replaces ? { ...data, isFullText: true } : data)
  }

  #beginThinking(newId: string): OpenThinking {
    const { brokenOff } = this.#lastThought
    const { id = newId, text: before = '' } = brokenOff ?? {}
    return { id, startedAt: this.#now(), before, isRestarted: brokenOff !== undefined }
  }

  #streamThinking(piece: string): void {
    // A repeated thought is shown when it is complete.
    if (!this.#thinking || this.#thinking.isRestarted) return
    this.#emit('thinking', { stage: 'delta', blockId: this.#thinking.id, text: piece })
  }

  assistant(message: ClaudeMessage): void {
    const { content } = message.message ?? {}
    const blocks = typeof content === 'string' ? [{ type: 'text', text: content }] : (content ?? [])
    const meta = extractAssistantMeta(message)
    for (const [index, block] of blocks.entries()) {
      const id = `${message.uuid ?? message.message?.id ?? ''}:${index}`
      if (block.type === 'text') this.#finishText(block.text ?? '', message, id, meta)
      else if (block.type === 'thinking') this.#finishThinking(block.thinking ?? '', message, id, meta)
      else if (block.type === 'tool_use') this.#startTool(block, message, meta)
    }
  }

  #finishText(text: string, message: ClaudeMessage, newId: string, meta: AgentMeta): void {
    const open = message.parent_tool_use_id ? undefined : this.#text
    if (open) this.#text = undefined
    if (!text && !open?.text) return
    this.#emit('text', { text, isFinal: true, isFullText: true, agentMessageId: open?.id ?? newId }, meta)
  }

  #finishThinking(thought: string, message: ClaudeMessage, newId: string, meta: AgentMeta): void {
    const open = message.parent_tool_use_id ? undefined : this.#thinking
    if (open) this.#thinking = undefined
    // Some models only show that they think.
    if (!thought) return
    const text = open?.before ? `${open.before}\n\n${thought}` : thought
    if (open) this.#lastThought.note({ id: open.id, text })
    const durationMs = message.thinking_duration_ms ?? (open ? this.#now() - open.startedAt : undefined)
    const duration = durationMs === undefined ? {} : { durationMs }
    this.#emit('thinking', { stage: 'final', blockId: open?.id ?? newId, text, ...duration }, meta)
  }

  #startTool({ id, name = '', input }: ClaudeBlock, message: ClaudeMessage, meta: AgentMeta): void {
    if (!id || this.#openTools.has(id)) return
    this.#openTools.set(id, { name, parent: message.parent_tool_use_id ?? undefined })
    this.#emit('tool_use', { toolUseId: id, toolName: name, input: isRecord(input) ? { ...input } : {} }, meta)
  }

  toolResults(message: ClaudeMessage): void {
    const { content } = message.message ?? {}
    if (!Array.isArray(content)) return
    const filePatch = readFilePatch(message.tool_use_result)
    const meta = { ...extractAssistantMeta(message), ...(filePatch && { filePatch }) }
    for (const block of content as readonly ClaudeBlock[]) {
      const result = readToolResultText(block)
      const tool = result && this.#openTools.get(result.toolUseId)
      if (!tool) continue
      this.#openTools.delete(result.toolUseId)
      this.#emitImages(block, result.toolUseId, tool.name, meta)
      this.#emit('tool_result_full', result, meta)
      this.#emit('tool_result', { summary: summarizeToolResult(result), toolUseIds: [result.toolUseId] }, meta)
    }
  }

  /** Pictures that a tool made. Those that were only read lie in the workspace already. */
  #emitImages(block: ClaudeBlock, toolUseId: string, toolName: string, meta: AgentMeta): void {
    if (toolName === 'Read' || !Array.isArray(block.content)) return
    for (const { type, source } of block.content as readonly ClaudeBlock[]) {
      if (type !== 'image' || !source?.data || !source.media_type) continue
      const url = `data:${source.media_type};base64,${source.data}`
      this.#emit('image', { url, mimeType: source.media_type, toolUseId }, meta)
    }
  }

  get hasOpenTools(): boolean {
    return [...this.#openTools.values()].some(({ parent }) => !parent)
  }

  /** Whether a subagent works for a call that the turn still waits for, and not beside it. */
  isAwaited(toolUseId: string): boolean {
    const tool = this.#openTools.get(toolUseId)
    return tool !== undefined && (tool.parent === undefined || this.isAwaited(tool.parent))
  }

  /** Closes what the turn left open. Subagents in the background go on, unless the whole process has ended. */
  finish(scope: 'turn' | 'process'): void {
    const text = this.#text
    this.#text = undefined
    this.#thinking = undefined
    this.#lastThought.forget()
    if (text?.text) this.#emit('text', { text: text.text, isFinal: true, isFullText: true, agentMessageId: text.id })
    for (const [toolUseId, { parent }] of [...this.#openTools]) {
      if (parent && scope === 'turn') continue
      this.#openTools.delete(toolUseId)
      this.#emit('tool_result', { summary: '', toolUseIds: [toolUseId] }, parent ? { parentUuid: parent } : undefined)
    }
  }
}
