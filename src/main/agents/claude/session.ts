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
  InteractionResolver,
} from '../../engine/types'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { readUserInput } from '../shared/attachments'
import { EventQueue } from '../shared/eventQueue'
import { IdleWatchdog } from '../shared/idleWatchdog'
import { PendingInteractions } from '../shared/pendingInteractions'
import type { ClaudeConnection } from './connection'
import { ClaudeDecoder } from './decoder'
import {
  CC_UPSTREAM_IDLE_BUDGET_MS,
  CC_UPSTREAM_IDLE_SLICE_MS,
  CC_UPSTREAM_IDLE_SUSPEND_GAP_MS,
  CLAUDE_INLINE_IMAGE_MAX_ENCODED_BYTES,
  INTERRUPT_LIMIT_MS,
} from './limits'
import { readMcpPolicy } from './mcpTools'
import { createPermissionAnswers, type McpToolApprovalPolicy, type ReviewPermission } from './permissions'
import type {
  ClaudeCanUseTool,
  ClaudeEffort,
  ClaudeInputBlock,
  ClaudeMessage,
  ClaudePermissionMode,
  ClaudeStreamEvent,
  ClaudeUserMessage,
  RewindFilesResult,
} from './protocol'
import { contextTokens, readUsage, toTaskUpdate } from './records'
import { Turn, TurnInput } from './turn'

/** What a process is started with. It is read anew for each one. */
export interface ClaudeSessionSettings {
  readonly model: string
  readonly providerId: string | null
  readonly effort: ClaudeEffort | undefined
  readonly fastMode: boolean
  readonly permissionMode: ClaudePermissionMode
  readonly extraDirs: readonly string[]
  readonly resume: ClaudeResume | undefined
}

export interface ClaudeResume {
  readonly sessionId: string
  /** Goes on in a copy that ends with this message. */
  readonly at?: string
  /** False for a conversation that may have ended before anything of it was stored. */
  readonly isWritten?: boolean
}

export interface ConnectionEvents {
  readonly onMessage: (message: ClaudeMessage) => void
  readonly onEnd: (explanation: string) => void
  readonly canUseTool: ClaudeCanUseTool
  readonly areToolsDisabled: () => boolean
}

/** A process together with its way to the models. */
export interface OpenConnection {
  readonly connection: ClaudeConnection
  /** False: these models can only be reached by a new process. */
  setModel(model: string, providerId: string | null): Promise<boolean>
}

export interface ClaudeSessionOptions {
  readonly start: AgentStartOptions
  readonly log: Logger
  readonly connect: (settings: ClaudeSessionSettings, events: ConnectionEvents) => Promise<OpenConnection>
  readonly reviewPermission?: ReviewPermission
  readonly mcpToolApprovalPolicy?: McpToolApprovalPolicy
}

interface Link {
  readonly opened: Promise<OpenConnection>
  open?: OpenConnection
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
  readonly #options: ClaudeSessionOptions
  readonly #log: Logger
  readonly #interactions: PendingInteractions
  readonly #decoder: ClaudeDecoder
  readonly #watchdog: IdleWatchdog
  readonly #canUseTool: ClaudeCanUseTool
  readonly #backgroundTasks = new Set<string>()
  readonly #taskParents = new Map<string, string>()
  /** The names of those that are connected. */
  #mcpServers: readonly string[] = []
  /** Resolves when the conversation is closed, by whomever. */
  readonly whenClosed: Promise<void>
  #noteClosed: () => void = () => undefined

  #link: Link | undefined
  #turn: Turn | undefined
  #deliveries: Promise<unknown> = Promise.resolve()
  #isClosed = false
  /** The process was started with something that has changed since; the next turn needs another one. */
  #isStale = false

  #model: string
  #providerId: string | null
  #effort: string | null
  #permissionMode: string
  #planMode: boolean
  /** The mode that the process is in, as far as it is known. */
  #processMode: ClaudePermissionMode | undefined
  #hasSessionGrants = false
  #extraDirs: readonly string[]
  #agentSessionId: string | undefined
  #resume: ClaudeResume | undefined
  #wasResumeCleared = false

