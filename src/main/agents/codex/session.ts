/*
 * Runs one conversation with Codex for the engine. A message goes through the turns to a process
 * link, which opens the thread on demand; what Codex reports comes back through the handlers given
 * to openThread and reaches the engine through the events queue. The session mostly wires its
 * helpers together. They share the link, the settings and the current turn, and often reach them
 * through callbacks that look them up at call time, because the process can be replaced while the
 * session lives. Closing is final: the setters throw afterwards.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import type { AgentEventData, SessionEvent } from '@marnu/maker-shared/agentEvents'
import { type JsonRecord, textOf } from '@marnu/maker-shared/records'
import type { TaskOutput } from '@marnu/maker-shared/subagents'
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
import { emitTo } from '../shared/emit'
import { EventQueue } from '../shared/eventQueue'
import type { FolderTrust } from '../shared/folderTrust'
import { PendingInteractions } from '../shared/pendingInteractions'
import { ProcessLink } from '../shared/processLink'
import { resumeRequest } from '../shared/resumeRequest'
import { AgentTurns } from '../shared/turns'
import type { AgentDeps, NoteReviewed, ReviewPermission } from '../types'
import type { CodexItem } from './appServer/protocol'
import { BackgroundCommands } from './commands'
import { CodexConversation } from './conversation'
import { CodexFolder } from './folder'
import { CodexItems } from './items'
import { type OpenThreadDeps, openThread } from './openThread'
import { PlanReview } from './planReview'
import { answersAsText, asyncUserInputQuestions } from './questions'
import { JudgedCalls } from './sandbox/judgedCalls'
import { SealedThoughts } from './sealedThoughts'
import { ServerRequests } from './serverRequests'
import { SettingsControl } from './settingsControl'
import { listCodexSkills } from './skills'
import { CodexSteering } from './steering'
import { CodexSubagents } from './subagents'
import { type CodexInput, type OpenCodex, textInput } from './thread'
import { HeldDiffs } from './turnDiff/heldDiffs'
import { TurnEvents } from './turnEvents'
import { UnfinishedScripts } from './unfinishedScripts'
import { UnreportedCalls } from './unreportedCalls'
import { toCodexInput } from './userInput'

export interface CodexSessionOptions extends OpenThreadDeps {
  readonly start: AgentStartOptions
  readonly log: Logger
  readonly folderTrust: FolderTrust
  readonly reviewPermission: ReviewPermission
  readonly noteReviewed: NoteReviewed
  readonly openAddress?: AgentDeps['openAddress']
}

/** The next message doesn't wait longer for subagents to stop. */
const STOP_LIMIT_MS = 5000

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
  /**
   * Replaced in the constructor by the resolve function of whenClosed. A promise runs its executor
   * at once, so this empty function doesn't outlive construction.
   */
  #noteClosed: () => void = () => undefined
  #isClosed = false

  readonly #options: CodexSessionOptions
  readonly #log: Logger
  readonly #settings: SettingsControl
  /**
   * Read `current` anew at each use and expect undefined: no process may be open yet, or the last
   * one may have been forgotten.
   */
  readonly #link: ProcessLink<OpenCodex>
  readonly #folder: CodexFolder
  readonly #conversation: CodexConversation
  readonly #interactions: PendingInteractions
  /** No change of the mode answers these. */
  readonly #lastingQuestions: PendingInteractions
  readonly #items: CodexItems
  readonly #commands: BackgroundCommands
  readonly #subagents: CodexSubagents
  readonly #turns: AgentTurns<CodexInput>
  readonly #steering: CodexSteering
  readonly #events: TurnEvents
  readonly #requests: ServerRequests
  readonly #planReview: PlanReview
  readonly #scripts: UnfinishedScripts
  readonly #judged: JudgedCalls
  readonly #unreported: UnreportedCalls
  readonly #diffs: HeldDiffs
  /**
   * True only while compactSession waits for its turn, so that #onItem can tell a compaction that
   * was asked for from one that Codex began by itself.
   */
  #isCompacting = false

  /**
   * Field initializers run in the order of declaration and before the constructor body, so
   * `events` has to stay above this line.
   */
  readonly #emit = emitTo(this.events, 'codex')

  /** Subagents and commands may go on when the turn has ended. */
  readonly #emitBeside = emitTo(this.events, 'codex', 'background')

  /**
   * The order matters where a helper is passed as a value: the link, the interactions, the
   * settings and the turns must exist before the objects that get them directly. What is wrapped
   * in an arrow function may be created later, as #requests is for forgetGrants, as long as
   * nothing calls it during construction.
   */
  constructor(options: CodexSessionOptions) {
    const { start, log, folderTrust } = options
    this.#options = options
    this.#log = log
    this.id = start.sessionId
    this.whenClosed = new Promise((resolve) => {
      this.#noteClosed = resolve
    })
    this.#link = new ProcessLink((isCurrent) => this.#openThread(isCurrent))
    this.#folder = new CodexFolder(start.workingDir, folderTrust, options.hosts)
    this.#conversation = new CodexConversation(start, log)
    const onDismissed = (dismissal: AgentEventData['interaction_dismissed']) =>
      this.#emit('interaction_dismissed', dismissal)
    this.#interactions = new PendingInteractions({ log, onDismissed })
    this.#lastingQuestions = new PendingInteractions({ log, onDismissed })
    this.#settings = new SettingsControl({
      start,
      log,
      link: this.#link,
      interactions: this.#interactions,
      hasBackgroundWork: () => this.hasBackgroundTask(),
      areToolsDisabled: () => this.#turns.current?.toolsDisabled ?? false,
      forgetGrants: () => this.#requests.forgetGrants(),
      stopWork: () => this.#stopWork(),
    })
    this.#items = new CodexItems({
      emit: this.#emit,
      emitBeside: this.#emitBeside,
      onLeftRunning: (item) => this.#onLeftRunning(item),
    })
    this.#diffs = new HeldDiffs(start.workingDir, this.#emit)
    // With no process open the optional chain gives undefined, so ending a command then resolves
    // without doing anything.
    this.#commands = new BackgroundCommands(this.#emitBeside, async (itemId) =>
      this.#link.current?.connection.endCommand(itemId),
    )
    this.#subagents = new CodexSubagents({
      emit: this.#emitBeside,
      usesOwnLogin: () => this.#link.current?.usesOwnLogin ?? false,
      providerOf: (model) => {
        const { usesOwnLogin, subagentModels } = this.#link.current ?? {}
        // These go the way of the session itself, and others may stand in for its provider.
        const isSessions = usesOwnLogin || model === this.model
        // Undefined means that there is no other provider to name. If the session runs on provider
        // A and the map leads model m to B, the result is B; if it leads m to A, or m is the
        // session's own model, the result is undefined.
        const providerId = isSessions ? undefined : subagentModels?.get(model)
        return providerId === this.#settings.current.providerId ? undefined : providerId
      },
      onChildThread: (threadId) => {
        const connection = this.#link.current?.connection
        connection?.host.registerDescendant(threadId, connection.id)
      },
      interrupt: async (threadId, turnId) => this.#link.current?.connection.interruptThread(threadId, turnId),
      leave: async (threadId, state) => this.#link.current?.connection.leaveSubagent(threadId, state),
      // Connects first, since the process may have ended after the subagent last worked. The
      // result tells how far this came: 'lost' when the thread could not be reopened, 'begun' when
      // it got a turn of its own, 'passed-on' when the main agent is sent a request to resume it
      // instead.
      goOn: async (threadId, prompt) => {
        const { connection, reopen } = await this.#link.connect()
        if (!(await reopen(threadId))) return 'lost'
        // Registered again, because this connection may be another one than that under which the
        // child thread first appeared.
        connection.host.registerDescendant(threadId, connection.id)
        if (await connection.startTurnOf(threadId, prompt)) return 'begun'
        this.#sendBeside(resumeRequest('followup_task', threadId, prompt))
        return 'passed-on'
      },
      tellAgent: (text) => {
        this.#link.current?.connection.tell(text).catch((error) => {
          log.warn('Codex does not know what its subagent has done', { error: errorText(error) })
        })
      },
    })
    const listSkills = () => listCodexSkills(options.hosts, { workingDir: start.workingDir })
    const toInput = (inputId: string, message: AgentUserMessage) => toCodexInput(inputId, message, listSkills)
    this.#turns = new AgentTurns<CodexInput>({
      sessionId: this.id,
      log,
      emit: this.#emit,
      link: this.#link,
      interactions: this.#interactions,
      work: this.#describeWork(),
      hasBackgroundWork: () => this.hasBackgroundTask(),
      toMessage: toInput,
      // Each turn states all its settings.
      syncSettings: async () => {},
      requireOpen: () => this.#requireOpen(),
      dropProcess: () => this.#leaveThread(),
    })
    this.#steering = new CodexSteering({
      turns: this.#turns,
      connection: () => this.#link.current?.connection,
      toInput,
    })
    this.#planReview = new PlanReview({
      turns: this.#turns,
      interactions: this.#interactions,
      send: (text) => this.#sendBeside(text),
      leavePlanMode: () => this.#settings.setPlanMode(false),
    })
    this.#scripts = new UnfinishedScripts({
      turns: this.#turns,
      log,
      hasOpenTools: () => this.#items.hasOpenTools || this.#unreported.hasScriptCalls,
      connection: () => this.#link.current?.connection,
      send: (text) => this.#sendBeside(text),
    })
    const thoughts = new SealedThoughts({
      turns: this.#turns,
      link: this.#link,
      conversation: this.#conversation,
      leaveThread: () => this.#leaveThread(),
      log,
    })
    this.#unreported = new UnreportedCalls(this.#emit, () => this.#link.current?.connection)
    this.#events = new TurnEvents({
      emit: this.#emit,
      log,
      open: () => this.#link.current,
      turns: this.#turns,
      steering: this.#steering,
      items: this.#items,
      subagents: this.#subagents,
      commands: this.#commands,
      diffs: this.#diffs,
      unreported: this.#unreported,
      // Only 'complete' marks the conversation as written. Anything else just records the id of
      // the thread, and only while a process is open.
      onThreadWritten: (how) => {
        const threadId = this.#link.current?.connection.id
        if (how === 'complete') this.#conversation.noteWritten()
        else if (threadId) this.#conversation.noteBegun(threadId)
      },
      onRequestResolved: (id) => this.#requests.withdraw(id),
      onItem: (item, isComplete) => this.#onItem(item, isComplete),
      // The plan review goes first. Unfinished scripts are looked at only when it has begun
      // nothing.
      continues: () => this.#planReview.begin() || this.#scripts.begin(),
      repeats: (failure) => thoughts.leaveBehind(failure),
      onLoginRefused: (reason) => this.#link.current?.connection.noteLoginRefused(reason),
      // Asked only when the open process uses its own login. False and missing values all come out
      // as undefined.
      limitEnd: () => (this.#link.current?.usesOwnLogin && options.usageLimitEnd?.(this.model)) || undefined,
    })
    // Shared by the judged calls and the server requests, so that both decide by the same mode,
    // trust and refusals. Mode, trust and the rest of the state are functions because they can
    // change between two requests.
    const asking = {
      interactions: this.#interactions,
      review: options.reviewPermission,
      note: options.noteReviewed,
      mode: () => this.#settings.current.permissionMode,
      trust: () => this.#turns.trust,
      refusesAll: () => this.#refusesAll(),
      describeSession: () => {
        const { extraDirs, writableDirs, planMode: isPlanning } = this.#settings.current
        const { workingDir } = start
        return { sessionId: this.id, agentKind: 'codex' as const, workingDir, extraDirs, writableDirs, isPlanning }
      },
    }
    this.#judged = new JudgedCalls({ ...asking, onWaiting: () => this.#turns.awaitModel() })
    this.#requests = new ServerRequests({
      ...asking,
      isAllowed: (itemId) => this.#judged.isAllowed(itemId),
      ownReviewer: () => this.#link.current?.reviewer,
      changesOf: (itemId) => this.#events.changesOf(itemId),
      onReason: (reason) => this.#sendBeside(reason),
      // Without an opener, or without a result that reports success, the answer is false.
      openAddress: async (address) => (await options.openAddress?.(address))?.success ?? false,
    })
  }

  /**
   * The getter goes through a closure because `this` inside it would be the returned object, not
   * the session. An unanswered question counts as an open tool even when no item runs; the lasting
   * questions are left out.
   */
  #describeWork() {
    const hasOpenTools = () => this.#items.hasOpenTools || this.#interactions.size > 0
    return {
      get hasOpenTools() {
        return hasOpenTools()
      },
      finish: (until: 'turn') => {
        this.#items.finish(until)
        this.#diffs.tell()
      },
    }
  }

  get model(): string {
    return this.#settings.current.model
  }

  get requestSessionId(): string | undefined {
    return this.#conversation.threadId
  }

  isTurnRunning(): boolean {
    return this.#turns.current !== undefined
  }

  /**
   * Counts subagents only, so a command that runs in the background makes hasBackgroundTask true
   * but not this.
   */
  get endsWorkWhenNarrowed(): boolean {
    return this.#subagents.isWorking
  }

  hasBackgroundTask(): boolean {
    return this.#subagents.isWorking || this.#commands.isWorking
  }

  setInteractionResolver(resolver: InteractionResolver | undefined): void {
    this.#interactions.setResolver(resolver)
    this.#lastingQuestions.setResolver(resolver)
  }

  /** Opens the thread before its first message, unless the user has to be asked first. */
  async prepare(): Promise<void> {
    // Opening the thread may put the question about the folder to the user, so in that case it is
    // left to the first message.
    if (!(await this.#folder.mustAsk())) await this.#link.connect()
  }

  // Turns

  send(message: AgentUserMessage, options: AgentSendOptions = {}): Promise<void> {
    return this.#turns.send(message, options)
  }

  steer(message: AgentUserMessage): Promise<void> {
    return this.#steering.steer(message)
  }

  abort(): Promise<void> {
    return this.#turns.abort()
  }

  async requestGracefulStop(): Promise<boolean> {
    return this.#turns.stopAfterTools()
  }

  /** A message that Codex doesn't have yet comes with what holds then. */
  #stopWork(): void {
    const turn = this.#turns.current
    // Aborts only when Codex has taken the turn or at least one of its inputs was sent. Otherwise
    // the turn is kept.
    if (turn?.isTaken || turn?.inputs.some(({ isSent }) => isSent)) void this.abort()
    // With `ref: false` the timer doesn't keep the Node process alive. The race releases the next
    // message at whichever comes first: after 2 seconds if the subagents have stopped by then,
    // after 5000 ms if they hang.
    const late = wait(STOP_LIMIT_MS, undefined, { ref: false })
    this.#turns.holdUntil(Promise.race([this.#subagents.stopAll(), late]))
  }

  /** Codex hears this in the turn that runs, or in one of its own. No message of the user stands for it. */
  #sendBeside(text: string): void {
    // With no open connection the text goes nowhere. The fresh id belongs to no input of a turn,
    // and by that #onRefused recognises such a message.
    this.#link.current?.connection.send({ id: randomUUID(), parts: [textInput(text)] })
  }

  #refusesAll(): boolean {
    // One reason is enough. Review mode holds for the whole session, the other two only for the
    // current turn, so outside review mode nothing is refused wholesale between turns.
    const { current } = this.#turns
    return Boolean(this.#options.start.reviewMode || current?.isCancelled || current?.toolsDisabled)
  }

  // The thread

  async #openThread(isCurrent: () => boolean): Promise<OpenCodex> {
    const folder = await this.#folder.open((request) => this.#lastingQuestions.ask(request))
    // The user may take long to answer about the folder. If the link has moved on meanwhile, this
    // attempt ends as an abort before it opens a thread.
    if (!isCurrent()) throw new DOMException('aborted', 'AbortError')
    // Has to come before the opening, so that it is in place when the first notification of the
    // new thread arrives.
    this.#events.expectNewThread()
    const { start, log } = this.#options
    const open = await openThread(this.#options, {
      start,
      log,
      folder,
      settings: this.#settings.current,
      conversation: this.#conversation,
      // Passed as functions, so that a setting changed after the opening counts the next time they
      // are called.
      turnParams: () => this.#settings.turnParams(),
      plainSandbox: () => this.#settings.plainSandbox(),
      judgeCall: (call, signal) => {
        // Noted before the judging, which may have to wait for the user.
        this.#unreported.expect(call)
        return this.#judged.judge(call, signal)
      },
      onAccepted: (inputId) => this.#events.takeInput(inputId),
      onRefused: (inputId, error) => this.#onRefused(inputId, error),
      onRestarted: () => this.#onRestarted(),
      subagentThreads: () => this.#subagents.threads,
      handlers: {
        // A process that was replaced can still report something. Its late notifications are
        // dropped, so that they don't change a turn that belongs to its successor.
        onNotification: (method, params, threadId) => {
          if (isCurrent()) this.#events.receive(method, params, threadId)
        },
        onRequest: (method, params, id) => {
          // The answer is begun before awaitModel is called. That is called once more when the
          // answer settles, by success or failure, and `finally` passes the outcome on unchanged.
          const answered = this.#requests.answer(method, params, id)
          // The user takes the time that they need.
          this.#turns.awaitModel()
          return answered.finally(() => this.#turns.awaitModel())
        },
        isWorking: () => this.isTurnRunning() || this.hasBackgroundTask(),
        // The end of a process that was already replaced must not end the turn of the current one.
        onHostEnd: (explanation) => {
          if (isCurrent()) this.#onProcessEnd(explanation)
        },
      },
    })
    // The spread comes first so that the isOutdated below replaces the one of `open`, which it
    // still asks. A thread is also outdated when the folder has changed since this opening. It may
    // do too much only if it was opened as trusted and that trust is withdrawn; one opened without
    // trust never counts.
    return {
      ...open,
      isOutdated: () => open.isOutdated() || this.#folder.hasChanged(folder),
      mayDoTooMuch: () => folder.isTrusted && this.#folder.isWithdrawn(),
    }
  }

  #onRefused(inputId: string, error: Error): void {
    const turn = this.#turns.current
    // Stays undefined for a message that was sent beside the turn, such as an answer to a question
    // or the reason for a decision.
    const input = turn?.inputs.find(({ uuid }) => uuid === inputId)
    this.#log.warn('Codex did not take a message', { error: errorText(error) })
    if (!turn) return
    input?.refuse(error)
    // One that only waited for this message has nothing to go on with.
    const isOver = !input && !this.#link.current?.connection.turnId
    // A refused message needn't end a turn that Codex has taken. If a text sent beside it is
    // refused while the connection has a turnId, isOver is false and the turn ends only when
    // nothing waits any more. Without a turnId isOver is true, and the thread is left.
    if (turn.isTaken && !isOver) return void this.#turns.endWhenNothingWaits(turn)
    // Whatever is wrong with the thread, the next message opens it anew.
    void this.#leaveThread()
    // Comes after #leaveThread, which reads isTaken from the turn that is still current.
    this.#turns.endWithProcess({ message: errorText(error), reason: 'start_failed' })
  }

  #onRestarted(): void {
    this.#emit('error', {
      message: "Codex's record of this conversation is gone. It goes on without knowing what was said before.",
      reason: 'conversation_restarted',
      isTerminal: false,
    })
  }

  #onProcessEnd(explanation: string): void {
    // Kept here because the link forgets it on the next line, and the connection still has to be
    // closed. Forgetting comes first so that the cleanup finds no current connection to send to.
    const open = this.#link.current
    this.#link.forget()
    void open?.connection.close()
    this.#forgetWork()
    this.#log.warn('Codex ended unexpectedly', { sessionId: this.id, explanation })
    // An explanation 'exit code 1' gives "Codex ended unexpectedly: exit code 1"; an empty one
    // gives the sentence with a full stop.
    const message = `Codex ended unexpectedly${explanation ? `: ${explanation}` : '.'}`
    this.#turns.endWithProcess({ message, reason: 'process_exit' })
  }

  /** The next message opens it again. */
  #leaveThread(reason = 'process_exit'): Promise<void> {
    // Has to run before the drop: interrupting a subagent goes through the link's current
    // connection, and without one it would do nothing.
    void this.#subagents.stopAll()
    const left = this.#link.drop(this.#turns.current?.isTaken ?? false)
    // Doesn't wait for the drop. Questions and items are settled at once, while the returned
    // promise tells when the process has been left.
    this.#forgetWork(reason)
    return left
  }

  /**
   * Settles what hung on the process: open questions of both kinds are denied with the reason, and
   * steering, items, commands and subagents are ended. The turn itself is not ended here; that is
   * left to the callers.
   */
  #forgetWork(reason = 'process_exit'): void {
    this.#interactions.dismissAll('deny', reason)
    this.#lastingQuestions.dismissAll('deny', reason)
    this.#steering.endProcess(reason)
    this.#items.finish('process')
    this.#commands.stopAll()
    void this.#subagents.stopAll()
  }

  async close({ reason }: CloseReason): Promise<void> {
    if (this.#isClosed) return
    // Set before the cleanup, since that dismisses open questions and #askBeside must not send an
    // answer from a closed session. It also makes a second call return at once, without waiting
    // for the first.
    this.#isClosed = true
    const left = this.#leaveThread('session_closed')
    this.#turns.close(reason)
    // Comes after the turns are closed, so that what they emit last still gets into the queue.
    this.events.end()
    this.#noteClosed()
    // whenClosed has been resolved by now. The conversation is released only once the process has
    // been left, so the promise of close itself takes longer.
    await left
    this.#conversation.release()
  }

  detach(reason: CloseReason): Promise<void> {
    // Nothing goes on without its session here: detaching closes it like any other end.
    return this.close(reason)
  }

  #requireOpen(): void {
    if (this.#isClosed) throw new Error('The conversation with Codex is closed.')
  }

  // Items that are more than something to show

  /** Whoever stops a turn stops the command that it waits for. */
  #onLeftRunning(item: CodexItem): void {
    // Added even when the turn is cancelled, because the stop below finds the command by its id.
    this.#commands.add(item)
    if (!this.#turns.current?.isCancelled) return
    this.#commands.stop(item.id).catch((error) => {
      this.#log.warn('a command could not be stopped', { error: errorText(error) })
    })
  }

  /**
   * Returns true for a plan and for questions, which are dealt with here, and false for everything
   * else, a compaction included. Reports of an item that isn't complete yet change nothing.
   */
  #onItem(item: CodexItem, isComplete: boolean): boolean {
    if (item.type === 'plan') {
      if (isComplete) this.#planReview.note(item.id, item.text ?? '')
      return true
    }
    if (item.type === 'contextCompaction') {
      const turn = this.#turns.current
      // compactSession returns this object. While it is missing, the compaction counts as not
      // having happened.
      if (isComplete && turn) turn.compacted = {}
      if (isComplete) this.#emit('compact_boundary', { trigger: this.#isCompacting ? 'manual' : 'auto' })
      return false
    }
    const questions = asyncUserInputQuestions(item)
    if (!questions) return false
    if (isComplete) void this.#askBeside(item.id, questions)
    return true
  }

  /** Codex goes on meanwhile. */
  async #askBeside(itemId: string, questions: NonNullable<ReturnType<typeof asyncUserInputQuestions>>): Promise<void> {
    // Keeps the id of the question apart from that of its item: 'item_7' asks as 'async:item_7'.
    const requestId = `async:${itemId}`
    const decision = await this.#lastingQuestions.ask({
      kind: 'ask_user_question',
      requestId,
      questions,
      delivery: 'async',
    })
    const answer = answersAsText(questions, decision)
    // Codex hasn't waited, so the answer goes to it as a new message. An empty text sends nothing.
    if (answer && !this.#isClosed) this.#sendBeside(answer)
  }

  // Settings

  async setModel(model: string, providerId?: string | null): Promise<void> {
    // As the setters are async, a closed session and a refused model both reach the caller as a
    // rejected promise, not as a direct throw.
    this.#requireOpen()
    this.#settings.setModel(model, providerId)
  }

  async setEffort(effort: string | null): Promise<void> {
    this.#requireOpen()
    this.#settings.setEffort(effort)
  }

  async setFastMode(enabled: boolean): Promise<void> {
    this.#requireOpen()
    this.#settings.setFastMode(enabled)
  }

  async setExtraDirs(dirs: readonly string[]): Promise<void> {
    this.#requireOpen()
    this.#settings.setExtraDirs(dirs)
  }

  async setWritableDirs(dirs: readonly string[]): Promise<void> {
    this.#requireOpen()
    this.#settings.setWritableDirs(dirs)
  }

  async setPermissionMode(mode: string): Promise<void> {
    this.#requireOpen()
    await this.#settings.setPermissionMode(mode)
  }

  async setPlanMode(enabled: boolean): Promise<void> {
    this.#requireOpen()
    this.#settings.setPlanMode(enabled)
  }

  getExecutionPlanMode(): boolean {
    return this.#settings.current.planMode
  }

  // Operations on the conversation

  async stopBackgroundTask(taskId: string): Promise<void> {
    this.#requireOpen()
    // The id may belong to a subagent or to a command, so both are told, and the call waits for
    // both.
    await Promise.all([this.#subagents.stop(taskId), this.#commands.stop(taskId)])
  }

  async resumeBackgroundTask(threadId: string, prompt: string, { toolUseId }: JsonRecord = {}): Promise<unknown> {
    this.#requireOpen()
    // Without a tool use id the id of the thread stands in for it.
    return this.#subagents.resume(threadId, prompt, textOf(toolUseId) ?? threadId)
  }

  async readTaskOutput(taskId: string): Promise<TaskOutput | null> {
    return this.#commands.readOutput(taskId)
  }

  async compactSession(instructions?: string): Promise<CompactionResult> {
    this.#requireOpen()
    if (this.#turns.current) throw new Error('A turn is running.')
    // A conversation without a thread has nothing to compact, so no process is started for it.
    if (!this.#conversation.threadId) return { noop: true }
    const { connection } = await this.#link.connect()
    const turn = this.#turns.begin()
    // The compaction runs as a turn of its own, which makes isTurnRunning true. No message of the
    // user belongs to it that Codex could accept, so it is marked as taken by hand.
    turn.isTaken = true
    this.#isCompacting = true
    try {
      // A wish of nothing but spaces trims to an empty string and counts as none.
      const wish = instructions?.trim()
      // Codex itself takes no instructions for it. What it reads last it sums up like all else, and follows.
      if (wish) {
        await connection.tell(`When you summarize this conversation, follow this wish of the user: ${wish}`)
      }
      await connection.host.request('thread/compact/start', { threadId: connection.id })
      // The request only starts the compaction. Its outcome arrives through the notifications,
      // which fill in `compacted` or `failure` before the turn ends.
      await turn.ended
      // A turn that the user cancelled is not an error. It returns noop unless the compaction was
      // already complete.
      if (turn.failure && !turn.isCancelled) throw new Error(turn.failure.message)
      return turn.compacted ?? { noop: true }
    } catch (error) {
      // Ends the turn when something failed before it could end by itself, such as the request.
      // Otherwise the session would go on counting a turn as running.
      this.#turns.finish(turn, { message: errorText(error) })
      throw error
    } finally {
      this.#isCompacting = false
    }
  }
}
