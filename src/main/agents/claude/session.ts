/*
 * Holds one conversation with Claude Code and joins the parts that do its work. A message goes
 * through the turns to the process behind the link, and what the process says comes back through
 * the messages and the decoder as events. Calls of tools pass the guard and the permission
 * answers, which share one store of open questions; questions about the folder have their own. The
 * process may end and be replaced while the conversation keeps what the next one needs to resume.
 * Once the session is closed it stays closed, and changes of its settings are refused.
 */
import type { HookCallback, OnElicitation } from '@anthropic-ai/claude-agent-sdk'
import type { AgentErrorData, AgentEventData } from '@marnu/maker-shared/agentEvents'
import { rulesOfMode } from '@marnu/maker-shared/permissionModes'
import type { TaskOutput } from '@marnu/maker-shared/subagents'
import {
  type AgentSendOptions,
  type AgentSessionHandle,
  type AgentStartOptions,
  type AgentUserMessage,
  type CloseReason,
  type CompactionResult,
  type InteractionResolver,
  type RewindFilesResult,
  SteerRefusedError,
} from '../../engine/types'
import { errorText } from '../../foundation/errorCode'
import type { HostText, Logger } from '../../foundation/types'
import { type Emit, emitTo } from '../shared/emit'
import { withFilesOn } from '../shared/hostAttachments'
import { PendingInteractions } from '../shared/pendingInteractions'
import { ProcessLink } from '../shared/processLink'
import { RepeatableEvents } from '../shared/repeatableEvents'
import { resumeRequest } from '../shared/resumeRequest'
import { leaveToUser } from '../shared/reviewedQuestions'
import { askForServer, type ServerAnswer, type ServerQuestion } from '../shared/serverQuestions'
import { AgentTurns } from '../shared/turns'
import type { AgentHost, NoteReviewed, ReviewPermission } from '../types'
import { BackgroundTasks } from './backgroundTasks'
import { CallGuard } from './callGuard'
import { ClaudeConversation, type ClaudeResume } from './conversation'
import { ClaudeDecoder } from './decoder'
import type { ClaudeFolder, FolderAccess } from './folder'
import { readMcpPolicy } from './mcpTools'
import { ClaudeMessages } from './messages'
import { ClaudeModes } from './modes'
import type { OpenClaude } from './openProcess'
import { createPermissionAnswers, type McpToolApprovalPolicy } from './permissions'
import type {
  ClaudeCanUseTool,
  ClaudeCommand,
  ClaudeEffort,
  ClaudeMessage,
  ClaudePermissionMode,
  ClaudeUserMessage,
} from './protocol'
import type { SessionGrants } from './sessionGrants'
import { ClaudeSettings } from './settings'
import { toClaudeMessage } from './translate'

/** What a process is started with. */
export interface ClaudeSessionSettings {
  readonly model: string
  readonly providerId: string | null
  readonly effort: ClaudeEffort | undefined
  readonly permissionMode: ClaudePermissionMode
  /** Beside the working directory: folders to read, and folders to work in. */
  readonly extraDirs: readonly string[]
  readonly writableDirs: readonly string[]
  /**
   * Undefined when there is nothing to go on with; the process then begins a new conversation.
   */
  readonly resume: ClaudeResume | undefined
  readonly fastMode: boolean
  readonly folder: FolderAccess
}

export interface ConnectionEvents {
  readonly onMessage: (message: ClaudeMessage) => void
  /**
   * The explanation may be empty, and the user's message then ends without a reason.
   */
  readonly onEnd: (explanation: string) => void
  readonly canUseTool: ClaudeCanUseTool
  readonly onElicitation: OnElicitation
  readonly guardCall: HookCallback
  /**
   * A function and not a value, because the process outlives the turn: the answer has to follow
   * the turn that runs at the time of the call.
   */
  readonly areToolsDisabled: () => boolean
  /** The conversation may not go on. */
  readonly onForbidden: (error: AgentErrorData) => void
  /** The folder brings something along that nobody has allowed: the next turn asks for it. */
  readonly onFolderChanged: () => void
}

