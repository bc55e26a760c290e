import type { AgentErrorData } from '@marnu/maker-shared/agentEvents'
import type { JsonRecord } from '@marnu/maker-shared/records'
import type { Logger } from '../../foundation/types'
import type { Emit } from '../shared/emit'
import type { AgentTurns } from '../shared/turns'
import type {
  CodexFileChange,
  CodexItem,
  CodexTokenUsage,
  CodexTurn,
  CodexTurnError,
  ItemNotification,
} from './appServer/protocol'
import type { CodexItems } from './items'
import type { CodexSubagents } from './subagents'
import type { CodexInput, CodexThread, OpenCodex } from './thread'
import { statusTextForItem } from './toolCalls'
import { isRefusal, retryNotice, turnError } from './turnErrors'
import { CodexUsage } from './usage'

export interface TurnEventsOptions {
  readonly emit: Emit
  readonly log: Logger
  readonly open: () => OpenCodex | undefined
  readonly turns: AgentTurns<CodexInput>
  readonly items: CodexItems
  readonly subagents: CodexSubagents
  /** Codex has written down that the thread exists. */
  readonly onThreadBegun: () => void
  readonly onRequestResolved: (id: unknown) => void
  /** An item that is more than something to show; true when it isn't shown at all. */
  readonly onItem: (item: CodexItem, isComplete: boolean) => boolean
  /** The turn has done its work. True: it goes on with something else. */
  readonly continues: () => boolean
  /** Codex' own reviewer could not judge a request, and so refused it. */
  readonly onReviewerFailed: () => void
}

/** So long after Codex has come to rest its turn should have ended. */
const SILENT_END_MS = 5000
const SPEED_STATUS = 'Generating...'

/** What Codex reports of a conversation's thread and of its subagents, and what follows from it for the turn that runs. */
export class TurnEvents {
  readonly #options: TurnEventsOptions
  readonly #usage = new CodexUsage()
  readonly #changes = new Map<string, readonly CodexFileChange[]>()
  /** Ends the turn in place of what Codex would try next. */
  #refusal: AgentErrorData | undefined
  /** The model has begun to answer in this turn. */
  #hasAnswered = false
  #idleTimer: NodeJS.Timeout | undefined

  constructor(options: TurnEventsOptions) {
    this.#options = options
  }

  changesOf(itemId: string): readonly CodexFileChange[] {
    return this.#changes.get(itemId) ?? []
  }

  expectNewThread(): void {
    this.#usage.reset()
    this.#refusal = undefined
  }

  receive(method: string, params: JsonRecord, threadId: string): void {
    const { connection } = this.#options.open() ?? {}
    if (!connection) return
    const isMain = threadId === connection.id
    const scope = isMain ? undefined : this.#options.subagents.taskOf(threadId)
    switch (method) {
      case 'item/started':
      case 'item/completed':
        return this.#onItem(params as unknown as ItemNotification, method === 'item/completed', isMain, scope)
      case 'item/agentMessage/delta':
      case 'item/reasoning/summaryTextDelta':
      case 'item/reasoning/textDelta':
        return this.#onDelta(String(params.itemId), String(params.delta ?? ''), isMain)
      case 'item/reasoning/summaryPartAdded':
        return this.#options.items.nextReasoningPart(String(params.itemId))
      case 'turn/started':
      case 'turn/completed':
        if (!isMain) return this.#options.subagents.noteTurn(threadId, params.turn as CodexTurn)
        if (method === 'turn/started') return this.#onTurnStarted(params.turn as CodexTurn, connection)
        return this.#onTurnCompleted(params.turn as CodexTurn, connection)
      case 'serverRequest/resolved':
        return this.#options.onRequestResolved(params.requestId)
      case 'item/autoApprovalReview/completed':
        return this.#onReview(params)
      case 'warning':
      case 'guardianWarning':
        return this.#options.log.debug(method, { message: params.message })
    }
    if (isMain) this.#receiveOfTurn(method, params, connection)
  }

