import { randomUUID } from 'node:crypto'
import type { AgentEventData, SessionEvent } from '@marnu/maker-shared/agentEvents'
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
import type { Emit } from '../shared/emit'
import { EventQueue } from '../shared/eventQueue'
import type { FolderTrust } from '../shared/folderTrust'
import { PendingInteractions } from '../shared/pendingInteractions'
import { ProcessLink } from '../shared/processLink'
import { AgentTurns } from '../shared/turns'
import type { CodexItem } from './appServer/protocol'
import { CodexConversation } from './conversation'
import { CodexFolder } from './folder'
import { CodexItems } from './items'
import { type OpenThreadDeps, openThread } from './openThread'
import { PlanReview } from './planReview'
import { answersAsText, asyncUserInputQuestions } from './questions'
import { ServerRequests } from './serverRequests'
import { CodexSubagents } from './subagents'
import { type CodexInput, type OpenCodex, textInput } from './thread'
import { TurnEvents } from './turnEvents'
import { type CodexSettings, initialSettings, turnParams } from './turnSettings'
import { toCodexInput } from './userInput'

export interface CodexSessionOptions extends OpenThreadDeps {
  readonly start: AgentStartOptions
  readonly log: Logger
  readonly folderTrust: FolderTrust
}

/**
 * One conversation with Codex. Its thread stays open between the turns; when its process has ended, the next message opens
 * it in another one.
 */
export class CodexSession implements AgentSessionHandle {
  readonly agentKind = 'codex'
  readonly asksWithoutHolding = true
  readonly id: string
  readonly events = new EventQueue<SessionEvent>()
  /** Resolves when the conversation is closed, by whomever. */
  readonly whenClosed: Promise<void>
  #noteClosed: () => void = () => undefined
  #isClosed = false

  readonly #options: CodexSessionOptions
  readonly #log: Logger
  readonly #settings: CodexSettings
  readonly #link: ProcessLink<OpenCodex>
  readonly #folder: CodexFolder
  readonly #conversation: CodexConversation
  readonly #interactions: PendingInteractions
  /** No change of the mode answers these. */
  readonly #lastingQuestions: PendingInteractions
  readonly #items: CodexItems
  readonly #subagents: CodexSubagents
  readonly #turns: AgentTurns<CodexInput>
  readonly #events: TurnEvents
  readonly #requests: ServerRequests
  readonly #planReview: PlanReview
  /** Codex' own reviewer can't be relied upon here: the user is asked instead. */
  #hasNoReviewer = false
  #compaction: { tokensBefore?: number } | undefined