export interface ClaudeSessionOptions {
  readonly start: AgentStartOptions
  readonly log: Logger
  readonly folder: ClaudeFolder
  /** Where it works, if not on this computer. */
  readonly host?: AgentHost | undefined
  readonly grants: SessionGrants
  readonly text: HostText
  /** Shows a page in the user's browser. False when it could not be opened. */
  readonly openAddress: (address: string) => Promise<boolean>
  /** Claude Code begins a record for this session. */
  readonly noteTranscript: (sdkSessionId: string) => Promise<void>
  readonly connect: (settings: ClaudeSessionSettings, events: ConnectionEvents) => Promise<OpenClaude>
  /**
   * Without a reviewer `leaveToUser` takes its place.
   */
  readonly reviewPermission?: ReviewPermission
  readonly noteReviewed?: NoteReviewed
  readonly mcpToolApprovalPolicy?: McpToolApprovalPolicy
}

/**
 * One conversation with Claude Code. Its process lives on between the turns; when it has ended, the next message starts
 * another one that goes on where the first one was.
 */
export class ClaudeSession implements AgentSessionHandle {
  readonly agentKind = 'claude-code'
  readonly id: string
  readonly events = new RepeatableEvents()
  /** Resolves when the conversation is closed, by whomever. */
  readonly whenClosed: Promise<void>
  /**
   * The constructor replaces it with the resolver of `whenClosed`. A promise runs its executor at
   * once, so the real one is in place before anybody can close the session.
   */
  #noteClosed: () => void = () => undefined
  /**
   * Goes from false to true once, in `close` or `detach`, and keeps both from doing their work
   * twice.
   */
  #isClosed = false

  readonly #options: ClaudeSessionOptions
  readonly #log: Logger
  readonly #link: ProcessLink<OpenClaude>
  readonly #modes: ClaudeModes
  readonly #conversation: ClaudeConversation
  readonly #settings: ClaudeSettings
  readonly #interactions: PendingInteractions
  /** No change of the mode answers these. */
  readonly #folderQuestions: PendingInteractions
  readonly #decoder: ClaudeDecoder
  readonly #tasks: BackgroundTasks
  readonly #turns: AgentTurns<ClaudeUserMessage>
  readonly #messages: ClaudeMessages
  readonly #callGuard: CallGuard
  readonly #canUseTool: ClaudeCanUseTool

  /**
   * Fields are initialised from top to bottom, so `events` has to stay above the emitters that are
   * built on it.
   */
  readonly #emitInTurn = emitTo(this.events, 'claude-code')
  /**
   * An event with a parent that the decoder no longer awaits has no open call in the turn to
   * belong to, so it goes out in the background. Events without a parent, or with one still
   * awaited, go out with the turn.
   */
  readonly #emit: Emit = (type, data, agentMeta) => {
    const parent = agentMeta?.parentUuid
    if (typeof parent === 'string' && !this.#decoder.isAwaited(parent)) return this.#emitBeside(type, data, agentMeta)
    this.#emitInTurn(type, data, agentMeta)
  }

  /** It holds whatever becomes of the turn. */
  readonly #emitBeside = emitTo(this.events, 'claude-code', 'background')

  /**
   * Set anew whenever a process is opened, from the folder's answer at that time. The permission
   * answers read it to decide whether grants are kept.
   */
  #isFolderTrusted = false