  constructor(options: ClaudeSessionOptions) {
    const { start } = options
    this.#options = options
    this.#log = options.log
    this.whenClosed = new Promise((resolve) => {
      this.#noteClosed = resolve
    })
    this.id = start.sessionId
    this.#model = start.model
    this.#providerId = start.providerId ?? null
    this.#effort = start.effort
    this.#permissionMode = start.permissionMode
    this.#planMode = start.planMode ?? false
    this.#extraDirs = [...new Set([...(start.extraDirs ?? []), ...(start.writableDirs ?? [])])]
    this.#resume = start.resumeSessionId ? { sessionId: start.resumeSessionId, isWritten: true } : undefined
    this.#agentSessionId = start.resumeSessionId
    this.#interactions = new PendingInteractions({
      log: this.#log,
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
      mode: () => this.#permissionMode,
      review: async (request, signal) =>
        this.#permissionMode === 'auto' && options.reviewPermission
          ? options.reviewPermission(request, { sessionId: this.id, workingDir: start.workingDir, signal })
          : { verdict: 'ask' },
      mcpPolicy: (toolName, input) =>
        readMcpPolicy(options.mcpToolApprovalPolicy, this.#mcpServers, { toolName, input, log: this.#log }),
      modeAfterPlan: () => sdkMode(this.#permissionMode),
      onPlanApproved: () => {
        this.#planMode = false
        this.#processMode = sdkMode(this.#permissionMode)
      },
      onSessionGrant: () => {
        this.#hasSessionGrants = true
      },
    })
  }

  get model(): string {
    return this.#model
  }

  get requestSessionId(): string | undefined {
    return this.#agentSessionId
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
    await this.#connect()
  }

  // Turns

