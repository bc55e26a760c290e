/*
 * Offers the engine an ordinary session handle while the agent itself runs on another computer. A
 * message opens a run if there is none and goes out over it; states, events and questions come
 * back through the callbacks given to that run. What a run reports counts only while it is the
 * current one, so a late word from a replaced run changes nothing. Settings and the conversation's
 * id are kept here, which lets a new run follow a lost one. Each end of a run puts the state back
 * to rest and wakes those who wait for a change.
 */
import type { AgentErrorData, AgentEventData, SessionEvent } from '@marnu/maker-shared/agentEvents'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { TurnRights } from '@marnu/maker-shared/authority'
import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import { isRecord } from '@marnu/maker-shared/records'
import type { TaskOutput } from '@marnu/maker-shared/subagents'
import { type Agents, EventQueue, readUserInput } from '../../../agents'
import type { LocalAccess } from '../../../agents/types'
import {
  AgentNotAuthenticatedError,
  type AgentSendOptions,
  type AgentSessionHandle,
  type AgentStartOptions,
  type AgentUserMessage,
  type CloseReason,
  type CompactionResult,
  type InteractionResolver,
  SteerRefusedError,
} from '../../../engine/types'
import { type Clock, systemClock } from '../../../foundation/clock'
import { errorCode, errorText } from '../../../foundation/errorCode'
import type { Logger } from '../../../foundation/types'
import type { FindTools } from '../../../tools'
import type { FarMessage } from '../host/startRequest'
import { RUN_TIMING } from '../line/limits'
import { isPassingFault } from '../line/runLine'
import { FarError } from '../line/talk'
import type { AskRuns, RunTiming } from '../line/types'
import { AT_REST, type FarState, readState } from '../state'
import { Changes } from './changes'
import { FarRun } from './farRun'
import { describePlace } from './placeNote'
import { asOfLocalAgent, ToldCalls } from './toldCalls'

/** A stopped turn that has not ended by then ends with its run. */
const STOP_LIMIT_MS = 7000
/**
 * Counts the encoded form: 5 × 1024 × 1024 = 5,242,880 characters, in base64 about 3.9 million
 * bytes of picture.
 */
const MAX_INLINE_IMAGE_CHARS = 5 * 1024 * 1024

export interface AgentElsewhereDeps {
  readonly ask: AskRuns
  readonly agents: Pick<Agents, 'openLocalAccess' | 'findCustomizations' | 'ensureProgram'>
  /** The app's own tools, and the servers that the user has added. */
  readonly findTools: FindTools
  readonly log: Logger
  readonly clock?: Clock
  readonly timing?: Partial<RunTiming>
}

/**
 * Derived from what openLocalAccess expects of its callback, so a change there shows up here as a
 * type error.
 */
type Rules = ReturnType<Parameters<Agents['openLocalAccess']>[0]['rules']>

/**
 * A conversation whose agent works on another computer of the account, while its files, its tools and its questions are here.
 * When the other computer is lost, what the agent has begun here ends; the next message lets it go on where it was.
 */
