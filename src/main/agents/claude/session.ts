import type {
  AgentErrorData,
  AgentEvent,
  AgentEventData,
  AgentEventType,
  AgentMeta,
} from '@marnu/maker-shared/agentEvents'
import type {
  AgentSendOptions,
  AgentSessionHandle,
  AgentStartOptions,
  AgentUserMessage,
  CloseReason,
  CompactionResult,
  InteractionResolver,
} from '../../engine/types'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { EventQueue } from '../shared/eventQueue'
import { IdleWatchdog } from '../shared/idleWatchdog'
import { PendingInteractions } from '../shared/pendingInteractions'
import { ClaudeConversation, type ClaudeResume } from './conversation'
import { ClaudeDecoder } from './decoder'
import {
  CC_UPSTREAM_IDLE_BUDGET_MS,
  CC_UPSTREAM_IDLE_SLICE_MS,
  CC_UPSTREAM_IDLE_SUSPEND_GAP_MS,
  INTERRUPT_LIMIT_MS,
} from './limits'
import { readMcpPolicy } from './mcpTools'
import { ClaudeModes } from './modes'
import { createPermissionAnswers, type McpToolApprovalPolicy, type ReviewPermission } from './permissions'
import { type OpenConnection, ProcessLink } from './processLink'
import type {
  ClaudeCanUseTool,
  ClaudeEffort,
  ClaudeMessage,
  ClaudePermissionMode,
  ClaudeStreamEvent,
  ClaudeUserMessage,
  RewindFilesResult,
} from './protocol'
import { contextTokens, readUsage, toTaskUpdate } from './records'
import { isResumeTargetMissing, retryNotice, toClaudeMessage, toSdkEffort, turnError } from './translate'
import { Turn, TurnInput } from './turn'

/** What a process is started with. */
export interface ClaudeSessionSettings {
  readonly model: string
  readonly providerId: string | null
  readonly effort: ClaudeEffort | undefined
  readonly permissionMode: ClaudePermissionMode
  /** Beside the working directory: folders to read, and folders to work in. */
  readonly extraDirs: readonly string[]
  readonly writableDirs: readonly string[]
  readonly resume: ClaudeResume | undefined
}

export interface ConnectionEvents {
  readonly onMessage: (message: ClaudeMessage) => void
  readonly onEnd: (explanation: string) => void
  readonly canUseTool: ClaudeCanUseTool
  readonly areToolsDisabled: () => boolean
  /** The conversation may not go on. */
  readonly onForbidden: (error: AgentErrorData) => void
}

export interface ClaudeSessionOptions {
  readonly start: AgentStartOptions
  readonly log: Logger
  readonly connect: (settings: ClaudeSessionSettings, events: ConnectionEvents) => Promise<OpenConnection>
  readonly reviewPermission?: ReviewPermission
  readonly mcpToolApprovalPolicy?: McpToolApprovalPolicy
}

/**
 * One conversation with Claude Code. Its process lives on between the turns; when it has ended, the next message starts
 * another one that goes on where the first one was. A turn begins with `status` and ends with one terminal record, also
 * when its message was never taken.
 */
export class ClaudeSession implements AgentSessionHandle {
  readonly agentKind = 'claude-code'
  readonly id: string
  readonly events = new EventQueue<AgentEvent>()
  /** Resolves when the conversation is closed, by whomever. */
  readonly whenClosed: Promise<void>
  #noteClosed: () => void = () => undefined
  #isClosed = false

  readonly #options: ClaudeSessionOptions
  readonly #log: Logger
  readonly #link: ProcessLink
  readonly #modes: ClaudeModes
  readonly #conversation: ClaudeConversation
  readonly #interactions: PendingInteractions
  readonly #decoder: ClaudeDecoder
  readonly #watchdog: IdleWatchdog
  readonly #canUseTool: ClaudeCanUseTool
  readonly #backgroundTasks = new Set<string>()
  readonly #taskParents = new Map<string, string>()