  async send(message: AgentUserMessage, options: AgentSendOptions = {}): Promise<void> {
    this.#requireOpen()
    const { signal, onTranscriptUserEntry } = options
    // An interrupted turn takes nothing more.
    while (this.#turn?.isCancelled) await this.#turn.ended
    this.#requireOpen()
    signal?.throwIfAborted()
    const turn = this.#turn ?? this.#beginTurn()
    if (options.toolsDisabled) turn.toolsDisabled = true
    const input = new TurnInput()
    turn.inputs.push(input)
    const cancel = () => {
      if (!turn.isTaken && this.#turn === turn) void this.#cancelBeforeStart(turn)
    }
    signal?.addEventListener('abort', cancel, { once: true })
    this.#deliver(turn, input, async () => {
      const read = readUserInput(message.content, {
        nameFile: mentionFile,
        maxEncodedImageBytes: CLAUDE_INLINE_IMAGE_MAX_ENCODED_BYTES,
      })
      return toClaudeMessage(input.uuid, await read)
    })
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
        if (input.isSettled) return
        const { connection } = await this.#connect()
        if (!turn.isTaken) await this.#syncMode()
        if (input.isSettled) return
        this.#awaitModel()
        connection.send(input.message)
      } catch (error) {
        const failure = error instanceof Error ? error : new Error(errorText(error))
        input.refuse(failure)
        if (!turn.isTaken) this.#finish(turn, { message: failure.message, reason: 'start_failed' })
      }
    })
  }

  async abort(): Promise<void> {
    const turn = this.#turn
    if (!turn) return
    turn.isCancelled = true
    if (!turn.isTaken) return this.#cancelBeforeStart(turn)
    this.#interrupt()
    this.#interactions.dismissAll('deny', 'turn_aborted')
    const late = setTimeout(() => {
      if (this.#turn !== turn) return
      this.#log.warn('an interrupted turn did not end; ending its process', { sessionId: this.id })
      this.#drop()
      this.#finish(turn)
    }, INTERRUPT_LIMIT_MS)
    await turn.ended
    clearTimeout(late)
  }

  async requestGracefulStop(): Promise<boolean> {
    const turn = this.#turn
    if (!turn) return false
    turn.stopsAfterTools = true
    if (!this.#decoder.hasOpenTools) void this.abort()
    return true
  }

  /** Nothing has been done yet, and a process that is just starting would miss the interruption. */
  async #cancelBeforeStart(turn: Turn): Promise<void> {
    turn.isCancelled = true
    const ended = this.#drop()
    this.#finish(turn)
    await ended
  }

  #interrupt(): void {
    this.#link?.open?.connection.query.interrupt().catch((error) => {
      this.#log.debug('interrupt failed', { error: errorText(error) })
    })
  }

  /** Ends the turn and its process with an error. */
  #breakOff(error: AgentErrorData): void {
    const turn = this.#turn
    void this.#drop()
    if (turn) this.#finish(turn, error)
  }

  #finish(turn: Turn, error?: AgentErrorData, result?: string): void {
    if (this.#turn !== turn) return
    this.#watchdog.stop()
    this.#decoder.finish('turn')
    const refusal = turn.isCancelled
      ? new DOMException('aborted', 'AbortError')
      : new Error(error?.message ?? 'not taken')
    for (const input of turn.inputs) input.refuse(refusal)
    this.#turn = undefined
    const usage = turn.usage && { usage: turn.usage }
    const durationMs = Date.now() - turn.startedAt
    if (turn.isCancelled) this.#emit('done', { status: 'cancelled', ...usage, durationMs })
    else if (error) this.#emit('error', { ...error, isTerminal: true })
    else this.#emit('done', { status: 'completed', ...(result && { result }), ...usage, durationMs })
    turn.end()
    this.#syncModeSoon()
  }

  // Messages

  #onMessage(message: ClaudeMessage): void {
    const isMain = !message.parent_tool_use_id
    if (message.type === 'stream_event') {
      if (isMain && message.event) this.#onStreamEvent(message.event)
    } else if (message.type === 'assistant') this.#onAssistant(message, isMain)
    else if (message.type === 'user') this.#onUser(message)
    else if (message.type === 'system') this.#onSystem(message)
    else if (message.type === 'command_lifecycle') this.#onInputState(message.command_uuid, message.state)
    else if (message.type === 'result') this.#onResult(message)
  }

  #onStreamEvent(event: ClaudeStreamEvent): void {
    if (event.type === 'message_start') this.#onTurnActivity()
    this.#awaitModel()
    this.#decoder.streamEvent(event)
  }

  #onUser(message: ClaudeMessage): void {
    // Inputs come back when they are taken up.
    if (message.isReplay) this.#onInputState(message.uuid, 'started')
    this.#decoder.toolResults(message)
    if (this.#turn?.stopsAfterTools && !this.#decoder.hasOpenTools) void this.abort()
  }

  #onInputState(uuid: string | undefined, state: string | undefined): void {
    const turn = this.#turn
    const input = turn?.inputs.find((candidate) => candidate.uuid === uuid)
    if (!turn || !input) return
    input.isQueued = state === 'queued'
    input.accept()
    turn.isTaken = true
    if (state === 'started') {
      turn.heldEnd = undefined
      // An interruption that came before the work began was lost.
      if (turn.isCancelled) this.#interrupt()
    } else if (!turn.hasQueuedInput) turn.heldEnd?.()
  }

  /** Claude Code also begins turns by itself, for example when something in the background has ended. */
  #onTurnActivity(): void {
    const turn = this.#turn ?? this.#beginTurn()
    for (const input of turn.isTaken ? [] : turn.inputs) input.accept()
    turn.isTaken = true
    if (!this.#resume && this.#agentSessionId) this.#resume = { sessionId: this.#agentSessionId }
    if (turn.isCancelled) this.#interrupt()
  }

  #onSystem(message: ClaudeMessage): void {
    const { subtype, status } = message
    if (subtype === 'init') {
      this.#agentSessionId = message.session_id ?? this.#agentSessionId
      this.#mcpServers = (message.mcp_servers ?? []).flatMap(({ name, status: state }) =>
        name && state === 'connected' ? name : [],
      )
    }
    if (subtype === 'init' || subtype === 'status') this.#rememberMode(message.permissionMode)
    if (subtype === 'status' && status === 'requesting') {
      this.#awaitModel()
      if (this.#turn?.isCancelled) this.#interrupt()
    } else if (subtype === 'status' && status === 'compacting') {
      this.#emit('status', { status: 'Compacting...', isRunning: true })
    } else if (subtype === 'compact_boundary') this.#onCompacted(message.compact_metadata ?? {})
    else if (subtype === 'api_retry') {
      this.#watchdog.arm()
      this.#emit('error', retryNotice(message))
    } else if (subtype === 'background_tasks_changed') {
      this.#backgroundTasks.clear()
      for (const { task_id: taskId } of message.tasks ?? []) this.#backgroundTasks.add(taskId)
    } else {
      const update = toTaskUpdate(message, this.#taskParents)
      if (update) this.#emit('agent_task_update', update)
    }
  }

  #onCompacted({ trigger, pre_tokens: preTokens, post_tokens }: NonNullable<ClaudeMessage['compact_metadata']>): void {
    if (this.#turn) this.#turn.compacted = { tokensBefore: preTokens, estimatedTokensAfter: post_tokens }
    this.#emit('compact_boundary', { ...(trigger && { trigger }), ...(preTokens && { preTokens }) })
  }

  #onAssistant(message: ClaudeMessage, isMain: boolean): void {
    if (isMain) this.#onTurnActivity()
    if (message.error) {
      // The result repeats the text as the turn's error.
      if (isMain && this.#turn) this.#turn.sdkError = message.error
      return
    }
    this.#decoder.assistant(message)
    const usage = message.message?.usage
    if (isMain && usage && this.#turn) {
      this.#turn.model = message.message?.model
      const outputTokens = usage.output_tokens
      this.#emit('status', {
        status: 'Generating...',
        isRunning: true,
        contextTokens: contextTokens(usage),
        ...(outputTokens !== undefined && { outputTokens }),
      })
    }
    if (isMain) this.#awaitModel()
  }

  /** The model may not be silent for ever. Tools and the user take the time that they need. */
  #awaitModel(): void {
    if (this.#decoder.hasOpenTools) this.#watchdog.stop()
    else this.#watchdog.arm()
  }

  #onResult(message: ClaudeMessage): void {
    if (isResumeTargetMissing(message)) return void this.#onInvalidResume(message.errors?.join('\n') ?? '')
    const turn = this.#turn
    if (!turn) return
    turn.add(readUsage(message, turn.model))
    if (this.#agentSessionId) this.#resume = { sessionId: this.#agentSessionId, isWritten: true }
    const error = message.is_error ? turnError(message, turn) : undefined
    if (!turn.hasQueuedInput) this.#finish(turn, error, message.result)
    else {
      // A message that came later is still to be answered, and the turn goes on with it.
      turn.heldEnd = () => this.#finish(turn, error, message.result)
      if (error && !turn.isCancelled) this.#emit('error', { ...error, isTerminal: false })
    }
  }

  // The process

  #connect(): Promise<OpenConnection> {
    if (this.#isStale && !this.#turn?.isTaken) void this.#drop()
    this.#link ??= this.#openLink()
    return this.#link.opened
  }

  #openLink(): Link {
    const isCurrent = () => this.#link === link
    const opened = this.#options
      .connect(
        {
          model: this.#model,
          providerId: this.#providerId,
          effort: toSdkEffort(this.#effort),
          fastMode: this.#options.start.fastMode ?? false,
          permissionMode: this.#wantedMode(),
          extraDirs: this.#extraDirs,
          resume: this.#resume,
        },
        {
          onMessage: (message) => {
            if (isCurrent()) this.#onMessage(message)
          },
          onEnd: (explanation) => {
            if (isCurrent()) this.#onProcessEnd(explanation)
          },
          canUseTool: this.#canUseTool,
          areToolsDisabled: () => this.#turn?.toolsDisabled ?? false,
        },
      )
      .then(
        (open) => {
          link.open = open
          if (isCurrent()) return open
          void open.connection.close()
          throw new DOMException('aborted', 'AbortError')
        },
        (error) => {
          if (isCurrent()) this.#link = undefined
          throw error
        },
      )
    opened.catch(() => undefined)
    const link: Link = { opened }
    this.#processMode = this.#wantedMode()
    this.#isStale = false
    this.#hasSessionGrants = false
    return link
  }

  /** Ends the process. The next message starts another one. */
  async #drop(): Promise<void> {
    const link = this.#link
    this.#link = undefined
    this.#forgetProcess()
    await link?.open?.connection.close()
  }

  #forgetProcess(): void {
    this.#interactions.dismissAll('deny', 'process_exit')
    this.#decoder.finish('process')
    for (const taskId of this.#backgroundTasks) {
      this.#emit('agent_task_update', { provider: 'claude-code', taskId, status: 'stopped' })
    }
    this.#backgroundTasks.clear()
    this.#taskParents.clear()
  }

  #onProcessEnd(explanation: string): void {
    this.#link = undefined
    this.#forgetProcess()
    this.#log.warn('Claude Code ended unexpectedly', { sessionId: this.id, explanation })
    const message = `Claude Code ended unexpectedly${explanation ? `: ${explanation}` : '.'}`
    if (this.#turn) this.#finish(this.#turn, { message, reason: 'process_exit' })
  }

  /** The conversation to go on with is gone. The engine decides whether a new one may take its place. */
  async #onInvalidResume(explanation: string): Promise<void> {
    const resume = this.#resume
    void this.#drop()
    const clearing = resume ? this.#clearResume(resume) : Promise.resolve(false)
    this.#deliveries = this.#deliveries.then(() => clearing)
    if (await clearing) {
      const turn = this.#turn
      if (!turn || this.#isClosed) return
      for (const input of turn.inputs) {
        const { message } = input
        if (message) this.#deliver(turn, input, async () => message)
      }
      return
    }
    if (this.#isClosed) return
    const message = explanation || 'Claude 会话已失效，且本地会话 ID 已被并发更新，未执行自动覆盖。请重试。'
    const error = { message, reason: 'resume_session_not_found' }
    if (this.#turn) this.#finish(this.#turn, error)
    else this.#emit('error', { ...error, isTerminal: true })
    await this.close({ reason: 'unrecoverable invalid resume' })
  }

  async #clearResume({ sessionId, isWritten }: ClaudeResume): Promise<boolean> {
    const { onInvalidResumeSession } = this.#options.start
    if (isWritten && (this.#wasResumeCleared || !onInvalidResumeSession)) return false
    this.#wasResumeCleared ||= isWritten ?? false
    try {
      if (isWritten && !(await onInvalidResumeSession?.(sessionId))) {
        this.#log.warn('invalid resume CAS did not match; refusing to overwrite concurrent session id')
        return false
      }
    } catch (error) {
      this.#log.warn('invalid resume CAS failed', { error: errorText(error) })
      return false
    }
    this.#resume = undefined
    this.#agentSessionId = undefined
    this.#log.info('invalid resume id cleared; switching to a fresh Claude conversation')
    return true
  }

  async close({ reason }: CloseReason): Promise<void> {
    if (this.#isClosed) return
    this.#isClosed = true
    this.#interactions.dismissAll('deny', 'session_closed')
    const turn = this.#turn
    if (turn) turn.isCancelled = true
    const ended = this.#drop()
    if (turn) this.#finish(turn)
    this.events.end()
    this.#noteClosed()
    this.#log.debug('closed', { sessionId: this.id, reason })
    await ended
  }

  detach(reason: CloseReason): Promise<void> {
    return this.close(reason)
  }

  // Settings

  async setModel(model: string, providerId: string | null = this.#providerId): Promise<void> {
    this.#requireOpen()
    if (model === this.#model && providerId === this.#providerId) return
    this.#model = model
    this.#providerId = providerId
    const open = await this.#opened()
    if (open && !(await open.setModel(model, providerId))) this.#isStale = true
  }

  async setEffort(effort: string | null): Promise<void> {
    this.#requireOpen()
    if (this.#options.start.reviewMode) return
    this.#effort = effort
    const open = await this.#opened()
    await open?.connection.query.applyFlagSettings({ effortLevel: toSdkEffort(effort) ?? null })
  }

  async setExtraDirs(dirs: readonly string[]): Promise<void> {
    this.#requireOpen()
    if (JSON.stringify(dirs) === JSON.stringify(this.#extraDirs)) return
    this.#extraDirs = [...dirs]
    this.#isStale = true
  }

  async setPermissionMode(mode: string): Promise<void> {
    this.#requireOpen()
    if (this.#options.start.reviewMode) {
      return this.#log.info('setPermissionMode ignored for host-owned hard read-only session')
    }
    if (mode === this.#permissionMode) return
    this.#permissionMode = mode
    // What was allowed for the session was allowed under the old mode. A new process knows nothing of it.
    if (this.#hasSessionGrants) this.#isStale = true
    if (this.#planMode || this.#processMode === 'plan') return
    const outcome = mode === 'bypassPermissions' ? 'allow' : 'deny'
    this.#interactions.dismissAll(outcome, `permission_mode_changed_to_${mode}`)
    await this.#syncMode()
  }

  async setPlanMode(enabled: boolean): Promise<void> {
    this.#requireOpen()
    if (this.#options.start.reviewMode || enabled === this.#planMode) return
    this.#planMode = enabled
    if (this.#turn) return
    const outcome = !enabled && this.#permissionMode === 'bypassPermissions' ? 'allow' : 'deny'
    this.#interactions.dismissAll(outcome, `plan_mode_${enabled ? 'enabled' : 'disabled'}`)
    await this.#syncMode()
  }

  getExecutionPlanMode(): boolean | null {
    return this.#processMode === undefined ? null : this.#processMode === 'plan'
  }

  #wantedMode(): ClaudePermissionMode {
    return this.#planMode ? 'plan' : sdkMode(this.#permissionMode)
  }

  #rememberMode(mode: string | undefined): void {
    if (mode === 'plan' || mode === 'default' || mode === 'acceptEdits') this.#processMode = mode
  }

  async #syncMode(): Promise<void> {
    if (this.#wantedMode() === this.#processMode) return
    const open = await this.#opened()
    const wanted = this.#wantedMode()
    if (!open || wanted === this.#processMode) return
    await open.connection.query.setPermissionMode(wanted)
    this.#processMode = wanted
  }

  /** The process, if one runs or is being started. */
  #opened(): Promise<OpenConnection | undefined> {
    return this.#link?.opened.catch(() => undefined) ?? Promise.resolve(undefined)
  }

  #syncModeSoon(): void {
    this.#syncMode().catch((error) => {
      this.#log.warn('plan turn end setPermissionMode failed', { error: errorText(error) })
    })
  }

  // Operations on the conversation

  async stopBackgroundTask(taskId: string): Promise<void> {
    this.#requireOpen()
    await this.#link?.open?.connection.query.stopTask(taskId)
  }

  async compactSession(instructions?: string) {
    this.#requireOpen()
    if (this.#turn) throw new Error('A turn is running.')
    if (!this.#resume) return { noop: true }
    const sent = this.send({ type: 'user', content: instructions ? `/compact ${instructions}` : '/compact' })
    const turn = this.#turn as Turn | undefined
    await sent
    await turn?.ended
    return turn?.compacted ?? { noop: true }
  }

  async previewRewindFiles(userUuid: string): Promise<RewindFilesResult> {
    this.#requireOpen()
    try {
      const { connection } = await this.#connect()
      return await connection.query.rewindFiles(userUuid, { dryRun: true })
    } catch (error) {
      return { canRewind: false, error: errorText(error), filesChanged: [], insertions: 0, deletions: 0 }
    }
  }

  async commitRewindFiles(userUuid: string, priorAssistantUuid: string | null): Promise<RewindFilesResult> {
    this.#requireOpen()
    if (this.#turn) throw new Error('A turn is running.')
    let result: RewindFilesResult
    try {
      const { connection } = await this.#connect()
      result = await connection.query.rewindFiles(userUuid, { dryRun: false })
    } catch (error) {
      result = { canRewind: false, error: errorText(error) }
      this.#log.warn('commitRewindFiles: rewindFiles failed, continuing (forkSession on next send will retry)', result)
    }
    const sessionId = this.#agentSessionId
    this.#resume = sessionId && priorAssistantUuid ? { sessionId, at: priorAssistantUuid, isWritten: true } : undefined
    if (!this.#resume) this.#agentSessionId = undefined
    await this.#drop()
    return result
  }

  #requireOpen(): void {
    if (this.#isClosed) throw new Error('The conversation with Claude Code is closed.')
  }

  #emit<T extends AgentEventType>(type: T, data: AgentEventData[T], agentMeta?: AgentMeta): void {
    this.events.push({ type, data, source: 'claude-code', ...(agentMeta && { agentMeta }) } as AgentEvent)
  }
}

/** "bypassPermissions" is answered here: Claude Code refuses it to some users, and can't enter it later on. */
const sdkMode = (mode: string): ClaudePermissionMode => (mode === 'acceptEdits' ? 'acceptEdits' : 'default')

const SDK_EFFORTS: Readonly<Record<string, ClaudeEffort>> = {
  minimal: 'low',
  low: 'low',
  medium: 'medium',
  high: 'high',
  xhigh: 'xhigh',
  max: 'max',
  ultra: 'max',
}

const toSdkEffort = (effort: string | null) => (effort ? SDK_EFFORTS[effort] : undefined)

/** Claude Code reads what is named so. */
const mentionFile = (path: string) => (/\s/.test(path) ? `@"${path}"` : `@${path}`)

function toClaudeMessage(
  uuid: ClaudeUserMessage['uuid'],
  { text, images }: Awaited<ReturnType<typeof readUserInput>>,
): ClaudeUserMessage {
  const blocks: ClaudeInputBlock[] = images.map(({ mediaType, data }) => ({
    type: 'image',
    source: { type: 'base64', media_type: mediaType, data },
  }))
  if (text) blocks.push({ type: 'text', text })
  const content = images.length ? blocks : text
  return { type: 'user', uuid, parent_tool_use_id: null, message: { role: 'user', content } }
}

const isResumeTargetMissing = ({ startup_failure_reason: reason, errors = [] }: ClaudeMessage) =>
  reason === 'resume_target_not_found' ||
  errors.some((text) => text.startsWith('No conversation found with session ID'))

function turnError({ result, errors, api_error_status: status }: ClaudeMessage, { sdkError }: Turn): AgentErrorData {
  return {
    message: result || errors?.join('\n') || 'Claude Code failed.',
    ...(sdkError && { sdkError }),
    ...(status && { errorStatus: status }),
  }
}

function retryNotice(message: ClaudeMessage): AgentErrorData {
  const { error = 'unknown', error_status: status, attempt = 1, max_retries: attempts = attempt } = message
  const seconds = Math.max(1, Math.round((message.retry_delay_ms ?? 0) / 1000))
  return {
    message: `The model request failed (${status ?? error}). Trying again in ${seconds} s (${attempt}/${attempts}).`,
    isTerminal: false,
    willRetry: true,
    sdkError: error,
    ...(status && { errorStatus: status }),
  }
}
