import type { AgentErrorData } from '@marnu/maker-shared/agentEvents'
import type { JsonRecord } from '@marnu/maker-shared/records'
import { steadyNow } from '../../foundation/clock'
import type { Logger } from '../../foundation/types'
import type { Emit } from '../shared/emit'
import type { AgentTurns } from '../shared/turns'
import type { CodexFileChange, CodexItem, CodexTokenUsage, CodexTurn, CodexTurnError } from './appServer/protocol'
import type { BackgroundCommands } from './commands'
import { CompactionWatch } from './compactionStorm'
import type { CodexItems } from './items'
import type { CodexSteering } from './steering'
import type { CodexSubagents } from './subagents'
import type { CodexInput, CodexThread, OpenCodex } from './thread'
import { statusTextForItem } from './toolCalls'
import type { HeldDiffs } from './turnDiff/heldDiffs'
import { isRefusal, isUnauthorized, retryNotice, turnError } from './turnErrors'
import type { UnreportedCalls } from './unreportedCalls'
import { CodexUsage } from './usage'

export interface TurnEventsOptions {
  readonly emit: Emit
  readonly log: Logger
  readonly open: () => OpenCodex | undefined
  readonly turns: AgentTurns<CodexInput>
  readonly steering: CodexSteering
  readonly items: CodexItems
  readonly subagents: CodexSubagents
  readonly commands: BackgroundCommands
  readonly diffs: HeldDiffs
  readonly unreported: UnreportedCalls
  /** Codex has written the thread down. */
  readonly onThreadWritten: (how: 'begun' | 'complete') => void
  readonly onRequestResolved: (id: unknown) => void
  /** An item that is more than something to show; true when it isn't shown at all. */
  readonly onItem: (item: CodexItem, isComplete: boolean) => boolean
  /** The turn has done its work. True: it goes on with something else. */
  readonly continues: () => boolean
  /** The turn has failed. True: it begins again. */
  readonly repeats: (failure: AgentErrorData) => boolean
  readonly onLoginRefused: (reason: string) => void
  /** Of the subscription that the user's own login has used up. */
  readonly limitEnd: () => number | undefined
}

/** What a message is about. */
interface About {
  readonly connection: CodexThread
  readonly threadId: string
  /** The conversation's own thread, not that of a subagent. */
  readonly isMain: boolean
  readonly scope: string | undefined
}

type Handle = (params: JsonRecord, about: About) => void

/** So long after Codex has come to rest its turn should have ended. */
const SILENT_END_MS = 5000
const SPEED_STATUS = 'Generating...'

