import type { AgentErrorData, AgentEvent } from '@marnu/maker-shared/agentEvents'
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
import { PendingInteractions } from '../shared/pendingInteractions'
import { BackgroundTasks } from './backgroundTasks'
import { ClaudeConversation, type ClaudeResume } from './conversation'
import { ClaudeDecoder, type Emit } from './decoder'
import { readMcpPolicy } from './mcpTools'
import { ClaudeMessages } from './messages'
import { ClaudeModes } from './modes'
import { createPermissionAnswers, type McpToolApprovalPolicy, type ReviewPermission } from './permissions'
import { type OpenConnection, ProcessLink } from './processLink'
import type { ClaudeCanUseTool, ClaudeEffort, ClaudeMessage, ClaudePermissionMode, RewindFilesResult } from './protocol'
import { toSdkEffort } from './translate'
import { ClaudeTurns } from './turns'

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
 * another one that goes on where the first one was.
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
  readonly #tasks: BackgroundTasks
  readonly #turns: ClaudeTurns
  readonly #messages: ClaudeMessages
  readonly #canUseTool: ClaudeCanUseTool

  readonly #emit: Emit = (type, data, agentMeta) =>
    this.events.push({ type, data, source: 'claude-code', ...(agentMeta && { agentMeta }) } as AgentEvent)

  #hasSessionGrants = false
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
    this.#decoder = new ClaudeDecoder(this.#emit)
    this.#tasks = new BackgroundTasks(this.#emit)
    const parts = { emit: this.#emit, link: this.#link, modes: this.#modes, decoder: this.#decoder }
    this.#turns = new ClaudeTurns({
      ...parts,
      sessionId: this.id,
      log,
      interactions: this.#interactions,
      requireOpen: () => this.#requireOpen(),
      dropProcess: () => this.#dropProcess(),
    })
    this.#messages = new ClaudeMessages({
      ...parts,
      conversation: this.#conversation,
      tasks: this.#tasks,
      turns: this.#turns,
      onInvalidResume: (explanation) => void this.#onInvalidResume(explanation),
    })
    this.#canUseTool = createPermissionAnswers({
      interactions: this.#interactions,
      mode: () => this.#modes.permissionMode,
      review: async (request, signal) =>
        this.#modes.permissionMode === 'auto' && options.reviewPermission
          ? options.reviewPermission(request, { sessionId: this.id, workingDir: start.workingDir, signal })
          : { verdict: 'ask' },
      mcpPolicy: (toolName, input) =>
        readMcpPolicy(options.mcpToolApprovalPolicy, this.#messages.mcpServers, { toolName, input, log }),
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
    return this.#turns.current !== undefined
  }

  hasBackgroundTask(): boolean {
    return this.#tasks.isWorking
  }

  setInteractionResolver(resolver: InteractionResolver | undefined): void {
    this.#interactions.setResolver(resolver)
  }

  /** Starts the process before its first message. */
  async prepare(): Promise<void> {
    await this.#link.connect()
  }

  // Turns

  send(message: AgentUserMessage, options: AgentSendOptions = {}): Promise<void> {
    return this.#turns.send(message, options)
  }

  abort(): Promise<void> {
    return this.#turns.abort()
  }

  async requestGracefulStop(): Promise<boolean> {
    return this.#turns.stopAfterTools()
  }

  // The process

  #openProcess(isCurrent: () => boolean): Promise<OpenConnection> {
    const { wanted: permissionMode } = this.#modes
    this.#modes.remember(permissionMode)
    this.#hasSessionGrants = false
    this.#messages.expectNewProcess()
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
        onMessage: whenCurrent((message) => this.#messages.receive(message)),
        onEnd: whenCurrent((explanation) => this.#onProcessEnd(explanation)),
        onForbidden: whenCurrent((error) => void this.#end(error)),
        canUseTool: this.#canUseTool,
        areToolsDisabled: () => this.#turns.current?.toolsDisabled ?? false,
      },
    )
  }

  #onProcessEnd(explanation: string): void {
    this.#link.forget()
    this.#forgetWork()
    this.#log.warn('Claude Code ended unexpectedly', { sessionId: this.id, explanation })
    const message = `Claude Code ended unexpectedly${explanation ? `: ${explanation}` : '.'}`
    const turn = this.#turns.current
    if (turn) this.#turns.finish(turn, { message, reason: 'process_exit' })
  }

  /** The next message starts another one. */
  #dropProcess(reason = 'process_exit'): Promise<void> {
    const dropped = this.#link.drop(this.#turns.current?.isTaken ?? false)
    this.#forgetWork(reason)
    return dropped
  }

  /** What a process did ends with it. */
  #forgetWork(reason = 'process_exit'): void {
    this.#interactions.dismissAll('deny', reason)
    this.#decoder.finish('process')
    this.#tasks.stopAll()
  }

  /** The conversation to go on with is gone. The engine decides whether a new one may take its place. */
  async #onInvalidResume(explanation: string): Promise<void> {
    void this.#dropProcess()
    const replaced = this.#conversation.replaceMissing()
    this.#turns.holdUntil(replaced)
    if (!(await replaced)) {
      const message = explanation || 'Claude 会话已失效，且本地会话 ID 已被并发更新，未执行自动覆盖。请重试。'
      return this.#end({ message, reason: 'resume_session_not_found' })
    }
    this.#emit('error', {
      message: "Claude Code's record of this conversation is gone. It goes on without knowing what was said before.",
      reason: 'conversation_restarted',
      isTerminal: false,
    })
    this.#turns.deliverAgain()
  }

  /** Ends the whole conversation with an error. */
  async #end(error: AgentErrorData): Promise<void> {
    if (this.#isClosed) return
    this.#turns.breakOff(error)
    await this.close({ reason: error.reason ?? error.message })
  }

  async close({ reason }: CloseReason): Promise<void> {
    if (this.#isClosed) return
    this.#isClosed = true
    const dropped = this.#dropProcess('session_closed')
    const turn = this.#turns.current
    if (turn) {
      turn.isCancelled = true
      // Nobody waits to hear whether it wrote down what it was asked.
      this.#turns.finish(turn, { message: reason, reason: 'process_exit' })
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
    await this.#syncMode()
  }

  async setPlanMode(enabled: boolean): Promise<void> {
    this.#requireOpen()
    if (this.#options.start.reviewMode || enabled === this.#modes.planMode) return
    this.#modes.planMode = enabled
    // A turn ends in the mode that it began in.
    if (this.#turns.current) return
    const outcome = !enabled && this.#modes.permissionMode === 'bypassPermissions' ? 'allow' : 'deny'
    this.#interactions.dismissAll(outcome, `plan_mode_${enabled ? 'enabled' : 'disabled'}`)
    await this.#syncMode()
  }

  #syncMode(): Promise<void> {
    return this.#change(async () => {
      await this.#modes.sync()
      return true
    })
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
    const turn = this.#turns.current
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
    if (this.#turns.current) throw new Error('A turn is running.')
  }
}