  /**
   * The order of the parts matters: those handed over directly, such as the link, the modes and
   * the decoder, must exist before the parts that take them. What is built later, such as the
   * tasks that the settings ask about, is reached through a function that reads the field when it
   * is called. Such a function must not be called while the constructor still runs.
   */
  constructor(options: ClaudeSessionOptions) {
    const { start, log } = options
    this.#options = options
    this.#log = log
    this.whenClosed = new Promise((resolve) => {
      this.#noteClosed = resolve
    })
    this.id = start.sessionId
    this.#link = new ProcessLink((isCurrent) => this.#openProcess(isCurrent))
    this.#modes = new ClaudeModes(this.#link, start.permissionMode, start.planMode ?? false)
    this.#conversation = new ClaudeConversation({ ...start, noteTranscript: options.noteTranscript }, log)
    const onDismissed = (dismissal: AgentEventData['interaction_dismissed']) =>
      this.#emit('interaction_dismissed', dismissal)
    // A process on a remote host can outlive this object, as `detach` shows, so its questions are
    // told apart from those of a local one.
    const goesOn = start.remoteHostId !== undefined
    this.#interactions = new PendingInteractions({ log, onDismissed, goesOn })
    this.#folderQuestions = new PendingInteractions({ log, onDismissed })
    this.#settings = new ClaudeSettings({
      start,
      log,
      link: this.#link,
      hasBackgroundWork: () => this.#tasks.isWorking,
      isHeldByQuestion: () => this.#folderQuestions.size > 0,
    })
    this.#decoder = new ClaudeDecoder(this.#emit)
    // Background tasks can outlast the turn that began them, so their events go out beside it.
    // Without a process, or without a way to ask it, the output is undefined.
    this.#tasks = new BackgroundTasks(this.#emitBeside, async (taskId) =>
      this.#link.current?.connection.query.getTaskOutput?.(taskId),
    )
    const sync = () => this.#modes.sync()
    this.#turns = new AgentTurns({
      sessionId: this.id,
      log,
      emit: this.#emit,
      link: this.#link,
      interactions: this.#interactions,
      work: this.#decoder,
      hasBackgroundWork: () => this.#tasks.isWorking,
      isOutOfReach: () => this.isOutOfReach(),
      isCountedAtEnd: options.host !== undefined,
      toMessage: async (id, message) => toClaudeMessage(id, await withFilesOn(options.host, message)),
      async syncSettings() {
        // What has changed in the folder may need another process.
        await Promise.all([sync(), options.folder.look()])
      },
      requireOpen: () => this.#requireOpen(),
      dropProcess: () => this.#dropProcess(),
    })
    this.#messages = new ClaudeMessages({
      emit: this.#emit,
      link: this.#link,
      modes: this.#modes,
      decoder: this.#decoder,
      conversation: this.#conversation,
      tasks: this.#tasks,
      turns: this.#turns,
      onInvalidResume: (explanation) => void this.#onInvalidResume(explanation),
    })
    // Shared by the guard and the permission answers, so both judge by the same store, mode and
    // reviewer. Mode and trust are functions because they change during the session while this
    // object stays.
    const questions = {
      interactions: this.#interactions,
      mode: () => this.#modes.permissionMode,
      trust: () => this.#turns.trust,
      review: options.reviewPermission ?? leaveToUser,
      note: options.noteReviewed ?? (() => {}),
    }
    // The description is built for each call, so a folder added in the middle of the session
    // counts from the next call on.
    this.#callGuard = new CallGuard(questions, () => {
      const { extraDirs, writableDirs } = this.#settings.current
      const { workingDir } = start
      // Only null or undefined falls through to the user's wish. If the running turn does not plan
      // and the user switches planning on, the value stays false until the mode is really changed.
      const isPlanning = this.#modes.isPlanning ?? this.#modes.planMode
      return { sessionId: this.id, agentKind: 'claude-code', workingDir, extraDirs, writableDirs, isPlanning }
    })
    this.#canUseTool = createPermissionAnswers({
      ...questions,
      describeCall: this.#callGuard.describeCall,
      workingDir: start.workingDir,
      mcpPolicy: (toolName, input) =>
        readMcpPolicy(options.mcpToolApprovalPolicy, this.#messages.mcpServers, { toolName, input, log }),
      modeAfterPlan: () => this.#modes.withoutPlan,
      onPlanApproved: () => this.#modes.leavePlan(),
      keepsGrants: () => this.#isFolderTrusted,
      // A list that comes back shorter means that some updates stayed with the session's own
      // grants. With 3 updates and 2 returned, one was kept here and the process is told of its
      // new access; with 3 returned nothing changed for it. The returned ones are noted for the
      // folder and go back to the caller.
      keepGrants: async (updates) => {
        const others = options.grants.note(updates)
        options.folder.noteGrants(others)
        if (others.length < updates.length) await this.#settings.tellAccess()
        return others
      },
    })
  }

  get model(): string {
    return this.#settings.model
  }

  get writableDirs(): readonly string[] {
    return this.#settings.current.writableDirs
  }

  get requestSessionId(): string | undefined {
    return this.#conversation.sessionId
  }

  isTurnRunning(): boolean {
    return this.#turns.current !== undefined
  }

  isOutOfReach(): boolean {
    return this.#link.current?.isOutOfReach() ?? false
  }

  hasBackgroundTask(): boolean {
    return this.#tasks.isWorking
  }

  setInteractionResolver(resolver: InteractionResolver | undefined): void {
    this.#interactions.setResolver(resolver)
    // Both stores need the resolver, because the folder is asked about while a process is being
    // opened, before it can ask anything itself.
    this.#folderQuestions.setResolver(resolver)
  }

  /** Starts the process before its first message, unless the user has to be asked first. */
  async prepare(): Promise<void> {
    if (!this.#options.folder.mustAsk()) await this.#link.connect()
  }

  // Turns

  send(message: AgentUserMessage, options: AgentSendOptions = {}): Promise<void> {
    return this.#turns.send(message, options)
  }

  /** Claude Code reads it after the tools that run now. */
  async steer(message: AgentUserMessage): Promise<void> {
    const turn = this.#turns.current
    if (!turn?.isTaken || turn.isCancelled) throw new SteerRefusedError('No turn runs that takes messages')
    const sent = this.#turns.send(message, {})
    // Read before the first await: later another message could be the last input of the turn.
    const input = turn.inputs.at(-1)
    try {
      await sent
      // The turn may end before Claude Code decides about the message; without the race this would
      // then wait on.
      if (input?.isWaiting) await Promise.race([this.#messages.whenDecided(input), turn.ended])
      // Read means taken and no longer waiting. In other cases the code falls through to the
      // refusal at the end.
      if (input?.isTaken && !input.isWaiting) return
    } catch (error) {
      // An error is passed on only if the message was already sent in a turn that nobody
      // cancelled. An earlier failure becomes a refusal, which tells the caller that the message
      // was not read.
      if (input?.isSent && !turn.isCancelled) throw error
    }
    throw new SteerRefusedError('The turn ended before Claude Code read the message')
  }

  abort(): Promise<void> {
    return this.#turns.abort()
  }

  async requestGracefulStop(): Promise<boolean> {
    return this.#turns.stopAfterTools()
  }

  // The process

  async #openProcess(isCurrent: () => boolean): Promise<OpenClaude> {
    // This can wait for the user, and the link may have given up this opening by the time the
    // answer comes.
    const folder = await this.#options.folder.open((request) => this.#folderQuestions.ask(request))
    // Stops here in that case, before a second process is started beside the current one.
    if (!isCurrent()) throw new DOMException('aborted', 'AbortError')
    this.#isFolderTrusted = folder.isTrusted
    // Read once, so that the mode remembered is the very one the process is started with, even if
    // the user changes it while it connects.
    const { wanted: permissionMode } = this.#modes
    this.#modes.remember(permissionMode)
    // Must come before the connection, as the first messages may arrive as soon as that stands.
    this.#messages.expectNewProcess()
    const whenCurrent =
      <T = void>(act: (value: T) => void) =>
      (value: T) => {
        // Late calls from a replaced process are dropped. Otherwise the end of the old one would
        // make the session forget the new one and end its turn.
        if (isCurrent()) act(value)
      }
    // Settings and the point to resume from are read only now, after the user's answer about the
    // folder, so changes made during the wait are included.
    return this.#options.connect(
      {
        ...this.#settings.current,
        permissionMode,
        resume: this.#conversation.resume,
        folder,
      },
      {
        onMessage: whenCurrent((message) => {
          // A message from a remote host can arrive again after a new connection, so the events
          // made from it are tied to its uuid. Local messages come once and need no such mark.
          const canComeAgain = this.#options.start.remoteHostId !== undefined
          this.events.during(canComeAgain ? message.uuid : undefined, () => this.#messages.receive(message))
        }),
        onEnd: whenCurrent((explanation) => this.#onProcessEnd(explanation)),
        onForbidden: whenCurrent((error) => void this.#end(error)),
        onFolderChanged: whenCurrent(() => this.#link.markStale()),
        canUseTool: this.#canUseTool,
        // Not wrapped in `whenCurrent`, which returns nothing: the server waits for an answer, so
        // one has to be given.
        onElicitation: (request, { requestId, signal }) => this.#answerServer({ ...request, requestId }, signal),
        guardCall: this.#callGuard.hook,
        areToolsDisabled: () => this.#turns.current?.toolsDisabled ?? false,
      },
    )
  }

  /** A server of tools asks the user. */
  async #answerServer(question: ServerQuestion, signal: AbortSignal): Promise<ServerAnswer> {
    const { start, text, openAddress } = this.#options
    // In a review no user is asked; the server gets its refusal at once.
    if (start.reviewMode) return { action: 'decline' }
    const withdraw = () => this.#interactions.dismiss(question.requestId, 'server_request_resolved')
    signal.addEventListener('abort', withdraw, { once: true })
    try {
      // The `await` is needed: without it `finally` would remove the listener at once, and a
      // question withdrawn by the server would stay open.
      return await askForServer({ interactions: this.#interactions, text, openAddress }, question)
    } finally {
      signal.removeEventListener('abort', withdraw)
    }
  }

  #onProcessEnd(explanation: string): void {
    // The process is already gone, so the link only forgets it and has nothing to stop. The turn
    // is ended last, after the open questions and the decoder's work have been settled.
    this.#link.forget()
    this.#forgetWork()
    this.#log.warn('Claude Code ended unexpectedly', { sessionId: this.id, explanation })
    const message = `Claude Code ended unexpectedly${explanation ? `: ${explanation}` : '.'}`
    this.#turns.endWithProcess({ message, reason: 'process_exit' })
  }

  /** The next message starts another one. */
  #dropProcess(reason = 'process_exit'): Promise<void> {
    // The link starts to drop the process, but the work is forgotten without waiting for that.
    // Questions thus disappear at once, even when the process takes its time to end.
    const dropped = this.#link.drop(this.#turns.current?.isTaken ?? false)
    this.#forgetWork(reason)
    return dropped
  }

  /** What a process did ends with it. */
  #forgetWork(reason = 'process_exit'): void {
    // Both stores are emptied, since the question about a folder may be open when the process is
    // dropped. What still waits is answered with a denial.
    this.#interactions.dismissAll('deny', reason)
    this.#folderQuestions.dismissAll('deny', reason)
    this.#decoder.finish('process')
    this.#tasks.stopAll()
  }

  /** The conversation to go on with is gone. The engine decides whether a new one may take its place. */
  async #onInvalidResume(explanation: string): Promise<void> {
    // Not awaited, so that the turn is put on hold below in the same step, before anything else
    // can run and deliver to a new process.
    void this.#dropProcess()
    const replaced = this.#conversation.replaceMissing()
    this.#turns.holdUntil(replaced)
    // False means that no new conversation may take the old one's place, and the session ends for
    // good. Otherwise the user is told and the held messages are delivered again.
    if (!(await replaced)) {
      // Agents read it in these words; the user reads what the app says of its reason.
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
    // Comes before `close`, so that the turn ends with the full error; `close` itself passes on
    // only a reason in words.
    this.#turns.breakOff(error)
    await this.close({ reason: error.reason ?? error.message })
  }

  async close({ reason }: CloseReason): Promise<void> {
    if (this.#isClosed) return
    // Set before the first await, so a second call returns at once. It does not wait for the
    // process that the first call is still stopping.
    this.#isClosed = true
    const dropped = this.#dropProcess('session_closed')
    // The events end only after the turn has been closed, so that its last events still go out.
    this.#turns.close(reason)
    this.events.end()
    // Comes before the wait for the process: `whenClosed` tells that the conversation is over, not
    // that the process has gone.
    this.#noteClosed()
    this.#log.debug('closed', { sessionId: this.id, reason })
    await dropped
  }

  /** On a host it goes on alone, and the next start of the app finds it there. */
  async detach(reason: CloseReason): Promise<void> {
    const { connection } = this.#link.current ?? {}
    // Leaving needs a remote host, a live connection and an open session. In any other case this
    // is an ordinary close, which does nothing if the session is already closed.
    if (!this.#options.start.remoteHostId || !connection || this.#isClosed) return this.close(reason)
    this.#isClosed = true
    // The connection is left and the link merely forgets it, because `#dropProcess` would end the
    // process that is to go on. The events end before questions and turn are cleared, the reverse
    // of `close`, since for the host the work is not over.
    connection.leave()
    this.events.end()
    this.#link.forget()
    this.#forgetWork('session_closed')
    this.#turns.close(reason.reason)
    this.#noteClosed()
  }

  #requireOpen(): void {
    if (this.#isClosed) throw new Error('The conversation with Claude Code is closed.')
  }

  // Settings

  async setModel(model: string, providerId?: string | null): Promise<void> {
    this.#requireOpen()
    await this.#settings.setModel(model, providerId)
  }

  async setEffort(effort: string | null): Promise<void> {
    this.#requireOpen()
    // A review keeps the effort it was started with; the request is ignored without an error.
    if (!this.#options.start.reviewMode) await this.#settings.setEffort(effort)
  }

  async setFastMode(enabled: boolean): Promise<void> {
    this.#requireOpen()
    await this.#settings.setFastMode(enabled)
  }

  async setExtraDirs(dirs: readonly string[]): Promise<void> {
    this.#requireOpen()
    await this.#settings.setExtraDirs(dirs)
  }

  async setWritableDirs(dirs: readonly string[]): Promise<void> {
    this.#requireOpen()
    await this.#settings.setWritableDirs(dirs)
  }

  async setPermissionMode(mode: string): Promise<void> {
    this.#requireOpen()
    if (this.#options.start.reviewMode) {
      return this.#log.info('setPermissionMode ignored for host-owned hard read-only session')
    }
    // Choosing the same mode again must not touch the grants, which the steps below would change.
    if (mode === this.#modes.permissionMode) return
    this.#modes.permissionMode = mode
    // What was allowed for the session was allowed under the old mode.
    const hadGrants = !this.#options.grants.isEmpty
    // Whether there were grants is read before this line, because the change of mode may remove
    // them. Only then does the process have to be told of other access.
    this.#options.grants.changeMode(mode)
    const told = hadGrants ? this.#settings.tellAccess() : undefined
    // While planning, the new mode is only remembered. Open questions stay and the process keeps
    // its mode; the choice takes effect when planning ends.
    if (!this.#modes.planMode && !this.#modes.isPlanning) {
      this.#interactions.changeMode(mode)
      await this.#syncMode()
    }
    await told
  }

  async setPlanMode(enabled: boolean): Promise<void> {
    this.#requireOpen()
    if (this.#options.start.reviewMode || enabled === this.#modes.planMode) return
    this.#modes.planMode = enabled
    // A turn ends in the mode that it began in.
    if (this.#turns.current) return
    // Leaving the plan for a mode in which nobody decides allows the waiting questions, as that
    // mode would not have asked them. In other modes they are denied, and switching planning on
    // denies them whatever the mode is.
    const outcome = !enabled && rulesOfMode(this.#modes.permissionMode).decides === 'nobody' ? 'allow' : 'deny'
    this.#interactions.dismissAll(outcome, `plan_mode_${enabled ? 'enabled' : 'disabled'}`)
    await this.#syncMode()
  }

  #syncMode(): Promise<void> {
    return this.#settings.change(() => this.#modes.sync())
  }

  getExecutionPlanMode(): boolean | null {
    return this.#modes.isPlanning
  }

  // Operations on the conversation

  /** Nothing while no process runs. */
  async listCommands(): Promise<readonly ClaudeCommand[] | undefined> {
    return this.#link.current?.connection.query.supportedCommands()
  }

  async stopBackgroundTask(taskId: string): Promise<void> {
    this.#requireOpen()
    // Without a process there is nothing to stop, as its tasks ended with it.
    await this.#link.current?.connection.query.stopTask(taskId)
  }

  /** Claude Code takes nothing for a subagent but what its agent says. */
  async resumeBackgroundTask(taskId: string, prompt: string): Promise<unknown> {
    // It goes out as an ordinary message that asks the agent to call `SendMessage`. The returned
    // id therefore says only that the request was sent, not that the task runs again.
    await this.send({ type: 'user', content: resumeRequest('SendMessage', taskId, prompt) })
    return { taskId }
  }

  async readTaskOutput(taskId: string): Promise<TaskOutput | null> {
    this.#requireOpen()
    return this.#tasks.readOutput(taskId)
  }

  async compactSession(instructions?: string): Promise<CompactionResult> {
    this.#requireIdle()
    // Without a conversation to resume there is nothing to compact, and no process is started for
    // it.
    if (!this.#conversation.resume) return { noop: true }
    const sent = this.send({ type: 'user', content: instructions ? `/compact ${instructions}` : '/compact' })
    // Taken between the sending and its await: afterwards the turn may already be over and no
    // longer the current one.
    const turn = this.#turns.current
    await sent
    await turn?.ended
    // A turn that ended without compacting anything counts as nothing done.
    return turn?.compacted ?? { noop: true }
  }

  async previewRewindFiles(userUuid: string): Promise<RewindFilesResult> {
    // Being open is enough here, unlike for the commit: a dry run changes no file, so it may
    // happen during a turn.
    this.#requireOpen()
    return this.#rewindFiles(userUuid, true)
  }

  /** Restores the files and lets the conversation go on after this message of the agent, or anew without one. */
  async commitRewindFiles(userUuid: string, priorAssistantUuid: string | null): Promise<RewindFilesResult> {
    this.#requireIdle()
    const result = await this.#rewindFiles(userUuid, false)
    // The conversation is set back before the process is dropped, because the running process
    // still knows the later messages. The next one starts from the earlier point.
    this.#conversation.goBackTo(priorAssistantUuid)
    await this.#dropProcess()
    return result
  }

  async #rewindFiles(userUuid: string, dryRun: boolean): Promise<RewindFilesResult> {
    try {
      // Starts a process if none runs. A failure to connect is caught like a failed rewind, so the
      // caller gets a result with `canRewind` false and the error text instead of an exception.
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
