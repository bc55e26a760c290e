import type { AgentEventData, AgentMeta, AgentTaskUpdate, SessionEvent } from '@marnu/maker-shared/agentEvents'
import type { SessionEventPush } from '@marnu/maker-shared/channels'
import { isRunningTask, parentToolUseIdOf } from '@marnu/maker-shared/subagents'
import { buildTurnUsageDetails, type TurnUsageInput } from '@marnu/maker-shared/turnUsage'
import { createId } from '@paralleldrive/cuid2'
import { MAX_KNOWN_ROWS } from '../limits'
import { BoundedMap } from './boundedMap'
import type { MessageWrite } from './storeMessage'
import { type StreamedText, StreamedTexts } from './streamedTexts'
import { turnErrorContent } from './turnErrors'

/** Where the row stands that holds an event, and what the row says when the event doesn't. */
export type PersistedEvent = Omit<SessionEventPush, 'sessionId' | 'event'>

interface KnownRow {
  readonly clientId: string
  readonly createdAt: number
  content: string
  /** A result that is complete is not replaced by its summary. */
  isFull?: boolean
}

export interface TranscriptWrites {
  /** The text has changed; whoever stores it reads it when its turn comes. */
  textChanged(text: StreamedText): void
  /** A picture becomes the message's content once it is kept. */
  store(message: Omit<MessageWrite, 'sessionId'>, picture?: AgentEventData['image']): void
  /** Adds to the metadata of the latest call of this id. */
  patchToolMeta(toolUseId: string, patch: AgentMeta): void
}

/** What the host remembers of one conversation while it lives: which row holds which part of it. */
export class SessionTranscript {
  readonly texts: StreamedTexts
  /** When the open turn began, or null between turns. */
  turnStartedAt: number | null = null
  /** Subagents and commands that work beside the turns, by their id. */
  readonly runningTasks = new Map<string, AgentTaskUpdate>()
  readonly #writes: TranscriptWrites
  readonly #tools = new BoundedMap<KnownRow>(MAX_KNOWN_ROWS)
  readonly #results = new BoundedMap<KnownRow>(MAX_KNOWN_ROWS)
  #lastAnswer: StreamedText | undefined
  #latest = 0

  constructor(writes: TranscriptWrites) {
    this.#writes = writes
    this.texts = new StreamedTexts((text) => {
      if (text.role === 'assistant' && !text.scope) this.#lastAnswer = text
      writes.textChanged(text)
    })
  }

  /** The time for the next row. It never goes back, whatever the computer's clock does. */
  readonly now = (): number => {
    this.#latest = Math.max(this.#latest, Date.now())
    return this.#latest
  }

  beginTurn(startedAt: number): void {
    this.#latest = Math.max(this.#latest, startedAt)
    this.turnStartedAt = startedAt
    this.#lastAnswer = undefined
    this.texts.beginTurn()
    for (const toolUseId of [...this.#results.keys()]) this.#forgetCall(toolUseId)
  }

  /** Closes what streams, and marks the answer that ended the turn. */
  endTurn(completed: boolean, usage: TurnUsageInput = {}): void {
    this.texts.close()
    const turnDurationMs = this.turnStartedAt === null ? undefined : this.now() - this.turnStartedAt
    this.turnStartedAt = null
    const answer = this.#lastAnswer
    if (!answer) return
    const turnUsageDetails = buildTurnUsageDetails({ ...usage, turnDurationMs })
    answer.meta = { ...answer.meta, turnCompleted: completed, ...(turnUsageDetails && { turnUsageDetails }) }
    answer.revision++
    this.#writes.textChanged(answer)
  }

  persist(event: SessionEvent): PersistedEvent {
    const meta = event.agentMeta ?? {}
    switch (event.type) {
      case 'text':
        return this.#persistText(event.data, meta)
      case 'thinking':
        return this.#persistThinking(event.data, meta)
      case 'tool_use':
        return this.#persistTool(event.data, meta)
      case 'tool_result_full':
        return this.#persistResult(event.data.toolUseId, event.data.fullText, true, {
          ...meta,
          ...(event.data.isError && { isError: true }),
        })
      case 'tool_result':
        return this.#persistResult(event.data.toolUseIds[0] ?? '', event.data.summary, false, meta)
      case 'image':
        return this.#persistImage(event.data, meta)
      case 'compact_boundary':
        return this.#persistLine('compact_boundary', JSON.stringify(event.data), meta)
      case 'agent_task_update':
        this.#noteTask(event.data)
        return {}
      default:
        return {}
    }
  }

  persistError(data: AgentEventData['error'], agentMeta: AgentMeta = {}): PersistedEvent {
    return this.#persistLine('error', turnErrorContent(data), agentMeta)
  }