  #turn: Turn | undefined
  #deliveries: Promise<unknown> = Promise.resolve()
  /** Claude Code says what becomes of each input. */
  #tellsInputs = false
  /** The names of those that are connected. */
  #mcpServers: readonly string[] = []
  #hasSessionGrants = false
  #contextTokens = 0
  /** While the subscription's usage is used up. */
  #limitResetAtMs: number | undefined
  /** As Claude Code reports it at the end of a turn. */
  #contextWindow: number | undefined
  #model: string
  #providerId: string | null
  #effort: string | null
  #extraDirs: readonly string[]
  #writableDirs: readonly string[]

  constructor(options: ClaudeSessionOptions) {
    const { start, log } = options
    this.#options = options
    this.#log = log
    this.whenClosed = new Promise((resolve) => {
      this.#noteClosed = resolve
    })
    this.id = start.sessionId
    this.#model = start.model
    this.#providerId = start.providerId ?? null
    this.#effort = start.effort
    this.#extraDirs = start.extraDirs ?? []
    this.#writableDirs = start.writableDirs ?? []
    this.#link = new ProcessLink((isCurrent) => this.#openProcess(isCurrent))
    this.#modes = new ClaudeModes(this.#link, start.permissionMode, start.planMode ?? false)
    this.#conversation = new ClaudeConversation(start, log)
    this.#interactions = new PendingInteractions({
      log,
      onDismissed: (dismissal) => this.#emit('interaction_dismissed', dismissal),
    })
    this.#decoder = new ClaudeDecoder((type, data, meta) => this.#emit(type, data, meta))
    this.#watchdog = new IdleWatchdog({
      budgetMs: CC_UPSTREAM_IDLE_BUDGET_MS,
      sliceMs: CC_UPSTREAM_IDLE_SLICE_MS,
      suspendGapMs: CC_UPSTREAM_IDLE_SUSPEND_GAP_MS,
      onIdle: () => this.#breakOff({ message: 'The model has not answered for too long.', reason: 'upstream_idle' }),
    })
    this.#canUseTool = createPermissionAnswers({
      interactions: this.#interactions,
      mode: () => this.#modes.permissionMode,
      review: async (request, signal) =>
        this.#modes.permissionMode === 'auto' && options.reviewPermission
          ? options.reviewPermission(request, { sessionId: this.id, workingDir: start.workingDir, signal })
          : { verdict: 'ask' },
      mcpPolicy: (toolName, input) =>
        readMcpPolicy(options.mcpToolApprovalPolicy, this.#mcpServers, { toolName, input, log }),
      modeAfterPlan: () => this.#modes.withoutPlan,
      onPlanApproved: () => this.#modes.leavePlan(),
      onSessionGrant: () => {
        this.#hasSessionGrants = true
      },
    })
  }

  get model(): string {
    return this.#model
  }

  get requestSessionId(): string | undefined {
    return this.#conversation.sessionId
  }

  isTurnRunning(): boolean {
    return this.#turn !== undefined
  }

  hasBackgroundTask(): boolean {
    return this.#backgroundTasks.size > 0
  }

  setInteractionResolver(resolver: InteractionResolver | undefined): void {
    this.#interactions.setResolver(resolver)
  }

  /** Starts the process before its first message. */
  async prepare(): Promise<void> {
    await this.#link.connect()
  }

  // Turns

  async send(message: AgentUserMessage, options: AgentSendOptions = {}): Promise<void> {
    const { signal, toolsDisabled, onTranscriptUserEntry } = options
    // An interrupted turn takes nothing more.
    while (this.#turn?.isCancelled) await this.#turn.ended
    this.#requireOpen()
    signal?.throwIfAborted()
    const turn = this.#turn ?? this.#beginTurn()
    if (toolsDisabled) turn.toolsDisabled = true
    const input = new TurnInput()
    turn.inputs.push(input)
    const cancel = () => {
      if (!turn.isTaken) this.#cancelBeforeStart(turn)
    }
    signal?.addEventListener('abort', cancel, { once: true })
    this.#deliver(turn, input, () => toClaudeMessage(input.uuid, message))
    try {
      await input.taken
    } finally {
      signal?.removeEventListener('abort', cancel)
    }
    onTranscriptUserEntry?.(input.uuid)
  }

  #beginTurn(): Turn {
    const turn = new Turn()
    this.#turn = turn
    this.#emit('status', { status: 'Generating...', isRunning: true })
    return turn
  }

  /** One after the other, so that messages arrive in the order in which they were sent. */
  #deliver(turn: Turn, input: TurnInput, read: () => Promise<ClaudeUserMessage>): void {
    this.#deliveries = this.#deliveries.then(async () => {
      try {
        input.message = await read()
        if (!input.isWaiting) return
        if (!turn.isTaken && this.#link.isStale) void this.#dropProcess()
        const { connection } = await this.#link.connect()
        if (!turn.isTaken) await this.#modes.sync()
        if (!input.isWaiting) return
        this.#awaitModel()
        connection.send(input.message)
      } catch (error) {
        const failure = error instanceof Error ? error : new Error(errorText(error))
        input.refuse(failure)
        const { reason = 'start_failed' } = failure as { reason?: string }
        if (!turn.isTaken) this.#finish(turn, { message: failure.message, reason })
        else this.#endWhenNothingWaits(turn)
      }
    })
  }

  async abort(): Promise<void> {
    const turn = this.#turn
    if (!turn) return
    if (!turn.isTaken) return this.#cancelBeforeStart(turn)
    turn.isCancelled = true
    this.#interrupt()
    this.#interactions.dismissAll('deny', 'turn_aborted')
    const late = setTimeout(() => {
      this.#log.warn('an interrupted turn did not end; ending its process', { sessionId: this.id })
      void this.#dropProcess()
      this.#finish(turn)
    }, INTERRUPT_LIMIT_MS)
    await turn.ended
    clearTimeout(late)
  }

  /** Asked for when nothing is half done; what began meanwhile is waited for. */
  async requestGracefulStop(): Promise<boolean> {
    const turn = this.#turn
    if (!turn) return false
    turn.stopsAfterTools = true
    if (!this.#decoder.hasOpenTools) void this.abort()
    return true
  }

  /** Nothing has been done yet, and a process that is just starting would miss the interruption. */
  #cancelBeforeStart(turn: Turn): void {
    if (this.#turn !== turn) return
    turn.isCancelled = true
    void this.#dropProcess()
    this.#finish(turn)
  }

  #interrupt(): void {
    this.#link.current?.connection.query.interrupt().catch((error) => {
      this.#log.debug('interrupt failed', { error: errorText(error) })
    })
  }

  /** Ends the turn and its process with an error. */
  #breakOff(error: AgentErrorData): void {
    const turn = this.#turn
    void this.#dropProcess()
    if (turn) this.#finish(turn, error)
    else this.#emit('error', { ...error, isTerminal: true })
  }

  #finish(turn: Turn, error?: AgentErrorData, result?: string): void {
    if (this.#turn !== turn) return
    this.#watchdog.stop()
    this.#decoder.finish('turn')
    const aborted = new DOMException('aborted', 'AbortError')
    for (const input of turn.inputs) input.refuse(turn.isCancelled ? aborted : new Error(error?.message ?? 'not taken'))
    this.#turn = undefined
    const usage = turn.usage && { usage: turn.usage }
    const durationMs = Date.now() - turn.startedAt
    const meta = turn.model ? { model: turn.model } : undefined
    if (turn.isCancelled) this.#emit('done', { status: 'cancelled', ...usage, durationMs }, meta)
    else if (error) this.#emit('error', { ...error, isTerminal: true })
    else this.#emit('done', { status: 'completed', ...(result && { result }), ...usage, durationMs }, meta)
    turn.end()
    this.#modes.sync().catch((failure) => {
      this.#log.warn('plan turn end setPermissionMode failed', { error: errorText(failure) })
    })
  }

  // What Claude Code says

  #onMessage(message: ClaudeMessage): void {
    const isMain = !message.parent_tool_use_id
    if (message.type === 'stream_event') {
      if (isMain && message.event) this.#onStreamEvent(message.event)
    } else if (message.type === 'assistant') this.#onAssistant(message, isMain)
    else if (message.type === 'user') this.#onUser(message)
    else if (message.type === 'system') this.#onSystem(message)
    else if (message.type === 'conversation_reset') this.#onReset()
    else if (message.type === 'command_lifecycle') this.#onInputState(message.command_uuid, message.state)
    else if (message.type === 'rate_limit_event') this.#onRateLimit(message.rate_limit_info ?? {})
    else if (message.type === 'result') this.#onResult(message)
  }

  #onRateLimit({ status, resetsAt }: NonNullable<ClaudeMessage['rate_limit_info']>): void {
    this.#limitResetAtMs = status === 'rejected' && resetsAt ? resetsAt * 1000 : undefined
  }

  #onStreamEvent(event: ClaudeStreamEvent): void {
    if (event.type === 'message_start') this.#onActivity()
    this.#awaitModel()
    this.#decoder.streamEvent(event)
    const speed = this.#turn?.speed
    if (!speed?.observe(event)) return
    const { outputTokens, tokenSpeed } = speed
    this.#emit('status', { status: 'Generating...', isRunning: true, outputTokens, tokenSpeed })
  }

  #onUser(message: ClaudeMessage): void {
    // Inputs come back when they are taken up.
    if (message.isReplay) this.#onInputState(message.uuid, 'started')
    this.#decoder.toolResults(message)
    if (this.#turn?.stopsAfterTools && !this.#decoder.hasOpenTools) void this.abort()
  }

  #onInputState(uuid: string | undefined, state: string | undefined): void {
    this.#tellsInputs = true
    const turn = this.#turn
    const input = turn?.inputs.find((candidate) => candidate.uuid === uuid)
    if (!turn || !input) return
    input.take(state === 'queued' ? 'queued' : 'started')
    turn.isTaken = true
    if (state === 'started') turn.heldEnd = undefined
    // An interruption that came before the work began was lost.
    if (state === 'started' && turn.isCancelled) this.#interrupt()
    if (state !== 'started') this.#endWhenNothingWaits(turn)
  }

  /** Claude Code also begins turns by itself, for example when something in the background has ended. */
  #onActivity(): void {
    const turn = this.#turn ?? this.#beginTurn()
    if (!this.#tellsInputs) for (const input of turn.inputs) input.take('started')
    turn.isTaken = true
    turn.heldEnd = undefined
    this.#conversation.noteBegun()
    if (turn.isCancelled) this.#interrupt()
  }

  #onSystem(message: ClaudeMessage): void {
    const { subtype, status } = message
    if (subtype === 'init') {
      this.#conversation.sessionId = message.session_id ?? this.#conversation.sessionId
      this.#mcpServers = (message.mcp_servers ?? []).flatMap((server) =>
        server.name && server.status === 'connected' ? server.name : [],
      )
    }
    if (subtype === 'init' || subtype === 'status') this.#modes.remember(message.permissionMode)
    if (subtype === 'status') this.#onStatus(status)
    else if (subtype === 'compact_boundary') this.#onCompacted(message.compact_metadata ?? {})
    else if (subtype === 'api_retry') {
      this.#awaitModel()
      if (this.#turn) this.#emit('error', retryNotice(message))
    } else if (subtype === 'background_tasks_changed') {
      this.#backgroundTasks.clear()
      for (const { task_id: taskId } of message.tasks ?? []) this.#backgroundTasks.add(taskId)
    } else {
      const update = toTaskUpdate(message, this.#taskParents)
      if (update) this.#emit('agent_task_update', update)
    }
  }

  #onStatus(status: ClaudeMessage['status']): void {
    if (!this.#turn) return
    if (status === 'compacting') this.#emit('status', { status: 'Compacting...', isRunning: true })
    if (status !== 'requesting') return
    this.#awaitModel()
    if (this.#turn.isCancelled) this.#interrupt()
  }

  #onCompacted({ trigger, pre_tokens: preTokens, post_tokens }: NonNullable<ClaudeMessage['compact_metadata']>): void {
    if (this.#turn) this.#turn.compacted = { tokensBefore: preTokens, estimatedTokensAfter: post_tokens }
    if (post_tokens) this.#tellContextUse(post_tokens)
    this.#emit('compact_boundary', { ...(trigger && { trigger }), ...(preTokens && { preTokens }) })
  }

  #onReset(): void {
    this.#tellContextUse(0)
    this.#emit('compact_boundary', { trigger: 'clear' })
  }

  #onAssistant(message: ClaudeMessage, isMain: boolean): void {
    if (isMain) this.#onActivity()
    const turn = isMain ? this.#turn : undefined
    if (message.error) {
      // The result repeats the text as the turn's error.
      if (turn) turn.sdkError = message.error
      return
    }
    this.#decoder.assistant(message)
    const { usage, model } = message.message ?? {}
    if (!turn || !usage) return
    turn.model = model
    this.#tellContextUse(contextTokens(usage))
    this.#awaitModel()
  }

  #tellContextUse(tokens: number): void {
    this.#contextTokens = tokens
    if (!this.#turn) return
    this.#emit('status', {
      status: 'Generating...',
      isRunning: true,
      contextTokens: tokens,
      ...(this.#contextWindow && { contextWindow: this.#contextWindow }),
    })
  }

  /** The model may not be silent for ever. Tools and the user take the time that they need. */
  #awaitModel(): void {
    if (this.#turn && !this.#decoder.hasOpenTools) this.#watchdog.arm()
    else this.#watchdog.stop()
  }

  #onResult(message: ClaudeMessage): void {
    if (isResumeTargetMissing(message)) return void this.#onInvalidResume(message.errors?.join('\n') ?? '')
    const turn = this.#turn
    if (!turn) return
    const error = message.is_error ? turnError(message, turn.sdkError, this.#limitResetAtMs) : undefined
    if (error && !turn.isTaken) {
      // It could not even start, and is about to end.
      this.#conversation.forgetPlace()
      this.#breakOff(error)
      return
    }
    for (const input of turn.inputs) {
      if (message.user_message_uuids?.includes(input.uuid)) input.take('started')
    }
    const usage = readUsage(message, turn.model)
    turn.add({ ...usage, ...(this.#link.current?.usesOwnLogin && { isCostEstimate: true }) })
    if (usage.contextWindow && usage.contextWindow !== this.#contextWindow) {
      this.#contextWindow = usage.contextWindow
      this.#tellContextUse(this.#contextTokens)
    }
    this.#conversation.noteWritten()
    turn.heldEnd = () => this.#finish(turn, error, message.result)
    this.#endWhenNothingWaits(turn)
    // A message that came later is still to be answered, and the turn goes on with it.
    if (error && this.#turn === turn && !turn.isCancelled) this.#emit('error', { ...error, isTerminal: false })
  }

  #endWhenNothingWaits(turn: Turn): void {
    if (!turn.hasWaitingInput) turn.heldEnd?.()
  }

  // The process

  #openProcess(isCurrent: () => boolean): Promise<OpenConnection> {
    const { wanted: permissionMode } = this.#modes
    this.#modes.remember(permissionMode)
    this.#hasSessionGrants = false
    this.#tellsInputs = false
    const whenCurrent =
      <T>(act: (value: T) => void) =>
      (value: T) => {
        if (isCurrent()) act(value)
      }
    return this.#options.connect(
      {
        model: this.#model,
        providerId: this.#providerId,
        effort: toSdkEffort(this.#effort),
        permissionMode,
        extraDirs: this.#extraDirs,
        writableDirs: this.#writableDirs,
        resume: this.#conversation.resume,
      },
      {
        onMessage: whenCurrent((message) => this.#onMessage(message)),
        onEnd: whenCurrent((explanation) => this.#onProcessEnd(explanation)),
        onForbidden: whenCurrent((error) => void this.#end(error)),
        canUseTool: this.#canUseTool,
        areToolsDisabled: () => this.#turn?.toolsDisabled ?? false,
      },
    )
  }

  #onProcessEnd(explanation: string): void {
    this.#link.forget()
    this.#forgetWork()
    this.#log.warn('Claude Code ended unexpectedly', { sessionId: this.id, explanation })
    const message = `Claude Code ended unexpectedly${explanation ? `: ${explanation}` : '.'}`
    if (this.#turn) this.#finish(this.#turn, { message, reason: 'process_exit' })
  }

  /** The next message starts another one. */
  #dropProcess(reason = 'process_exit'): Promise<void> {
    const dropped = this.#link.drop(this.#turn?.isTaken ?? false)
    this.#forgetWork(reason)
    return dropped
  }

  /** What a process did ends with it. */
  #forgetWork(reason = 'process_exit'): void {
    this.#interactions.dismissAll('deny', reason)
    this.#decoder.finish('process')
    for (const taskId of new Set([...this.#taskParents.keys(), ...this.#backgroundTasks])) {
      const parentToolUseId = this.#taskParents.get(taskId)
      const call = parentToolUseId && { parentToolUseId }
      this.#emit('agent_task_update', { provider: 'claude-code', taskId, status: 'stopped', ...call })
    }
    this.#backgroundTasks.clear()
    this.#taskParents.clear()
  }

  /** The conversation to go on with is gone. The engine decides whether a new one may take its place. */
  async #onInvalidResume(explanation: string): Promise<void> {
    void this.#dropProcess()
    const replaced = this.#conversation.replaceMissing()
    this.#deliveries = this.#deliveries.then(() => replaced)
    if (!(await replaced)) {
      const message = explanation || 'Claude 会话已失效，且本地会话 ID 已被并发更新，未执行自动覆盖。请重试。'
      return this.#end({ message, reason: 'resume_session_not_found' })
    }
    this.#emit('error', {
      message: "Claude Code's record of this conversation is gone. It goes on without knowing what was said before.",
      reason: 'conversation_restarted',
      isTerminal: false,
    })
    const turn = this.#turn
    for (const input of turn?.inputs ?? []) {
      const { message } = input
      if (turn && message) this.#deliver(turn, input, async () => message)
    }
  }

  /** Ends the whole conversation with an error. */
  async #end(error: AgentErrorData): Promise<void> {
    if (this.#isClosed) return
    this.#breakOff(error)
    await this.close({ reason: error.reason ?? error.message })
  }

  async close({ reason }: CloseReason): Promise<void> {
    if (this.#isClosed) return
    this.#isClosed = true
    const dropped = this.#dropProcess('session_closed')
    const turn = this.#turn
    if (turn) {
      turn.isCancelled = true
      this.#finish(turn)
    }
    this.events.end()
    this.#noteClosed()
    this.#log.debug('closed', { sessionId: this.id, reason })
    await dropped
  }

  detach(reason: CloseReason): Promise<void> {
    return this.close(reason)
  }

  #requireOpen(): void {
    if (this.#isClosed) throw new Error('The conversation with Claude Code is closed.')
  }

  // Settings

  async setModel(model: string, providerId: string | null = this.#providerId): Promise<void> {
    this.#requireOpen()
    if (model === this.#model && providerId === this.#providerId) return
    this.#model = model
    this.#providerId = providerId
    await this.#change((open) => open.setModel(model, providerId))
  }

  async setEffort(effort: string | null): Promise<void> {
    this.#requireOpen()
    if (this.#options.start.reviewMode) return
    this.#effort = effort
    await this.#change(async ({ connection }) => {
      await connection.query.applyFlagSettings({ effortLevel: toSdkEffort(effort) ?? null })
      return true
    })
  }

  /** Changes the running process; where that can't be done, the next turn gets another one. */
  async #change(apply: (open: OpenConnection) => Promise<boolean>): Promise<void> {
    const open = await this.#link.opened()
    if (!open) return
    try {
      if (!(await apply(open))) this.#link.markStale()
    } catch (error) {
      this.#log.warn('a setting is applied with the next process', { error: errorText(error) })
      this.#link.markStale()
    }
  }

  async setExtraDirs(dirs: readonly string[]): Promise<void> {
    this.#requireOpen()
    if (dirs.join('\n') !== this.#extraDirs.join('\n')) this.#link.markStale()
    this.#extraDirs = [...dirs]
  }

  async setWritableDirs(dirs: readonly string[]): Promise<void> {
    this.#requireOpen()
    if (dirs.join('\n') !== this.#writableDirs.join('\n')) this.#link.markStale()
    this.#writableDirs = [...dirs]
  }

  async setPermissionMode(mode: string): Promise<void> {
    this.#requireOpen()
    if (this.#options.start.reviewMode) {
      return this.#log.info('setPermissionMode ignored for host-owned hard read-only session')
    }
    if (mode === this.#modes.permissionMode) return
    this.#modes.permissionMode = mode
    // What was allowed for the session was allowed under the old mode. A new process knows nothing of it.
    if (this.#hasSessionGrants) this.#link.markStale()
    if (this.#modes.planMode || this.#modes.isPlanning) return
    const outcome = mode === 'bypassPermissions' ? 'allow' : 'deny'
    this.#interactions.dismissAll(outcome, `permission_mode_changed_to_${mode}`)
    await this.#modes.sync()
  }

  async setPlanMode(enabled: boolean): Promise<void> {
    this.#requireOpen()
    if (this.#options.start.reviewMode || enabled === this.#modes.planMode) return
    this.#modes.planMode = enabled
    // A turn ends in the mode that it began in.
    if (this.#turn) return
    const outcome = !enabled && this.#modes.permissionMode === 'bypassPermissions' ? 'allow' : 'deny'
    this.#interactions.dismissAll(outcome, `plan_mode_${enabled ? 'enabled' : 'disabled'}`)
    await this.#modes.sync()
  }

  getExecutionPlanMode(): boolean | null {
    return this.#modes.isPlanning
  }

  // Operations on the conversation

  async stopBackgroundTask(taskId: string): Promise<void> {
    this.#requireOpen()
    await this.#link.current?.connection.query.stopTask(taskId)
  }

  async compactSession(instructions?: string): Promise<CompactionResult> {
    this.#requireIdle()
    if (!this.#conversation.resume) return { noop: true }
    const sent = this.send({ type: 'user', content: instructions ? `/compact ${instructions}` : '/compact' })
    const turn = this.#turn as Turn | undefined
    await sent
    await turn?.ended
    return turn?.compacted ?? { noop: true }
  }

  async previewRewindFiles(userUuid: string): Promise<RewindFilesResult> {
    this.#requireOpen()
    return this.#rewindFiles(userUuid, true)
  }

  /** Restores the files and lets the conversation go on after this message of the agent, or anew without one. */
  async commitRewindFiles(userUuid: string, priorAssistantUuid: string | null): Promise<RewindFilesResult> {
    this.#requireIdle()
    const result = await this.#rewindFiles(userUuid, false)
    this.#conversation.goBackTo(priorAssistantUuid)
    await this.#dropProcess()
    return result
  }

  async #rewindFiles(userUuid: string, dryRun: boolean): Promise<RewindFilesResult> {
    try {
      const { connection } = await this.#link.connect()
      return await connection.query.rewindFiles(userUuid, { dryRun })
    } catch (error) {
      this.#log.warn('rewindFiles failed', { dryRun, error: errorText(error) })
      return { canRewind: false, error: errorText(error), filesChanged: [], insertions: 0, deletions: 0 }
    }
  }

  #requireIdle(): void {
    this.#requireOpen()
    if (this.#turn) throw new Error('A turn is running.')
  }

  #emit<T extends AgentEventType>(type: T, data: AgentEventData[T], agentMeta?: AgentMeta): void {
    this.events.push({ type, data, source: 'claude-code', ...(agentMeta && { agentMeta }) } as AgentEvent)
  }
}
