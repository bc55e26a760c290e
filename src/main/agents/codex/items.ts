import type { AgentMeta } from '@marnu/maker-shared/agentEvents'
import type { Emit } from '../shared/emit'
import type { CodexItem } from './appServer/protocol'
import { type DescribedCall, describeCall, describeResult } from './toolCalls'

/** Whose work an item is: the conversation's own, or that of the subagent which this call began. */
export type Scope = string | undefined

interface OpenItem {
  readonly scope: Scope
  readonly startedAt: number
  readonly type: string
  text: string
}

/** Turns the steps of Codex's turns into records. Texts are streamed piece by piece and then confirmed as a whole. */
export class CodexItems {
  readonly #emit: Emit
  readonly #now: () => number
  readonly #open = new Map<string, OpenItem>()

  constructor(emit: Emit, now: () => number = Date.now) {
    this.#emit = emit
    this.#now = now
  }

  /** A tool of the conversation itself runs. */
  get hasOpenTools(): boolean {
    return [...this.#open.values()].some(({ scope, type }) => !scope && !TEXTS.has(type))
  }

  start(item: CodexItem, scope: Scope): void {
    if (this.#open.has(item.id)) return
    const call = describeCall(item)
    if (!call && !TEXTS.has(item.type)) return
    this.#open.set(item.id, { scope, startedAt: this.#now(), type: item.type, text: '' })
    if (call) this.#emitCall(item, call, scope)
  }

  textDelta(itemId: string, delta: string): void {
    const open = this.#open.get(itemId)
    if (!open || !delta) return
    open.text += delta
    const meta = metaOf(open.scope)
    if (open.type === 'reasoning') this.#emit('thinking', { stage: 'delta', blockId: itemId, text: delta }, meta)
    else this.#emit('text', { text: delta, isFinal: false, agentMessageId: itemId }, meta)
  }

  /** Between two parts of a summary stands a blank line. */
  nextReasoningPart(itemId: string): void {
    if (this.#open.get(itemId)?.text) this.textDelta(itemId, PARAGRAPH)
  }

  complete(item: CodexItem, scope: Scope): void {
    const open = this.#open.get(item.id)
    this.#open.delete(item.id)
    if (item.type === 'agentMessage') this.#finishText(item, scope)
    else if (item.type === 'reasoning') this.#finishThinking(item, scope, open)
    else this.#finishCall(item, scope, open !== undefined)
  }

  #finishText({ id, text = '', phase }: CodexItem, scope: Scope): void {
    if (!text) return
    const data = { text, isFinal: true, isFullText: true, agentMessageId: id, ...(phase && { phase }) }
    this.#emit('text', data, metaOf(scope))
  }

  #finishThinking({ id, summary = [], content }: CodexItem, scope: Scope, open: OpenItem | undefined): void {
    const said = summary.length ? summary : Array.isArray(content) ? content : []
    const text = said.join(PARAGRAPH)
    // Some models only show that they think.
    if (!text) return
    const durationMs = this.#now() - (open?.startedAt ?? this.#now())
    this.#emit('thinking', { stage: 'final', blockId: id, text, durationMs }, metaOf(scope))
  }

  #finishCall(item: CodexItem, scope: Scope, isTold: boolean): void {
    const result = describeResult(item)
    if (!result) return
    if (!isTold || item.type === 'fileChange' || item.type === 'webSearch') {
      const call = describeCall(item)
      if (call) this.#emitCall(item, call, scope)
    }
    const meta = metaOf(scope)
    const { image, fullText, isError, summary } = result
    if (image) this.#emit('image', { ...image, toolUseId: item.id }, meta)
    this.#emit('tool_result_full', { toolUseId: item.id, fullText, isError }, meta)
    this.#emit('tool_result', { summary, toolUseIds: [item.id] }, meta)
  }

  #emitCall({ id }: CodexItem, call: DescribedCall, scope: Scope): void {
    this.#emit('tool_use', { toolUseId: id, ...call }, metaOf(scope))
  }

  /** Closes what the turn left open. Subagents go on, unless the whole process has ended. */
  finish(until: 'turn' | 'process'): void {
    for (const [id, { scope, type, text }] of [...this.#open]) {
      if (scope && until === 'turn') continue
      this.#open.delete(id)
      if (type === 'agentMessage') this.#finishText({ type, id, text }, scope)
      else if (type !== 'reasoning') this.#emit('tool_result', { summary: '', toolUseIds: [id] }, metaOf(scope))
    }
  }
}

const TEXTS: ReadonlySet<string> = new Set(['agentMessage', 'reasoning'])
const PARAGRAPH = '\n\n'

const metaOf = (scope: Scope): AgentMeta | undefined => (scope ? { parentToolUseId: scope } : undefined)