  #persistLine(role: 'error' | 'compact_boundary', content: string, agentMeta: AgentMeta): PersistedEvent {
    const row = { clientId: createId(), createdAt: this.now() }
    this.#writes.store({ ...row, role, content, agentMeta })
    return placeOf(row)
  }

  persistInteraction(clientId: string, role: 'ask_user' | 'plan_review', content: string): void {
    this.texts.close('')
    this.#writes.store({ clientId, role, content, createdAt: this.now() })
  }

  /** The agent may ask about a call before it reports it. */
  ensureToolRow(toolUseId: string, toolName: string, input: Readonly<Record<string, unknown>>): void {
    if (!this.#tools.has(toolUseId)) this.#persistTool({ toolUseId, toolName, input }, {})
  }

  #persistText(data: AgentEventData['text'], meta: AgentMeta): PersistedEvent {
    const text = this.texts.receive(
      {
        role: 'assistant',
        scope: parentToolUseIdOf(meta) ?? '',
        messageId: data.agentMessageId,
        text: data.text,
        isWhole: data.isFullText === true,
        isFinal: data.isFinal === true,
        meta: data.phase ? { ...meta, assistantPhase: data.phase } : meta,
      },
      this.now,
    )
    const isPiece = !data.isFullText && !data.isFinal
    return { ...placeOf(text), ...(isPiece && { textOffset: text.text.length - data.text.length }) }
  }

  #persistThinking(data: AgentEventData['thinking'], meta: AgentMeta): PersistedEvent {
    const isFinal = data.stage === 'final'
    const finished = isFinal && { thinkingFinishedAtMs: Date.now() }
    const text = this.texts.receive(
      {
        role: 'thinking',
        scope: parentToolUseIdOf(meta) ?? '',
        messageId: data.blockId,
        text: data.text,
        isWhole: isFinal,
        isFinal,
        meta: { ...meta, ...finished, ...(data.durationMs !== undefined && { thinkingDurationMs: data.durationMs }) },
      },
      this.now,
    )
    return { ...placeOf(text), ...(!isFinal && { textOffset: text.text.length - data.text.length }) }
  }

  #persistTool(data: AgentEventData['tool_use'], meta: AgentMeta): PersistedEvent {
    this.texts.close(parentToolUseIdOf(meta) ?? '')
    const { toolUseId = createId(), toolName, input } = data
    const content = JSON.stringify({ toolUseId, toolName, input })
    const isRestated = data.runtimeActivity === 'snapshot' || this.#tools.get(toolUseId)?.content === content
    // Some models number their calls anew in each answer.
    if (this.#results.has(toolUseId) && !isRestated) this.#forgetCall(toolUseId)
    const row = this.#tools.get(toolUseId) ?? { clientId: createId(), createdAt: this.now(), content: '' }
    this.#tools.set(toolUseId, row)
    if (row.content !== content) {
      row.content = content
      this.#writes.store({ ...row, role: 'tool_use', toolUseId, agentMeta: meta })
    }
    return placeOf(row)
  }

  #persistResult(toolUseId: string, content: string, isFull: boolean, meta: AgentMeta): PersistedEvent {
    if (!toolUseId) return {}
    const known = this.#results.get(toolUseId)
    const row = known ?? { clientId: createId(), createdAt: this.now(), content: '' }
    this.#results.set(toolUseId, row)
    if (!known || ((isFull || !row.isFull) && row.content !== content)) {
      row.content = content
      row.isFull = isFull
      this.#writes.store({ ...row, role: 'tool_result', toolUseId, agentMeta: meta })
    }
    return { ...placeOf(row), resolvedContent: row.content }
  }

  #persistImage(data: AgentEventData['image'], meta: AgentMeta): PersistedEvent {
    if (!data.url) return {}
    const row = { clientId: createId(), createdAt: this.now() }
    this.#writes.store({ ...row, role: 'image', content: '', toolUseId: data.toolUseId, agentMeta: meta }, data)
    return placeOf(row)
  }

  /** How a task ended stands on the call that started it. */
  #noteTask(update: AgentEventData['agent_task_update']): void {
    const { taskId, status, parentToolUseId, toolUseId = parentToolUseId } = update
    const known = this.runningTasks.get(taskId)
    if (isRunningTask(update)) {
      this.runningTasks.set(taskId, { ...known, ...update })
      return
    }
    this.runningTasks.delete(taskId)
    if (toolUseId) this.#writes.patchToolMeta(toolUseId, { agentTaskStatus: status })
  }

  #forgetCall(toolUseId: string): void {
    this.#tools.delete(toolUseId)
    this.#results.delete(toolUseId)
  }
}

function placeOf({ clientId, createdAt }: { readonly clientId: string; readonly createdAt: number }): PersistedEvent {
  return { persistId: clientId, createdAt: new Date(createdAt).toISOString() }
}
