import type { AgentEventData, AgentMeta, AgentTaskUpdate, SessionEvent } from '@marnu/maker-shared/agentEvents'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import type { SessionEventPush } from '@marnu/maker-shared/channels'
import { isRunningTask, type ObservedTask, parentToolUseIdOf } from '@marnu/maker-shared/subagents'
import { buildTurnUsageDetails, type TurnUsageInput } from '@marnu/maker-shared/turnUsage'
import { createId } from '@paralleldrive/cuid2'
import { steadyNow } from '../../foundation/clock'
import { MAX_KNOWN_ROWS } from '../limits'
import { OpenCalls } from './openCalls'
import { QuietOutput } from './quietOutput'
import type { MessageWrite } from './storeMessage'
import { type StreamedText, StreamedTexts } from './streamedTexts'
import { usageOfTask } from './taskUsage'
import { turnErrorContent } from './turnErrorContent'

/** Where the row stands that holds an event. */
export type PersistedEvent = Pick<SessionEventPush, 'persistId' | 'createdAt' | 'textOffset'>

interface NewRow {
  readonly clientId: string
  readonly createdAt: number
}

interface KnownRow extends NewRow {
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
  /** Adds to the metadata of the user's message with this client id. */
  patchInputMeta(clientId: string, patch: AgentMeta): void
}

export interface TurnEnd {
  readonly completed: boolean
  /** The user, or whoever closed the session, has ended it. */
  readonly isStopped?: boolean
  /** Nothing for a turn that never reached the agent. */
  readonly usage?: TurnUsageInput
}

/** What the host remembers of one conversation while it lives: which row holds which part of it. */
export class SessionTranscript {
  readonly texts: StreamedTexts
  /** When the open turn began, or null between turns. */
  turnStartedAt: number | null = null
  readonly quietOutput = new QuietOutput()
  /** Subagents and commands that work beside the turns, by their id. */
  readonly runningTasks = new Map<string, AgentTaskUpdate>()
  readonly #writes: TranscriptWrites
  /** How often windows have read the history. What they were told before that may not be on the disk yet. */
  historyReads = 0
  readonly #tools = new BoundedMap<string, KnownRow>(MAX_KNOWN_ROWS)
  readonly #results = new BoundedMap<string, KnownRow>(MAX_KNOWN_ROWS)
  readonly #openCalls: OpenCalls
  #lastAnswer: StreamedText | undefined
  /** The user's message that began the turn. */
  #inputClientId: string | undefined
  /** The error that was said last, when nothing has followed it. */
  #lastError: (NewRow & { readonly message: string }) | undefined
  #latest = 0
  /** By the clock that nobody sets. */
  #turnBegan = 0
  #turnEnded: number | undefined

  constructor(writes: TranscriptWrites) {
    this.#writes = writes
    this.#openCalls = new OpenCalls(writes.patchToolMeta)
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

  /** Who waits for an interrupted turn to go on waits for his answer: that time is a part of the turn that `isContinuation`. */
  beginTurn(startedAt: number, inputClientId?: string, isContinuation = false): void {
    this.#latest = Math.max(this.#latest, startedAt)
    this.#inputClientId = inputClientId
    this.turnStartedAt = startedAt
    this.#turnBegan = (isContinuation && this.#turnEnded) || steadyNow()
    if (!isContinuation) this.quietOutput.end()
    this.#lastAnswer = undefined
    this.#lastError = undefined
    this.texts.beginTurn()
    for (const toolUseId of [...this.#results.keys()]) this.#forgetCall(toolUseId)
  }

  /** Closes what is open, and marks the answer that ended the turn; without one, the message that began it. */
  endTurn({ completed, isStopped = false, usage }: TurnEnd): void {
    this.texts.close()
    this.#openCalls.settle(this.runningTasks.values())
    this.#turnEnded = steadyNow()
    const turnDurationMs = this.turnStartedAt === null ? undefined : this.#turnEnded - this.#turnBegan
    this.turnStartedAt = null
    const turnUsageDetails = usage && buildTurnUsageDetails({ ...usage, turnDurationMs })
    const marks = {
      turnCompleted: completed,
      ...(isStopped && { turnStopped: true }),
      ...(turnUsageDetails && { turnUsageDetails }),
    }
    const answer = this.#lastAnswer
    if (answer) {
      answer.meta = { ...answer.meta, ...marks }
      answer.revision++
      this.#writes.textChanged(answer)
    } else if (this.#inputClientId && (usage || isStopped)) this.#writes.patchInputMeta(this.#inputClientId, marks)
  }

  persist(event: SessionEvent): PersistedEvent {
    const place = this.#persist(event)
    if (place.persistId) this.#lastError = undefined
    return place
  }

  #persist(event: SessionEvent): PersistedEvent {
    const { agentMeta: meta = {}, rowId } = event
    switch (event.type) {
      case 'text':
        return this.#persistText(event.data, meta, rowId)
      case 'thinking':
        return this.#persistThinking(event.data, meta, rowId)
      case 'tool_use':
        return this.#persistTool(event.data, meta, rowId)
      case 'tool_result_full':
        return this.#persistResult(
          event.data.toolUseId,
          event.data.fullText,
          true,
          { ...meta, ...(event.data.isError && { isError: true }) },
          rowId,
        )
      case 'tool_result':
        return this.#persistResult(event.data.toolUseIds[0] ?? '', event.data.summary, false, meta, rowId)
      case 'image':
        return this.#persistImage(event.data, meta, rowId)
      case 'compact_boundary':
        return this.#persistLine(this.#newRow(rowId), 'compact_boundary', JSON.stringify(event.data), meta)
      case 'agent_task_update':
        this.#noteTask(event.data)
        return {}
      default:
        return {}
    }
  }

  /** What is said twice without anything in between, first as a notice and then as the end of the turn, is one line. */
  persistError(data: AgentEventData['error'], agentMeta: AgentMeta = {}, rowId?: string): PersistedEvent {
    const known = this.#lastError?.message === data.message ? this.#lastError : undefined
    const { clientId, createdAt } = known ?? this.#newRow(rowId)
    this.#lastError = { clientId, createdAt, message: data.message }
    return this.#persistLine({ clientId, createdAt }, 'error', turnErrorContent(data), agentMeta)
  }

  #persistLine(row: NewRow, role: 'error' | 'compact_boundary', content: string, agentMeta: AgentMeta): PersistedEvent {
    this.#writes.store({ ...row, role, content, agentMeta })
    return placeOf(row)
  }

  #newRow(clientId = createId()): NewRow {
    return { clientId, createdAt: this.now() }
  }