  #receiveOfTurn(method: string, params: JsonRecord, connection: CodexThread): void {
    if (method === 'thread/status/changed') this.#onStatus(params.status as { type: string }, connection)
    else if (method === 'thread/tokenUsage/updated') this.#onUsage(params.tokenUsage as JsonRecord)
    else if (method === 'turn/plan/updated') this.#onPlan(params)
    else if (method === 'error' && params.willRetry === true) {
      this.#onRetry(params.error as CodexTurnError, connection)
    }
  }

  #onTurnStarted(turn: CodexTurn, connection: CodexThread): void {
    const { turns, onThreadBegun } = this.#options
    connection.turnId = turn.id
    this.#hasAnswered = false
    clearTimeout(this.#idleTimer)
    onThreadBegun()
    // Codex also begins turns by itself, for example for a goal.
    const current = turns.current ?? turns.begin()
    current.isTaken = true
    current.heldEnd = undefined
    turns.awaitModel()
    if (current.isCancelled) turns.interrupt()
  }

  /** A message has come to the model. */
  takeInput(inputId: string | null | undefined): void {
    const turn = this.#options.turns.current
    const input = turn?.inputs.find(({ uuid }) => uuid === inputId)
    if (!turn || !input) return
    input.take('started')
    turn.isTaken = true
  }

  #onItem({ item }: ItemNotification, isComplete: boolean, isMain: boolean, scope: string | undefined): void {
    const { turns, items, subagents, emit, onItem } = this.#options
    if (item.type === 'userMessage') {
      if (!isMain) return
      this.takeInput(item.clientId)
      // Codex has written it down.
      if (isComplete && turns.current) turns.current.isAnswered = true
      return
    }
    if (isMain) this.#hasAnswered = true
    if (item.type === 'fileChange') this.#changes.set(item.id, item.changes ?? [])
    if (isMain && onItem(item, isComplete)) return
    if (isComplete) {
      items.complete(item, scope)
      subagents.observe(item)
      this.#changes.delete(item.id)
    } else items.start(item, scope)
    if (!isMain) return
    const status = isComplete ? undefined : statusTextForItem(item)
    if (status && turns.current) emit('status', { status, isRunning: true })
    turns.awaitModel()
    if (turns.current?.stopsAfterTools && !items.hasOpenTools) void turns.abort()
  }

  #onDelta(itemId: string, delta: string, isMain: boolean): void {
    const { items, turns, emit } = this.#options
    items.textDelta(itemId, delta)
    const speed = isMain ? turns.current?.speed : undefined
    if (!speed) return
    turns.awaitModel()
    if (!speed.add(delta)) return
    const { outputTokens, tokenSpeed } = speed
    emit('status', { status: SPEED_STATUS, isRunning: true, outputTokens, tokenSpeed })
  }

  #onUsage(reported: JsonRecord): void {
    const { turns, emit, open } = this.#options
    const { total, last, modelContextWindow } = reported
    const turn = turns.current
    const used = this.#usage.since(total as CodexTokenUsage, last as CodexTokenUsage, this.#hasAnswered)
    if (!turn) return
    const contextWindow = typeof modelContextWindow === 'number' ? modelContextWindow : undefined
    const window = contextWindow && { contextWindow }
    if (used) {
      turn.speed.finish(used.outputTokens)
      turn.add({ ...used, ...window, ...(open()?.usesOwnLogin && { isCostEstimate: true }) })
    }
    const { totalTokens: contextTokens } = last as CodexTokenUsage
    emit('status', { status: SPEED_STATUS, isRunning: true, contextTokens, ...window })
  }

  /** Each record states the whole plan. */
  #onPlan({ turnId, plan, explanation }: JsonRecord): void {
    this.#options.emit('tool_use', {
      toolUseId: `plan:${turnId}`,
      toolName: 'update_plan',
      input: { plan, ...(typeof explanation === 'string' && { explanation }) },
      runtimeActivity: 'snapshot',
    })
  }

  #onRetry(error: CodexTurnError, connection: CodexThread): void {
    const { turns, emit, log } = this.#options
    if (!turns.current || this.#refusal) return
    if (isRefusal(error)) {
      this.#refusal = turnError({ ...error, message: error.additionalDetails || error.message })
      connection.interrupt().catch((failure) => log.debug('interrupt failed', { error: String(failure) }))
      return
    }
    turns.awaitModel()
    emit('error', retryNotice(error))
  }

  /** Now and then Codex forgets to say that a turn has ended. */
  #onStatus({ type }: { readonly type: string }, connection: CodexThread): void {
    clearTimeout(this.#idleTimer)
    const { turnId } = connection
    if (type === 'active' || !turnId) return
    this.#idleTimer = setTimeout(async () => {
      const turn = await connection.readLastTurn().catch(() => undefined)
      if (turn?.id === turnId && turn.status !== 'inProgress' && connection.turnId === turnId) {
        this.#onTurnCompleted(turn, connection)
      }
    }, SILENT_END_MS).unref()
  }

  #onReview({ review }: JsonRecord): void {
    const { status, rationale } = review as { readonly status?: string; readonly rationale?: string | null }
    const hasFailed = status === 'timedOut' || /^Automatic approval review (?:failed|timed out)/.test(rationale ?? '')
    if (hasFailed) this.#options.onReviewerFailed()
    else if (status === 'denied') {
      this.#options.log.info('Codex automatic approval review denied action', { rationale })
    }
  }

  #onTurnCompleted({ id, status, error }: CodexTurn, connection: CodexThread): void {
    const { turns, continues } = this.#options
    if (connection.turnId === id) connection.turnId = undefined
    const turn = turns.current
    if (!turn) return
    const refusal = this.#refusal
    this.#refusal = undefined
    const failure = refusal ?? (status === 'failed' ? turnError(error) : undefined)
    if (!failure && status === 'completed' && !turn.isCancelled && continues()) return
    // Whoever refuses a command may end the turn with it.
    if (!failure && status === 'interrupted') turn.isCancelled = true
    turn.heldEnd = () => turns.finish(turn, failure)
    turns.endWhenNothingWaits(turn)
  }
}