export class AgentElsewhere implements AgentSessionHandle {
  readonly id: string
  readonly agentKind: AgentKind
  /**
   * Filled by #hearEvent and #emit, and ended by close.
   */
  readonly events = new EventQueue<SessionEvent>()
  readonly #start: AgentStartOptions
  readonly #deps: AgentElsewhereDeps
  readonly #timing: RunTiming
  readonly #access: LocalAccess
  /**
   * Set as soon as an opening begins, so that calls made meanwhile share it.
   */
  #run: Promise<FarRun> | undefined
  /**
   * The run whose reports count. It is set before the run has started, and so earlier than #run
   * resolves.
   */
  #current: FarRun | undefined
  #state: FarState = AT_REST
  /**
   * The conversation to resume. It outlives a run, and is dropped when the start options' callback
   * agrees to forget it.
   */
  #sessionId: string | undefined
  /**
   * A count and not a flag, since one send may end while another is still under way.
   */
  #sending = 0
  /**
   * Whether the agent has said or called anything since the last message. If not, an error asks
   * for the message to be repeated.
   */
  #isAnswered = false
  /** What the agent has said last in its turn: also where it says its plan. */
  #lastText = ''
  /**
   * Holds until a message brings other rights; one without rights goes by those of the message
   * before.
   */
  #rights: TurnRights = { trust: 'own', reach: 'ask' }
  #settings: Pick<AgentStartOptions, 'model' | 'effort' | 'permissionMode'> & {
    readonly providerId: string | null
    readonly fastMode: boolean
    readonly planMode: boolean
    readonly extraDirs: readonly string[]
    readonly writableDirs: readonly string[]
  }
  /**
   * Wakes waiters such as abort. Whatever can end a turn must call note() after it has changed the
   * state, or they would sleep until their limit.
   */
  readonly #changes: Changes
  readonly #toldCalls: ToldCalls
  /** Resolves when the conversation is closed, by whomever. */
  readonly whenClosed: Promise<void>
  /**
   * The constructor replaces this at once, because a promise runs its executor immediately.
   */
  #noteClosed: () => void = () => undefined
  #isClosed = false

  constructor(agentKind: AgentKind, start: AgentStartOptions, deps: AgentElsewhereDeps) {
    const { model, effort, permissionMode, providerId = null, fastMode = false, planMode = false } = start
    const { extraDirs = [], writableDirs = [] } = start
    this.whenClosed = new Promise((resolve) => {
      this.#noteClosed = resolve
    })
    this.id = start.sessionId
    this.agentKind = agentKind
    this.#start = start
    this.#deps = deps
    this.#timing = { ...RUN_TIMING, ...deps.timing }
    this.#changes = new Changes(deps.clock ?? systemClock)
    this.#toldCalls = new ToldCalls(this.#changes)
    this.#sessionId = start.resumeSessionId
    const modes = { model, effort, permissionMode, providerId, fastMode, planMode }
    this.#settings = { ...modes, extraDirs, writableDirs }
    this.#access = deps.agents.openLocalAccess({
      sessionId: this.id,
      workingDir: start.workingDir,
      log: deps.log,
      onDismissed: (dismissal) => this.#emit('interaction_dismissed', dismissal),
      // Functions and not values: whenever the access calls them it gets the settings and rights
      // of that moment. They read fields that must be set before.
      rules: () => this.#rules(),
      trust: () => this.#rights.trust,
    })
  }

  get model(): string {
    return this.#settings.model
  }

  get requestSessionId(): string | undefined {
    return this.#sessionId
  }

  isTurnRunning(): boolean {
    // The count covers the time from send until the other computer has reported a running turn, in
    // which the state still says rest.
    return this.#sending > 0 || this.#state.isTurnRunning
  }

  hasBackgroundTask(): boolean {
    return this.#state.hasBackgroundTask
  }

  getExecutionPlanMode(): boolean | null {
    return this.#state.isPlanning
  }

  setInteractionResolver(resolver: InteractionResolver | undefined): void {
    this.#access.setResolver(resolver)
  }

  #rules(): Rules {
    const { permissionMode: mode, extraDirs, writableDirs, planMode } = this.#settings
    return {
      ...{ mode, extraDirs, writableDirs, workingDir: this.#start.workingDir },
      isPlanning: this.#state.isPlanning ?? planMode,
      isReview: this.#start.reviewMode ?? false,
      toolsDisabled: this.#rights.reach === 'words',
      trustedServers: [],
    }
  }

  // The run

  /** Begins before the first message, so that a computer that can't be reached is told of at once. */
  async prepare(): Promise<void> {
    await this.#connect()
  }

  #connect(): Promise<FarRun> {
    // A second caller gets the opening that is under way, so that two messages don't begin two
    // runs.
    const opening = this.#run ?? this.#open()
    this.#run = opening
    // A failed opening is forgotten, so the next message tries again. The comparison protects a
    // newer opening from being cleared. The caller still gets the failure from the promise that is
    // returned.
    opening.catch(() => {
      if (this.#run === opening) this.#run = undefined
    })
    return opening
  }

  /**
   * Gathers the note about the place and the tools, makes the run current, and only then starts
   * it. On failure the run is ended and the error is put into a form that the engine understands.
   */
  async #open(): Promise<FarRun> {
    const { workingDir, title, userPrompt, reviewMode, signal } = this.#start
    const { ask, log, clock, agents, findTools } = this.#deps
    const { agentKind, id: sessionId } = this
    const { model, providerId, effort, fastMode, planMode, extraDirs, writableDirs } = this.#settings
    const [note, { caller, servers }] = await Promise.all([
      describePlace({ agentKind, workingDir, extraDirs, writableDirs }, agents.findCustomizations),
      findTools({ sessionId, agentKind, workingDir }),
    ])
    // The conversation may have been closed during the wait above. Without this a run would begin
    // that nobody ends.
    this.#requireOpen()
    // The type is written out because the callbacks name run within its own initializer.
    const run: FarRun = new FarRun({
      ...{ sessionId, workingDir, ask, clock, caller, timing: this.#timing, access: this.#access },
      // A review only reads.
      servers: reviewMode ? [] : servers,
      ensureProgram: agents.ensureProgram,
      whenTold: (call) => this.#toldCalls.whenTold(call),
      answer: (method, args, stopped) => this.#answer(method, args, stopped),
      hear: (topic, data) => this.#hear(run, topic, data),
      onLost: (error) => {
        // An app that has begun anew knows nothing of the run.
        const isPassing = isPassingFault(error) || errorCode(error) === 'REMOTE_AGENT_NOT_FOUND'
        const reason = isPassing ? 'remote_agent_lost' : 'remote_agent_closed'
        this.#lose(run, { message: errorText(error), reason })
      },
    })
    // Before start, since #hear drops what comes from a run that is not current.
    this.#current = run
    const settings = { agentKind, model, providerId, effort, fastMode, planMode, note }
    try {
      await run.start(
        {
          ...settings,
          ...(this.#sessionId !== undefined && { resumeSessionId: this.#sessionId }),
          ...(title && { title }),
          ...(userPrompt && { userPrompt }),
        },
        signal,
      )
      return run
    } catch (error) {
      log.warn('an agent on another computer did not begin', { sessionId, error: errorText(error) })
      // Clears the current run as well, so the next message opens another.
      this.#end(run, errorText(error))
      if (!(error instanceof FarError)) throw unreachable(error)
      // Only the name of an error comes over the line. The engine's own class is restored here so
      // that a missing login can be recognised by it.
      throw error.kind === 'AgentNotAuthenticatedError' ? new AgentNotAuthenticatedError(error.message) : error
    }
  }

  #end(run: FarRun, reason: string): void {
    run.end(reason)
    // The run given is ended in any case, but the shared fields belong to the current one. An old
    // run must not dismiss the questions of its successor.
    if (this.#current !== run) return
    this.#current = undefined
    this.#run = undefined
    this.#access.dismissAll('process_exit')
    this.#state = AT_REST
    // Comes after the state is at rest, so that a waiting abort finds the turn ended when it
    // looks.
    this.#changes.note()
  }

  /** The next message begins another run, which goes on with the conversation. */
  #lose(run: FarRun, error: AgentErrorData, isCancelled = false): void {
    if (this.#current !== run) return
    // Read before #end, which sets the state to rest.
    const wasRunning = this.#state.isTurnRunning
    this.#deps.log.warn('the agent on the other computer is lost', { sessionId: this.id, error: error.message })
    this.#end(run, error.message)
    // Whoever waits for a message to be taken hears that it was not.
    if (!wasRunning) return
    // A turn that was being stopped ends as cancelled. Otherwise it ends in an error, which asks
    // to repeat the message if the agent had not yet said or called anything.
    if (isCancelled) this.#emit('done', { status: 'cancelled', reason: error.reason ?? 'remote_agent_lost' })
    else this.#emit('error', { ...error, isTerminal: true, ...(!this.#isAnswered && { mustRepeatInput: true }) })
  }

  // What the other computer says

  #hear(run: FarRun, topic: string, data: unknown): void {
    if (this.#current !== run) return
    if (topic === 'state') {
      this.#state = readState(data)
      // A state without an id keeps the one already known, so the conversation can still be
      // resumed after a loss.
      this.#sessionId = this.#state.requestSessionId ?? this.#sessionId
      // A report may say that the turn is over, which is what abort waits for.
      this.#changes.note()
    } else if (topic === 'event') this.#hearEvent(data)
    else if (topic === 'ended') {
      this.#lose(run, { message: 'The agent on the other computer has ended.', reason: 'remote_agent_closed' })
    }
  }

  #hearEvent(value: unknown): void {
    // What does not have the form of an event is dropped without ending the run.
    if (!isRecord(value) || typeof value.type !== 'string' || !isRecord(value.data)) return
    // The source is set here and overrides whatever the other computer has put there.
    const told = { ...value, source: this.agentKind } as unknown as SessionEvent
    const event = asOfLocalAgent(told, this.#start.workingDir)
    // Those who are asked here are told here.
    if (event.type === 'interaction_dismissed')
      return void this.#access.withdraw(event.data.requestId, event.data.reason)
    // Partial text and an empty final one leave the last text as it is. It serves as the plan if a
    // plan review brings none.
    if (event.type === 'text') this.#lastText = (event.data.isFinal && event.data.text) || this.#lastText
    if (event.type === 'text' || event.type === 'tool_use') this.#isAnswered = true
    this.events.push(event)
    // After the push, so that a call waiting in whenTold goes on only once its event is in the
    // queue. Listeners can then look at the files before the call changes them.
    this.#toldCalls.note(event)
  }

  async #answer(method: string, args: unknown, signal: AbortSignal): Promise<unknown> {
    if (method === 'question' && isRecord(args)) return this.#settle(args as unknown as InteractionRequest, signal)
    if (method !== 'forget-conversation') throw new Error(`"${method}" is not known here`)
    // Without the callback, or for an id that is no text, nothing is forgotten and the answer is
    // false.
    const isForgotten = typeof args === 'string' && (await this.#start.onInvalidResumeSession?.(args))
    // The next run then begins without resumeSessionId.
    if (isForgotten) this.#sessionId = undefined
    return isForgotten === true
  }

  /**
   * Brings a question of the far agent before the local rules and the user. A permission goes
   * through decide, plans and the agent's own questions go to ask, and any other kind is denied.
   */
  async #settle(request: InteractionRequest, signal: AbortSignal): Promise<InteractionDecision> {
    const { kind, requestId } = request
    if (kind === 'permission') {
      const { toolName, input, toolUseId = requestId } = request
      // Those tools are here, and the call itself is asked about.
      if (toolName.startsWith('mcp__')) return { kind, behavior: 'allow' }
      // If the agent gives up its question, it is withdrawn here too, so the user isn't left with
      // one that nobody waits for.
      signal.addEventListener('abort', () => this.#access.withdraw(requestId), { once: true })
      const answer = await this.#access.decide({ toolName, toolCallId: toolUseId, input }, requestId)
      if (answer.behavior === 'deny') return { kind, ...answer }
      // The input is sent back only if the decision carries one; otherwise the agent keeps its
      // own.
      return { kind, behavior: 'allow', ...(answer.input && { updatedInput: answer.input }) }
    }
    // Some plans come blank because the agent has written them as text just before.
    if (kind === 'plan_review' && !request.plan.trim()) return this.#access.ask({ ...request, plan: this.#lastText })
    if (kind === 'plan_review' || kind === 'ask_user_question') return this.#access.ask(request)
    return { kind, behavior: 'deny', reason: 'interaction_unavailable' }
  }

  #emit<Type extends 'error' | 'done' | 'interaction_dismissed'>(type: Type, data: AgentEventData[Type]): void {
    this.events.push({ type, data, source: this.agentKind } as SessionEvent)
  }

  // Turns

  async send(message: AgentUserMessage, options: AgentSendOptions = {}): Promise<void> {
    this.#requireOpen()
    const { signal, rights, onTranscriptUserEntry } = options
    // Must be set before the message is encoded, which reads the reach, and before the first tool
    // call asks for the rules.
    if (rights) this.#rights = rights
    this.#isAnswered = false
    this.#lastText = ''
    // Counted before connecting, so the turn already shows as running while a run is still being
    // opened.
    this.#sending += 1
    try {
      const run = await this.#connect()
      // Resolves when the other computer has taken the message, not at the end of the turn. If the
      // run is lost before that, the caller gets the error.
      const taken = await run.ask('send', await this.#encode(message), signal)
      if (isRecord(taken) && typeof taken.entry === 'string') onTranscriptUserEntry?.(taken.entry)
    } finally {
      this.#sending -= 1
      // Also after a failure, since the lower count may be what a waiter needs.
      this.#changes.note()
    }
  }

  async steer(message: AgentUserMessage): Promise<void> {
    const run = this.#current
    // Does not open a run: there is nothing to steer unless one is already there.
    if (!run?.can('steer')) throw new SteerRefusedError('The agent takes no messages while it works')
    try {
      await run.ask('steer', await this.#encode(message))
    } catch (error) {
      // An error named by the other computer passes through, unless it is itself a refusal.
      // Refusals and faults on this side, such as an unreadable picture, become a
      // SteerRefusedError.
      throw error instanceof FarError && error.kind !== 'SteerRefusedError'
        ? error
        : new SteerRefusedError(errorText(error))
    }
  }

  async #encode({ content }: AgentUserMessage): Promise<FarMessage> {
    // Files are only named, in backquotes, because the agent reads them through the tools here.
    // Pictures are sent along.
    const options = { nameFile: (file: string) => `\`${file}\``, maxEncodedImageBytes: MAX_INLINE_IMAGE_CHARS }
    const { text, images } = await readUserInput(content, options)
    return { text, images: [...images], isWordsOnly: this.#rights.reach === 'words' }
  }

  /** What runs here is stopped here, whether the other computer can be reached or not. */
  async abort(): Promise<void> {
    const run = this.#current
    if (!run) return
    // Ends the work of the run before anything waits for the other computer.
    run.stop()
    // A question left open would otherwise keep asking about a turn that is being stopped.
    this.#access.dismissAll('turn_aborted')
    if (await this.#changes.until(() => !this.isTurnRunning(), STOP_LIMIT_MS)) return
    // The run is given up after the limit. The last argument makes it end as cancelled, and since
    // no reason is given, remote_agent_lost is told.
    this.#lose(run, { message: 'The agent on the other computer did not stop.' }, true)
  }

  async close({ reason }: CloseReason): Promise<void> {
    if (this.#isClosed) return
    // Set first, so that an opening still under way fails at its check and no new message is
    // taken.
    this.#isClosed = true
    // Uses #end and not #lose, so closing sends no error or done event for a turn that was
    // running.
    if (this.#current) this.#end(this.#current, reason)
    this.events.end()
    this.#noteClosed()
  }

  /**
   * The same as closing: the run does not go on without this handle.
   */
  detach(reason: CloseReason): Promise<void> {
    return this.close(reason)
  }

  #requireOpen(): void {
    if (this.#isClosed) throw new Error('The conversation is closed.')
  }

  // Settings and more

  /** Nothing for an agent that does not run: the next one begins with all settings. */
  async #operate(name: string, ...args: readonly unknown[]): Promise<unknown> {
    // Waits for an opening under way, so a setting changed meanwhile still reaches that run. A
    // failed opening counts as no run.
    const run = await this.#run?.catch(() => undefined)
    return run?.can(name) ? run.ask(name, args) : null
  }

  /**
   * Without a provider the present one stays, while an explicit null clears it.
   */
  async setModel(model: string, providerId: string | null = this.#settings.providerId): Promise<void> {
    // Stored before the other computer is asked, so the next run has the new model even if this
    // one is lost meanwhile. The setters below keep the same order.
    this.#settings = { ...this.#settings, model, providerId }
    await this.#operate('setModel', model, providerId)
  }

  async setEffort(effort: string | null): Promise<void> {
    this.#settings = { ...this.#settings, effort }
    await this.#operate('setEffort', effort)
  }

  async setFastMode(fastMode: boolean): Promise<void> {
    this.#settings = { ...this.#settings, fastMode }
    await this.#operate('setFastMode', fastMode)
  }

  async setPlanMode(planMode: boolean): Promise<void> {
    this.#settings = { ...this.#settings, planMode }
    await this.#operate('setPlanMode', planMode)
  }

  /** Only this computer goes by it. */
  async setPermissionMode(permissionMode: string): Promise<void> {
    if (permissionMode === this.#settings.permissionMode) return
    // Before changeMode, because #rules reads the mode from the settings.
    this.#settings = { ...this.#settings, permissionMode }
    this.#access.changeMode(permissionMode)
  }

  async setExtraDirs(extraDirs: readonly string[]): Promise<void> {
    // Counts here from the next time the rules are read. The agent itself is told of the folders
    // in the note with which a run begins.
    this.#settings = { ...this.#settings, extraDirs }
  }

  async setWritableDirs(writableDirs: readonly string[]): Promise<void> {
    this.#settings = { ...this.#settings, writableDirs }
  }

  async requestGracefulStop(): Promise<boolean> {
    // Without a run, or with an agent that can't do it, the answer is null and so becomes false.
    return (await this.#operate('requestGracefulStop')) === true
  }

  async stopBackgroundTask(taskId: string): Promise<void> {
    await this.#operate('stopBackgroundTask', taskId)
  }

  async readTaskOutput(taskId: string): Promise<TaskOutput | null> {
    // Null also when no run is there or the agent has no such operation.
    return (await this.#operate('readTaskOutput', taskId)) as TaskOutput | null
  }

  async resumeBackgroundTask(taskId: string, prompt: string): Promise<unknown> {
    return this.#operate('resumeBackgroundTask', taskId, prompt)
  }

  async compactSession(instructions?: string): Promise<CompactionResult> {
    const result = await this.#operate('compactSession', instructions ?? null)
    // Anything but a record, such as the null for a missing run, is told as nothing having been
    // compacted.
    return isRecord(result) ? (result as CompactionResult) : { noop: true }
  }
}

/** By these words the user is told what to do. One that the other computer has named says it itself. */
function unreachable(error: unknown): Error {
  const text = errorText(error)
  // An error with a code that begins with REMOTE_AGENT_ keeps its text. Any other gets the prefix,
  // so "timeout" becomes "remote_agent_unreachable: timeout".
  return new Error(errorCode(error)?.startsWith('REMOTE_AGENT_') ? text : `remote_agent_unreachable: ${text}`)
}
