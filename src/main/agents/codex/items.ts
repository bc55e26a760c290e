import type { AgentMeta } from '@marnu/maker-shared/agentEvents'
import { endOfWholeCitations, showCodexCitations } from '@marnu/maker-shared/codexCitations'
import { steadyNow } from '../../foundation/clock'
import type { Emit } from '../shared/emit'
import { LastThought } from '../shared/lastThought'
import type { CodexItem } from './appServer/protocol'
import { type DescribedCall, describeCall, describeResult } from './toolCalls'

/** Whose work an item is: the conversation's own, or that of the subagent which this call began. */
export type Scope = string | undefined

export interface CodexItemsOptions {
  readonly emit: Emit
  /** Reports what goes on beside the turns. */
  readonly emitBeside: Emit
  /** The turn is over, and its command still runs. */
  readonly onLeftRunning: (command: CodexItem) => void
  readonly now?: () => number
}

interface OpenItem {
  readonly item: CodexItem
  readonly scope: Scope
  readonly startedAt: number
  text: string
  /** The end of the text while it may be half a mark. */
  held: string
  isLeftRunning: boolean
  /** The model broke off in the middle of it, and is asked again. */
  isBrokenOff: boolean
  /** Where the text stands: what is said anew takes the place of what broke off. */
  readonly shownId: string
  /** What was thought there before the answer broke off. */
  readonly before: string
  /** Its first words replace what stands there. */
  replaces: boolean
}

/** Turns the steps of Codex's turns into records. Texts are streamed piece by piece and then confirmed as a whole. */
export class CodexItems {
  readonly #options: CodexItemsOptions
  readonly #now: () => number
  readonly #open = new Map<string, OpenItem>()
  readonly #lastThought = new LastThought()

  constructor(options: CodexItemsOptions) {
    this.#options = options
    this.#now = options.now ?? steadyNow
  }

  /** A tool runs for which the turn waits. */
  get hasOpenTools(): boolean {
    return [...this.#open.values()].some(
      ({ item, scope, isLeftRunning }) => !scope && !isLeftRunning && !TEXTS.has(item.type),
    )
  }