  readonly #emit: Emit = (type, data, agentMeta) => {
    // Subagents go on when the turn has ended.
    const isBeside = type === 'agent_task_update' || agentMeta?.parentToolUseId !== undefined
    this.events.push({
      type,
      data,
      source: 'codex',
      ...(agentMeta && { agentMeta }),
      ...(isBeside && { turnScope: 'background' }),
    } as SessionEvent)
  }

  constructor(options: CodexSessionOptions) {
    const { start, log, folderTrust } = options
    this.#options = options
    this.#log = log
    this.id = start.sessionId
    this.whenClosed = new Promise((resolve) => {
      this.#noteClosed = resolve
    })
    this.#settings = initialSettings(start)
    this.#link = new ProcessLink((isCurrent) => this.#openThread(isCurrent))
    this.#folder = new CodexFolder(start.workingDir, folderTrust)
    this.#conversation = new CodexConversation(start, log)
    const onDismissed = (dismissal: AgentEventData['interaction_dismissed']) =>
      this.#emit('interaction_dismissed', dismissal)
    this.#interactions = new PendingInteractions({ log, onDismissed })
    this.#lastingQuestions = new PendingInteractions({ log, onDismissed })
    this.#items = new CodexItems(this.#emit)
    this.#subagents = new CodexSubagents({
      emit: this.#emit,
      onChildThread: (threadId) => {
        const connection = this.#link.current?.connection
        connection?.host.registerDescendant(threadId, connection.id)
      },
      interrupt: async (threadId, turnId) => this.#link.current?.connection.interruptThread(threadId, turnId),
    })
    this.#turns = new AgentTurns<CodexInput>({
      sessionId: this.id,
      log,
      emit: this.#emit,
      link: this.#link,
      interactions: this.#interactions,
      work: this.#describeWork(),
      hasBackgroundWork: () => this.#subagents.isWorking,
      toMessage: toCodexInput,
      // Each turn states all its settings.
      syncSettings: async () => {},
      requireOpen: () => this.#requireOpen(),
      dropProcess: () => this.#leaveThread(),
    })
    this.#planReview = new PlanReview({
      turns: this.#turns,
      interactions: this.#interactions,
      send: (text) => this.#sendBeside(text),
      leavePlanMode: () => {
        this.#settings.planMode = false
      },
    })
    this.#events = new TurnEvents({
      emit: this.#emit,
      log,
      open: () => this.#link.current,
      turns: this.#turns,
      items: this.#items,
      subagents: this.#subagents,
      onThreadBegun: () => this.#noteThread(),
      onRequestResolved: (id) => this.#requests.withdraw(id),
      onItem: (item, isComplete) => this.#onItem(item, isComplete),
      continues: () => this.#planReview.begin(),
      onReviewerFailed: () => {
        this.#hasNoReviewer = true
        this.#log.warn('Codex could not review a request by itself; from now on the user is asked')
      },
    })
    this.#requests = new ServerRequests({
      interactions: this.#interactions,
      refusesAll: () => this.#refusesAll(),
      mode: () => this.#settings.permissionMode,
      changesOf: (itemId) => this.#events.changesOf(itemId),
      onReason: (reason) => this.#sendBeside(reason),
    })
  }

  #describeWork() {
    const hasOpenTools = () => this.#items.hasOpenTools || this.#interactions.size > 0
    return {
      get hasOpenTools() {
        return hasOpenTools()
      },
      finish: (until: 'turn') => this.#items.finish(until),
    }
  }

  get model(): string {
    return this.#settings.model
  }

  get requestSessionId(): string | undefined {
    return this.#conversation.threadId
  }

  isTurnRunning(): boolean {
    return this.#turns.current !== undefined
  }

  hasBackgroundTask(): boolean {
    return this.#subagents.isWorking
  }

  setInteractionResolver(resolver: InteractionResolver | undefined): void {
    this.#interactions.setResolver(resolver)
    this.#lastingQuestions.setResolver(resolver)
  }

  /** Opens the thread before its first message, unless the user has to be asked first. */
  async prepare(): Promise<void> {
    if (!this.#folder.mustAsk()) await this.#link.connect()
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

  /** Codex hears this in the turn that runs, or in one of its own. No message of the user stands for it. */
  #sendBeside(text: string): void {
    this.#link.current?.connection.send({ id: randomUUID(), parts: [textInput(text)] })
  }

  #refusesAll(): boolean {
    const { current } = this.#turns
    return Boolean(this.#options.start.reviewMode || current?.isCancelled || current?.toolsDisabled)
  }

  // The thread

  async #openThread(isCurrent: () => boolean): Promise<OpenCodex> {
    const folder = await this.#folder.open((request) => this.#lastingQuestions.ask(request))
    if (!isCurrent()) throw new DOMException('aborted', 'AbortError')
    this.#events.expectNewThread()
    const { start, log } = this.#options
    return openThread(this.#options, {
      start,
      log,
      folder,
      settings: this.#settings,
      conversation: this.#conversation,
      turnParams: () => this.#turnParams(),
      onAccepted: (inputId) => this.#events.takeInput(inputId),
      onRefused: (inputId, error) => this.#onRefused(inputId, error),
      onRestarted: () => this.#onRestarted(),
      handlers: {
        onNotification: (method, params, threadId) => {
          if (isCurrent()) this.#events.receive(method, params, threadId)
        },
        onRequest: (method, params, id) => {
          const answered = this.#requests.answer(method, params, id)
          // The user takes the time that they need.
          this.#turns.awaitModel()
          return answered.finally(() => this.#turns.awaitModel())
        },
        onHostEnd: (explanation) => {
          if (isCurrent()) this.#onProcessEnd(explanation)
        },
      },
    })
  }

  #turnParams() {
    const { start } = this.#options
    const settings = this.#settings
    const permissionMode = settings.permissionMode === 'auto' && this.#hasNoReviewer ? 'ask' : settings.permissionMode
    return turnParams(
      { ...settings, permissionMode },
      {
        model: settings.model,
        isReview: start.reviewMode ?? false,
        toolsDisabled: this.#turns.current?.toolsDisabled ?? false,
      },
    )
  }

  #noteThread(): void {
    const threadId = this.#link.current?.connection.id
    if (threadId) this.#conversation.noteBegun(threadId)
  }

  #onRefused(inputId: string, error: Error): void {
    const turn = this.#turns.current
    const input = turn?.inputs.find(({ uuid }) => uuid === inputId)
    this.#log.warn('Codex did not take a message', { error: errorText(error) })
    if (!turn || !input) return
    input.refuse(error)
    if (turn.isTaken) return this.#turns.endWhenNothingWaits(turn)
    // Whatever is wrong with the thread, the next message opens it anew.
    void this.#leaveThread()
    this.#turns.finish(turn, { message: errorText(error), reason: 'start_failed', mustRepeatInput: true })
  }

  #onRestarted(): void {
    this.#emit('error', {
      message: "Codex's record of this conversation is gone. It goes on without knowing what was said before.",
      reason: 'conversation_restarted',
      isTerminal: false,
    })
  }

  #onProcessEnd(explanation: string): void {
    const open = this.#link.current
    this.#link.forget()
    void open?.connection.close()
    this.#forgetWork()
    this.#log.warn('Codex ended unexpectedly', { sessionId: this.id, explanation })
    const message = `Codex ended unexpectedly${explanation ? `: ${explanation}` : '.'}`
    this.#turns.endWithProcess({ message, reason: 'process_exit' })
  }

  /** The next message opens it again. */
  #leaveThread(reason = 'process_exit'): Promise<void> {
    const left = this.#link.drop(this.#turns.current?.isTaken ?? false)
    this.#forgetWork(reason)
    return left
  }

  #forgetWork(reason = 'process_exit'): void {
    this.#interactions.dismissAll('deny', reason)
    this.#lastingQuestions.dismissAll('deny', reason)
    this.#items.finish('process')
    this.#subagents.stopAll()
  }

  async close({ reason }: CloseReason): Promise<void> {
    if (this.#isClosed) return
    this.#isClosed = true
    const left = this.#leaveThread('session_closed')
    const turn = this.#turns.current
    if (turn) {
      turn.isCancelled = true
      this.#turns.finish(turn, { message: reason, reason: 'process_exit' })
    }
    this.events.end()
    this.#noteClosed()
    await left
    this.#conversation.release()
  }

  detach(reason: CloseReason): Promise<void> {
    return this.close(reason)
  }

  #requireOpen(): void {
    if (this.#isClosed) throw new Error('The conversation with Codex is closed.')
  }

  // Items that are more than something to show

  #onItem(item: CodexItem, isComplete: boolean): boolean {
    if (item.type === 'plan') {
      if (isComplete) this.#planReview.note(item.id, item.text ?? '')
      return true
    }
    if (item.type === 'contextCompaction') {
      if (isComplete) this.#emit('compact_boundary', { trigger: this.#compaction ? 'manual' : 'auto' })
      return false
    }
    const questions = asyncUserInputQuestions(item)
    if (!questions) return false
    if (isComplete) void this.#askBeside(item.id, questions)
    return true
  }

  /** Codex goes on meanwhile. */
  async #askBeside(itemId: string, questions: NonNullable<ReturnType<typeof asyncUserInputQuestions>>): Promise<void> {
    const requestId = `async:${itemId}`
    const decision = await this.#lastingQuestions.ask({
      kind: 'ask_user_question',
      requestId,
      questions,
      delivery: 'async',
    })
    const answer = answersAsText(questions, decision)
    if (answer && !this.#isClosed) this.#sendBeside(answer)
  }

  // Settings

  async setModel(model: string, providerId: string | null = this.#settings.providerId): Promise<void> {
    this.#requireOpen()
    const settings = this.#settings
    if (model === settings.model && providerId === settings.providerId) return
    const isReached = this.#link.current?.setModel(model, providerId) ?? true
    if (!isReached && this.#subagents.isWorking) {
      throw new Error('These models need another process, and Codex still works in the background. Stop that first.')
    }
    settings.model = model
    settings.providerId = providerId
    this.#hasNoReviewer = false
    // The thread knows the size of the model's context window.
    this.#link.markStale()
  }

  async setEffort(effort: string | null): Promise<void> {
    this.#requireOpen()
    this.#settings.effort = effort
  }

  async setFastMode(enabled: boolean): Promise<void> {
    this.#requireOpen()
    this.#settings.fastMode = enabled
  }

  async setExtraDirs(dirs: readonly string[]): Promise<void> {
    this.#requireOpen()
    if (dirs.join('\n') !== this.#settings.extraDirs.join('\n')) this.#link.markStale()
    this.#settings.extraDirs = [...dirs]
  }

  async setWritableDirs(dirs: readonly string[]): Promise<void> {
    this.#requireOpen()
    const isNarrower = this.#settings.writableDirs.some((dir) => !dirs.includes(dir))
    this.#settings.writableDirs = [...dirs]
    if (isNarrower) this.#narrow()
  }

  async setPermissionMode(mode: string): Promise<void> {
    this.#requireOpen()
    if (this.#options.start.reviewMode) {
      return this.#log.info('setPermissionMode ignored for host-owned hard read-only session')
    }
    const before = this.#settings.permissionMode
    if (mode === before) return
    this.#settings.permissionMode = mode
    const outcome = mode === 'bypassPermissions' ? 'allow' : 'deny'
    this.#interactions.dismissAll(outcome, `permission_mode_changed_to_${mode}`)
    const isNarrower = before === 'bypassPermissions' || (before === 'auto' && mode === 'ask')
    if (isNarrower) this.#narrow()
  }

  /** A turn keeps the rights that it began with, so one that has more than it may is stopped. */
  #narrow(): void {
    if (this.#turns.current) void this.abort()
  }

  async setPlanMode(enabled: boolean): Promise<void> {
    this.#requireOpen()
    if (!this.#options.start.reviewMode) this.#settings.planMode = enabled
  }

  getExecutionPlanMode(): boolean {
    return this.#settings.planMode
  }

  // Operations on the conversation

  async stopBackgroundTask(taskId: string): Promise<void> {
    this.#requireOpen()
    await this.#subagents.stop(taskId)
  }

  async compactSession(): Promise<CompactionResult> {
    this.#requireOpen()
    if (this.#turns.current) throw new Error('A turn is running.')
    if (!this.#conversation.threadId) return { noop: true }
    const { connection } = await this.#link.connect()
    const turn = this.#turns.begin()
    turn.isTaken = true
    this.#compaction = {}
    try {
      await connection.host.request('thread/compact/start', { threadId: connection.id })
      await turn.ended
      return {}
    } catch (error) {
      this.#turns.finish(turn, { message: errorText(error) })
      throw error
    } finally {
      this.#compaction = undefined
    }
  }
}