  persistInteraction(clientId: string, role: 'ask_user' | 'plan_review', content: string): void {
    this.texts.close('')
    this.#writes.store({ clientId, role, content, createdAt: this.now() })
  }

  noteAskedPermission(toolUseId: string): void {
    this.#openCalls.noteAsked(toolUseId)
  }

  notePermission(toolUseId: string, isAllowed: boolean): void {
    this.#openCalls.noteAnswered(toolUseId, isAllowed)
  }

  /** The agent may ask about a call before it reports it. */
  ensureToolRow(toolUseId: string, toolName: string, input: Readonly<Record<string, unknown>>): void {
    if (!this.#tools.has(toolUseId)) this.#persistTool({ toolUseId, toolName, input }, {})
  }

  #persistText(data: AgentEventData['text'], meta: AgentMeta, rowId?: string): PersistedEvent {
    const text = this.texts.receive(
      {
        role: 'assistant',
        scope: parentToolUseIdOf(meta) ?? '',
        messageId: data.agentMessageId,
        text: data.text,
        isWhole: data.isFullText === true,
        isFinal: data.isFinal === true,
        meta: data.phase ? { ...meta, assistantPhase: data.phase } : meta,
        rowId,
      },
      this.now,
    )
    const isPiece = !data.isFullText && !data.isFinal
    return { ...placeOf(text), ...(isPiece && { textOffset: text.text.length - data.text.length }) }
  }

  #persistThinking(data: AgentEventData['thinking'], meta: AgentMeta, rowId?: string): PersistedEvent {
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
        rowId,
      },
      this.now,
    )
    return { ...placeOf(text), ...(!isFinal && { textOffset: text.text.length - data.text.length }) }
  }

  #persistTool(data: AgentEventData['tool_use'], meta: AgentMeta, rowId?: string): PersistedEvent {
    this.texts.close(parentToolUseIdOf(meta) ?? '')
    const { toolUseId = createId(), toolName, input } = data
    const content = JSON.stringify({ toolUseId, toolName, input })
    const isRestated = data.runtimeActivity === 'snapshot' || this.#tools.get(toolUseId)?.content === content
    // Some models number their calls anew in each answer.
    if (this.#results.has(toolUseId) && !isRestated) this.#forgetCall(toolUseId)
    const row = this.#tools.get(toolUseId) ?? { ...this.#newRow(rowId), content: '' }
    this.#tools.set(toolUseId, row)
    const { runtimeActivity } = data
    const agentMeta = runtimeActivity ? { ...meta, runtimeActivity } : this.#openCalls.begin(toolUseId, meta)
    if (row.content !== content) {
      row.content = content
      this.#writes.store({ ...row, role: 'tool_use', toolUseId, agentMeta })
    }
    return placeOf(row)
  }

  #persistResult(toolUseId: string, content: string, isFull: boolean, meta: AgentMeta, rowId?: string): PersistedEvent {
    if (!toolUseId) return {}
    this.#openCalls.end(toolUseId)
    const known = this.#results.get(toolUseId)
    // The windows have all of it, and the summary says less.
    if (known?.isFull && !isFull) return {}
    const row = known ?? { ...this.#newRow(rowId), content: '' }
    this.#results.set(toolUseId, row)
    if (row.content !== content || !known) {
      row.content = content
      row.isFull = isFull
      this.#writes.store({ ...row, role: 'tool_result', toolUseId, agentMeta: meta })
    }
    return placeOf(row)
  }

  #persistImage(data: AgentEventData['image'], meta: AgentMeta, rowId?: string): PersistedEvent {
    if (!data.url) return {}
    const row = this.#newRow(rowId)
    this.#writes.store({ ...row, role: 'image', content: '', toolUseId: data.toolUseId, agentMeta: meta }, data)
    return placeOf(row)
  }

  /** How a task ended stands on the call that started it. */
  #noteTask(update: ObservedTask): void {
    const { taskId, status, parentToolUseId, toolUseId = parentToolUseId } = update
    const known = this.runningTasks.get(taskId)
    if (isRunningTask(update)) {
      this.runningTasks.set(taskId, { ...known, ...update })
      return
    }
    this.runningTasks.delete(taskId)
    if (toolUseId) this.#writes.patchToolMeta(toolUseId, { agentTaskStatus: status, ...usageOfTask(update) })
    if (this.turnStartedAt === null) this.#openCalls.settle(this.runningTasks.values())
  }

  #forgetCall(toolUseId: string): void {
    this.#tools.delete(toolUseId)
    this.#results.delete(toolUseId)
  }
}

function placeOf({ clientId, createdAt }: NewRow): PersistedEvent {
  return { persistId: clientId, createdAt: new Date(createdAt).toISOString() }
}