/** What Codex reports of a conversation's thread and of its subagents, and what follows from it for the turn that runs. */
export class TurnEvents {
  readonly #options: TurnEventsOptions
  readonly #usage = new CodexUsage()
  readonly #compactions = new CompactionWatch(steadyNow)
  readonly #changes = new Map<string, readonly CodexFileChange[]>()
  /** Ends the turn in place of what Codex would try next. */
  #refusal: AgentErrorData | undefined
  #idleTimer: NodeJS.Timeout | undefined
  readonly #missingServers = new Set<unknown>()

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
    // These come while the thread is being opened.
    if (method === 'mcpServer/startupStatus/updated') this.#onServer(params)
    const { connection } = this.#options.open() ?? {}
    if (!connection) return
    const isMain = threadId === connection.id
    const scope = isMain ? undefined : this.#options.subagents.taskOf(threadId)
    const handle = this.#always[method] ?? (isMain ? this.#ofTheTurn[method] : undefined)
    handle?.(params, { connection, threadId, isMain, scope })
  }

  readonly #always: Readonly<Record<string, Handle>> = {
    'item/started': (params, about) => this.#onItem(params.item as CodexItem, false, about),
    'item/completed': (params, about) => this.#onItem(params.item as CodexItem, true, about),
    'item/agentMessage/delta': (params, about) => this.#onDelta(params, about),
    'item/commandExecution/outputDelta': ({ itemId, delta }) =>
      this.#options.commands.noteOutput(String(itemId), String(delta ?? '')),
    'item/reasoning/summaryTextDelta': (params, about) => this.#onDelta(params, about),
    'item/reasoning/textDelta': (params, about) => this.#onDelta(params, about),
    'item/reasoning/summaryPartAdded': ({ itemId }) => this.#options.items.nextReasoningPart(String(itemId)),
    'serverRequest/resolved': ({ requestId }) => this.#options.onRequestResolved(requestId),
    'thread/tokenUsage/updated': ({ tokenUsage, turnId }, { isMain, threadId, connection }) =>
      isMain
        ? this.#onUsage(tokenUsage as JsonRecord, turnId === connection.turnId)
        : this.#onSubagentUsage(tokenUsage as JsonRecord, threadId),
    'turn/diff/updated': (params) => this.#options.diffs.note(params),
    'turn/started': ({ turn }, about) => this.#onTurn(turn as CodexTurn, about),
    'turn/completed': ({ turn }, about) => this.#onTurn(turn as CodexTurn, about),
    warning: ({ message }) => this.#options.log.debug('Codex warns', { message }),
  }

  readonly #ofTheTurn: Readonly<Record<string, Handle>> = {
    'thread/status/changed': ({ status }, { connection }) => this.#onStatus(status as { type: string }, connection),
    'turn/plan/updated': (params) => this.#onPlan(params),
    error: ({ willRetry, error }, { connection }) => {
      if (willRetry === true) this.#onRetry(error as CodexTurnError, connection)
    },
  }

  #onTurn(turn: CodexTurn, { connection, threadId, isMain }: About): void {
    if (!isMain && turn.status === 'inProgress' && this.#options.turns.current) this.#options.diffs.beginTurn(turn.id)
    if (!isMain) this.#options.subagents.noteTurn(threadId, turn)
    else if (turn.status === 'inProgress') this.#onTurnStarted(turn, connection)
    else this.#onTurnCompleted(turn, connection)
  }

  #onTurnStarted(turn: CodexTurn, connection: CodexThread): void {
    const { turns, onThreadWritten } = this.#options
    connection.turnId = turn.id
    this.#options.unreported.beginTurn()
    clearTimeout(this.#idleTimer)
    this.#compactions.beginTurn()
    onThreadWritten('begun')
    // Codex also begins turns by itself, for example for a goal.
    const current = turns.current ?? turns.begin()
    if (!current.isCancelled) this.#options.subagents.beginTurn()
    this.#options.diffs.beginTurn(turn.id)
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

  #onItem(item: CodexItem, isComplete: boolean, { connection, isMain, scope, threadId }: About): void {
    const { turns, steering, items, subagents, commands, unreported, emit, onItem } = this.#options
    unreported.noteReported(item.id)
    if (item.type === 'userMessage') {
      if (!isMain) return
      this.takeInput(item.clientId)
      // Codex has written it down.
      if (isComplete) steering.noteRead(item.clientId)
      if (isComplete && turns.current) turns.current.isAnswered = true
      return
    }
    if (isMain && !isComplete && (item.type === 'agentMessage' || item.type === 'reasoning')) unreported.tell()
    if (item.type === 'fileChange') this.#changes.set(item.id, item.changes ?? [])
    if (isMain && item.type === 'contextCompaction') this.#onCompaction(isComplete, connection)
    if (isMain && onItem(item, isComplete)) return
    if (isComplete) {
      items.complete(item, scope, commands.wasStopped(item))
      // Subagents also write to the agent that began them, which is no subagent itself.
      const isToMain = [item.agentThreadId, ...(item.receiverThreadIds ?? [])].includes(connection.id)
      if (!isToMain) subagents.observe(item, threadId)
      commands.noteEnd(item)
      this.#changes.delete(item.id)
    } else {
      items.start(item, scope)
      if (!isMain) subagents.noteStep(threadId, item)
    }
    if (!isMain) return
    const status = isComplete ? undefined : statusTextForItem(item)
    if (status && turns.current) emit('status', { status, isRunning: true })
    turns.awaitModel()
    if (turns.current?.stopsAfterTools && !items.hasOpenTools) void turns.abort()
  }

  #onDelta({ itemId, delta }: JsonRecord, { isMain }: About): void {
    const { items, turns, emit } = this.#options
    const text = String(delta ?? '')
    items.textDelta(String(itemId), text)
    const speed = isMain ? turns.current?.speed : undefined
    if (!speed) return
    turns.awaitModel()
    if (!speed.add(text)) return
    const { outputTokens, tokenSpeed } = speed
    emit('status', { status: SPEED_STATUS, isRunning: true, outputTokens, tokenSpeed })
  }

  #onUsage(reported: JsonRecord, isOfThisTurn: boolean): void {
    const { turns, emit } = this.#options
    const { total, last, modelContextWindow } = reported
    const turn = turns.current
    const used = this.#usage.since(total as CodexTokenUsage, last as CodexTokenUsage, isOfThisTurn)
    if (!turn) return
    const contextWindow = typeof modelContextWindow === 'number' ? modelContextWindow : undefined
    const window = contextWindow && { contextWindow }
    if (used) {
      turn.speed.finish(used.outputTokens)
      turn.add({ ...used, ...window, ...this.#ownLogin })
    }
    const { totalTokens: contextTokens } = last as CodexTokenUsage
    this.#compactions.noteRequest(contextTokens)
    emit('status', { status: SPEED_STATUS, isRunning: true, contextTokens, ...window, ...turn.soFar })
  }

  #onSubagentUsage({ total, last }: JsonRecord, threadId: string): void {
    const { turns, subagents } = this.#options
    const used = subagents.readUsage(threadId, total as CodexTokenUsage, last as CodexTokenUsage)
    if (used && turns.current) {
      turns.current.add({ ...used, ...this.#ownLogin })
      turns.tellUse()
    } else if (used) subagents.noteUsedBeside(threadId, used)
  }

  /** Nobody pays for single tokens of a subscription. */
  get #ownLogin() {
    return this.#options.open()?.usesOwnLogin && { isCostEstimate: true }
  }

  /** Said once, however often the thread is opened. */
  #onServer({ name, status, error }: JsonRecord): void {
    if (status !== 'failed' || this.#missingServers.has(name)) return
    this.#missingServers.add(name)
    const because = typeof error === 'string' && error ? `: ${error}` : '.'
    const message = `The tool server "${name}" did not start${because}`
    this.#options.emit('error', { message, reason: 'tool_server_failed', isTerminal: false })
  }

  /** Each record states the whole plan. */
  #onPlan({ turnId, plan, explanation }: JsonRecord): void {
    const { emit } = this.#options
    const toolUseId = `plan:${turnId}`
    emit('tool_use', {
      toolUseId,
      toolName: 'update_plan',
      input: { plan, ...(typeof explanation === 'string' && { explanation }) },
      runtimeActivity: 'snapshot',
    })
    emit('tool_result', { summary: 'plan updated', toolUseIds: [toolUseId] })
  }

  #onRetry(error: CodexTurnError, connection: CodexThread): void {
    const { turns, emit, items, onLoginRefused } = this.#options
    if (!turns.current || this.#refusal) return
    if (isRefusal(error)) {
      if (isUnauthorized(error)) onLoginRefused(error.additionalDetails ?? error.message)
      this.#endTurn(turnError({ ...error, message: error.additionalDetails || error.message }), connection)
      return
    }
    items.noteRetry()
    turns.awaitModel()
    emit('error', retryNotice(error))
  }

  #onCompaction(isComplete: boolean, connection: CodexThread): void {
    const storm = isComplete ? this.#compactions.noteEnd() : this.#compactions.noteStart()
    if (storm) this.#endTurn(storm, connection)
  }

  #endTurn(error: AgentErrorData, connection: CodexThread): void {
    this.#refusal = error
    connection.interrupt().catch((failure) => this.#options.log.debug('interrupt failed', { error: String(failure) }))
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

  #onTurnCompleted({ id, status, error }: CodexTurn, connection: CodexThread): void {
    const { turns, steering, unreported, continues, repeats, onThreadWritten, onLoginRefused } = this.#options
    unreported.tell()
    onThreadWritten('complete')
    steering.endTurn(id)
    if (status === 'failed' && isUnauthorized(error)) onLoginRefused(error?.message ?? '')
    if (connection.turnId === id) connection.turnId = undefined
    const turn = turns.current
    if (!turn) return
    const refusal = this.#refusal
    this.#refusal = undefined
    const failure = refusal ?? (status === 'failed' ? turnError(error, this.#options.limitEnd()) : undefined)
    if (!failure && status === 'completed' && !turn.isCancelled && continues()) return
    if (failure && repeats(failure)) return
    // Whoever refuses a command may end the turn with it.
    if (!failure && status === 'interrupted') turn.isCancelled = true
    turn.heldEnd = () => turns.finish(turn, failure)
    turns.endWhenNothingWaits(turn)
  }
}