  start(item: CodexItem, scope: Scope): void {
    if (this.#open.has(item.id)) return
    const call = describeCall(item)
    if (!call && !TEXTS.has(item.type)) return
    const brokenOff = !scope && TEXTS.has(item.type) ? this.#takeBrokenOff(item.type) : undefined
    if (call && !scope) this.#lastThought.forget()
    this.#open.set(item.id, {
      item,
      scope,
      startedAt: this.#now(),
      text: '',
      held: '',
      isLeftRunning: false,
      isBrokenOff: false,
      shownId: brokenOff?.id ?? item.id,
      before: brokenOff?.text ?? '',
      replaces: brokenOff !== undefined,
    })
    if (call) this.#emitCall(item, call, scope)
  }

  textDelta(itemId: string, delta: string): void {
    const open = this.#open.get(itemId)
    if (!open || !delta) return
    open.text += delta
    const { item, scope } = open
    const emit = this.#emitFor(scope)
    if (item.type === 'reasoning') {
      // What is thought anew shows once it is whole: until then the earlier try stands there.
      if (!open.replaces) emit('thinking', { stage: 'delta', blockId: open.shownId, text: delta }, metaOf(scope))
    } else {
      const held = open.held + delta
      const end = endOfWholeCitations(held)
      open.held = held.slice(end)
      const text = showCodexCitations(held.slice(0, end))
      if (!text) return
      const whole = open.replaces && { isFullText: true }
      open.replaces = false
      emit('text', { text, isFinal: false, agentMessageId: open.shownId, ...whole }, metaOf(scope))
    }
  }

  /** What the model was just saying is said anew, unless it can't be reached any more. */
  noteRetry(): void {
    for (const open of this.#open.values()) {
      if (!open.scope && TEXTS.has(open.item.type)) open.isBrokenOff = true
    }
    this.#lastThought.noteRetry()
  }

  #takeBrokenOff(type: string): { readonly id: string; readonly text: string } | undefined {
    const [id, open] = [...this.#open].find(([, { isBrokenOff, item }]) => isBrokenOff && item.type === type) ?? []
    if (id !== undefined) this.#open.delete(id)
    if (open) return { id: open.shownId, text: open.before }
    return type === 'reasoning' ? this.#lastThought.brokenOff : undefined
  }

  /** Between two parts of a summary stands a blank line. */
  nextReasoningPart(itemId: string): void {
    if (this.#open.get(itemId)?.text) this.textDelta(itemId, PARAGRAPH)
  }

  /** `wasStopped`: a command that the user has ended. */
  complete(item: CodexItem, scope: Scope, wasStopped = false): void {
    const open = this.#open.get(item.id)
    this.#open.delete(item.id)
    if (item.type === 'agentMessage') this.#finishText(item, scope, open)
    else if (item.type === 'reasoning') this.#finishThinking(item, scope, open)
    else this.#finishCall(item, scope, open, wasStopped)
  }

  #finishText({ id, text: written = '', phase }: CodexItem, scope: Scope, open?: OpenItem): void {
    if (!scope) this.#lastThought.forget()
    if (!written) return
    const text = showCodexCitations(written)
    const agentMessageId = open?.shownId ?? id
    const data = { text, isFinal: true, isFullText: true, agentMessageId, ...(phase && { phase }) }
    this.#emitFor(scope)('text', data, { ...metaOf(scope), uuid: id })
  }

  #finishThinking({ id, summary = [], content }: CodexItem, scope: Scope, open: OpenItem | undefined): void {
    const said = summary.length ? summary : Array.isArray(content) ? content : []
    // Some models only show that they think.
    if (!said.join('')) return
    const text = [...(open?.before ? [open.before] : []), ...said].join(PARAGRAPH)
    if (!scope) this.#lastThought.note({ id: open?.shownId ?? id, text })
    const durationMs = this.#now() - (open?.startedAt ?? this.#now())
    this.#emitFor(scope)('thinking', { stage: 'final', blockId: open?.shownId ?? id, text, durationMs }, metaOf(scope))
  }

  #finishCall(item: CodexItem, scope: Scope, open: OpenItem | undefined, wasStopped: boolean): void {
    const result = describeResult(item, wasStopped)
    if (!result) return
    // Only now the whole call is known.
    const call = open && !LATE_CALLS.has(item.type) ? undefined : describeCall(item)
    if (call) this.#emitCall(item, call, scope)
    const emit = this.#emitFor(scope, open?.isLeftRunning)
    const meta = metaOf(scope)
    const { images = [], fullText, isError, summary } = result
    // What the user has had made stands in the conversation itself. What a tool looks at belongs to its call.
    const place = item.type === 'imageGeneration' ? {} : { toolUseId: item.id }
    for (const image of images) emit('image', { ...image, ...place }, meta)
    emit('tool_result_full', { toolUseId: item.id, fullText, isError }, meta)
    emit('tool_result', { summary, toolUseIds: [item.id] }, meta)
  }

  #emitCall({ id }: CodexItem, call: DescribedCall, scope: Scope): void {
    this.#emitFor(scope)('tool_use', { toolUseId: id, ...call }, metaOf(scope))
  }

  #emitFor(scope: Scope, isLeftRunning = false): Emit {
    return scope || isLeftRunning ? this.#options.emitBeside : this.#options.emit
  }

  /** Closes what the turn left open. Subagents and commands go on, unless the whole process has ended. */
  finish(until: 'turn' | 'process'): void {
    this.#lastThought.forget()
    for (const [id, open] of [...this.#open]) {
      const { item, scope, text, isLeftRunning } = open
      if (until === 'turn' && (scope || isLeftRunning)) continue
      if (until === 'turn' && item.type === 'commandExecution') {
        open.isLeftRunning = true
        const summary = 'It runs on in the background.'
        this.#options.emit('tool_result', { summary, toolUseIds: [id], runOn: true })
        this.#options.onLeftRunning(item)
        continue
      }
      this.#open.delete(id)
      if (item.type === 'agentMessage') this.#finishText({ ...item, text }, scope, open)
      else if (item.type !== 'reasoning') {
        this.#emitFor(scope, isLeftRunning)('tool_result', { summary: '', toolUseIds: [id] }, metaOf(scope))
      }
    }
  }
}

const TEXTS: ReadonlySet<string> = new Set(['agentMessage', 'reasoning'])
const LATE_CALLS: ReadonlySet<string> = new Set(['fileChange', 'webSearch'])
const PARAGRAPH = '\n\n'

const metaOf = (scope: Scope): AgentMeta | undefined => (scope ? { parentToolUseId: scope } : undefined)
