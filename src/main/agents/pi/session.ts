/*
 * Runs one conversation with pi: messages go in as turns over a shared link to a pi process, and
 * what the process reports comes back as events. The constructor ties the helpers together. They
 * share the link, the settings and the modes, and mostly read them through functions, because the
 * process and the choices can change during the conversation. Callbacks from a process that is no
 * longer the current one are dropped. Each way out ends the open questions, the steering and the
 * turn together. Closing or detaching is final, and sending or changing settings afterwards is
 * refused.
 */
import type { AgentEventData } from '@marnu/maker-shared/agentEvents'
import { type JsonRecord, textOf } from '@marnu/maker-shared/records'
import {
  type AgentSendOptions,
  type AgentSessionHandle,
  type AgentSkill,
  type AgentStartOptions,
  type AgentUserMessage,
  type CloseReason,
  type CompactionResult,
  type InteractionResolver,
  SteerRefusedError,
} from '../../engine/types'
import type { HostText, Logger } from '../../foundation/types'
import { emitTo } from '../shared/emit'
import { withFilesOn } from '../shared/hostAttachments'
import { PendingInteractions } from '../shared/pendingInteractions'
import { ProcessLink } from '../shared/processLink'
import { RepeatableEvents } from '../shared/repeatableEvents'
import { AgentTurns } from '../shared/turns'
import type { AgentHost, NoteReviewed, ReviewPermission } from '../types'
import { readPiCommands } from './commands'
import { compactContext } from './compaction'
import type { OpenPi } from './connection'
import { PiConversation } from './conversation'
import { PiDecoder } from './decoder'
import { PiDialogs } from './dialogs'
import { PiEvents } from './events'
import type { PiFolder, PiFolderAccess } from './folder'
import { PiModes } from './modes'
import { PiPermissions } from './permissions'
import { toPiPrompt } from './prompt'
import { DIALOGS, type PiEvent, type PiPrompt, type PiUiRequest } from './protocol'
import type { ProcessEnd } from './rpc/localTransport'
import type { PiRpcProcess } from './rpc/rpcProcess'
import type { PiSessionFiles } from './sessionFiles'
import { PiSettings } from './settings'
import type { PiProcessEvents, PiProcessRequest } from './startProcess'
import { PiSteering } from './steering'
import type { PiSubagents } from './subagents'
import { RESULT_KNOWN_STATUS, RESULT_MESSAGE } from './subagents/extension'
import { subagentsOf } from './subagents/ofSession'
import type { SubagentRecords } from './subagents/subagentRecords'
import { UserEntryLinks } from './userEntries'

export interface PiSessionOptions {
  readonly start: AgentStartOptions
  readonly log: Logger
  readonly text: HostText
  readonly folder: PiFolder
  /** Where it works, if not on this computer. */
  readonly host?: AgentHost | undefined
  readonly files: Pick<PiSessionFiles, 'find'>
  readonly subagentRecords: SubagentRecords
  /**
   * Serves the conversation's own process as well as those of subagents, which pass a changed
   * request.
   */
  readonly connect: (request: PiProcessRequest, events: PiProcessEvents) => Promise<OpenPi>
  readonly contextWindow: (providerId: string | null, model: string) => number | undefined
  readonly reviewPermission: ReviewPermission
  readonly noteReviewed: NoteReviewed
}

/**
 * One conversation with pi. Its process lives on between the turns; when it has ended, the next message starts another
 * one that goes on where the first one was.
 */
export class PiSession implements AgentSessionHandle {
  readonly agentKind = 'pi'
  /**
   * The id the app gave at the start. The one pi uses is kept by the conversation helper and goes
   * to the process as piSessionId.
   */
  readonly id: string
  readonly events = new RepeatableEvents()
  /** Resolves when the conversation is closed, by whomever. */
  readonly whenClosed: Promise<void>
  /**
   * Stands in until the constructor puts the real resolver here.
   */
  #noteClosed: () => void = () => undefined
  /**
   * Set once, by close() or detach(), and never taken back, so whichever comes second finds
   * nothing left to do.
   */
  #isClosed = false

  readonly #options: PiSessionOptions
  readonly #log: Logger
  readonly #link: ProcessLink<OpenPi>
  readonly #settings: PiSettings
  readonly #modes: PiModes
  readonly #conversation: PiConversation
  readonly #interactions: PendingInteractions
  /** No change of the mode answers these. */
  readonly #folderQuestions: PendingInteractions
  /** Those of subagents, which may go on when the turn has ended. */
  readonly #subagentQuestions: PendingInteractions
  readonly #subagents: PiSubagents
  readonly #permissions: PiPermissions
  readonly #dialogs: PiDialogs
  readonly #decoder: PiDecoder
  readonly #turns: AgentTurns<PiPrompt>
  readonly #steering: PiSteering
  readonly #events: PiEvents
  readonly #userEntries: UserEntryLinks
  /** Resolves when it is over. */
  #compaction: Promise<void> | undefined

  /**
   * Initialised before the constructor's body runs, since the helpers built there take it as an
   * argument. It needs the events field above it to exist already.
   */
  readonly #emit = emitTo(this.events, 'pi')

  readonly #emitBeside = emitTo(this.events, 'pi', 'background')

  constructor(options: PiSessionOptions) {
    const { start, log, text, files, subagentRecords } = options
    this.#options = options
    this.#log = log
    this.id = start.sessionId
    // A promise runs its executor at once, so the resolver is in place before the next statement.
    this.whenClosed = new Promise((resolve) => {
      this.#noteClosed = resolve
    })
    // Starts nothing yet. The link calls back when a process is wanted, and isCurrent tells that
    // attempt later whether it still counts.
    this.#link = new ProcessLink((isCurrent) => this.#openProcess(isCurrent))
    this.#settings = new PiSettings(start, this.#link)
    this.#modes = new PiModes(start)
    this.#conversation = new PiConversation(start, files, log)
    const onDismissed = (dismissal: AgentEventData['interaction_dismissed']) =>
      this.#emit('interaction_dismissed', dismissal)
    // Only the questions of the conversation's own work get this flag. Those about the folder and
    // those of subagents are made without it, even on a remote host.
    const goesOn = start.remoteHostId !== undefined
    this.#interactions = new PendingInteractions({ log, onDismissed, goesOn })
    this.#folderQuestions = new PendingInteractions({ log, onDismissed })
    this.#subagentQuestions = new PendingInteractions({ log, onDismissed })
    this.#permissions = new PiPermissions({
      sessionId: this.id,
      interactions: this.#interactions,
      rules: () => this.#rules(),
      // Has to stay a function: the turns are created further down, so reading them here would
      // fail on undefined.
      trust: () => this.#turns.trust,
      review: options.reviewPermission,
      note: options.noteReviewed,
    })
    this.#subagents = subagentsOf({
      sessionId: this.id,
      log,
      text,
      link: this.#link,
      settings: this.#settings,
      emit: this.#emit,
      // The answer tells the subagents whether a turn was there to take the usage. With no turn
      // running, nothing is added and it is false.
      addToTurn: (usage) => {
        this.#turns.current?.add(usage)
        this.#turns.tellUse()
        return this.isTurnRunning()
      },
      emitBeside: this.#emitBeside,
      records: subagentRecords,
      interactions: this.#subagentQuestions,
      permissions: this.#permissions,
      runContext: () => this.#modes.context,
      // The session's own description comes first, so what the subagent asks for wins where both
      // name a field. It reads the access the folder already holds instead of calling open(),
      // which may put a question to the user.
      start: (process, events) =>
        options.connect({ ...this.#describeProcess(options.folder.access), ...process }, events),
      // Waits for a running compaction, like send(). After closing it uses a process only if one
      // is still there: close() sets the flag before it stops the subagents, and a command sent
      // then must not start pi again. Without a process the command is dropped silently.
      command: async (message) => {
        await this.#compaction
        const open = this.#isClosed ? this.#link.current : await this.#link.connect()
        await open?.connection.rpc.request({ type: 'prompt', message })
      },
      isTurnRunning: () => this.isTurnRunning(),
    })
    this.#dialogs = new PiDialogs({
      log,
      text,
      interactions: this.#interactions,
      permissions: this.#permissions,
      runContext: () => this.#modes.context,
      onPlanApproved: () => this.#modes.leavePlan(),
      callSubagent: (request) => this.#subagents.call(request),
    })
    // Local names are needed because inside the getter and finish() of the work object below,
    // "this" is that object and not the session.
    const decoder = new PiDecoder(this.#emit)
    const userEntries = new UserEntryLinks(log)
    const subagents = this.#subagents
    this.#decoder = decoder
    this.#userEntries = userEntries
    this.#turns = new AgentTurns({
      sessionId: this.id,
      log,
      emit: this.#emit,
      link: this.#link,
      interactions: this.#interactions,
      work: {
        get hasOpenTools() {
          return decoder.hasOpenTools
        },
        finish() {
          decoder.finish()
          userEntries.forget()
          // Runs only after the code that is ending the turn has returned and pending promise
          // callbacks are done, so the subagents are not told in the middle of it.
          setImmediate(() => subagents.noteTurnEnded())
        },
      },
      // Fixed, although subagents may outlive a turn. Their work is reported by
      // hasBackgroundTask() instead.
      hasBackgroundWork: () => false,
      isOutOfReach: () => this.isOutOfReach(),
      toMessage: async (id, message) => toPiPrompt(id, await withFilesOn(options.host, message)),
      syncSettings: () => this.#sync(),
      requireOpen: () => this.#requireOpen(),
      dropProcess: () => this.#dropProcess(),
    })
    // Looked up at each use, because the process may have been replaced since the steering was
    // made.
    this.#steering = new PiSteering({ turns: this.#turns, connection: () => this.#link.current?.connection })
    this.#events = new PiEvents({
      emit: this.#emit,
      log,
      decoder,
      turns: this.#turns,
      steering: this.#steering,
      contextWindow: () => options.contextWindow(this.#settings.providerId, this.#settings.model),
      // The conversation notes the write first, then the waiting user entries are matched through
      // the current process. Nothing waits for that matching.
      onWritten: () => {
        this.#conversation.noteWritten()
        void this.#userEntries.noteWritten(this.#link.current?.connection.rpc)
      },
    })
  }

  get model(): string {
    return this.#settings.model
  }

  get requestSessionId(): string | undefined {
    return this.#conversation.writtenId
  }

  isTurnRunning(): boolean {
    return this.#turns.current !== undefined
  }

  /**
   * No process, or one that offers no such check, counts as within reach.
   */
  isOutOfReach(): boolean {
    return this.#link.current?.isOutOfReach?.() ?? false
  }

  setInteractionResolver(resolver: InteractionResolver | undefined): void {
    this.#interactions.setResolver(resolver)
    this.#folderQuestions.setResolver(resolver)
    this.#subagentQuestions.setResolver(resolver)
  }

  /** Starts the process before its first message, unless the user has to be asked first. */
  async prepare(): Promise<void> {
    // When a question is due, it waits for the first message: connecting would open the folder and
    // so ask at once.
    if (!this.#options.folder.mustAsk()) await this.#link.connect()
  }

  // Turns

  async send(message: AgentUserMessage, { onTranscriptUserEntry, ...options }: AgentSendOptions = {}): Promise<void> {
    // pi takes nothing while it sums up.
    if (this.#compaction) await this.#compaction
    // Added before the turn is sent, so that an entry written quickly still finds its callback.
    // Those left when the turn finishes are forgotten.
    if (onTranscriptUserEntry) this.#userEntries.add(onTranscriptUserEntry)
    await this.#turns.send(message, options)
  }

  async steer(message: AgentUserMessage): Promise<void> {
    // Refuses where send() waits: compaction starts only when no turn is running, so there is
    // nothing to steer.
    if (this.#compaction) throw new SteerRefusedError('pi takes nothing while it sums up')
    await this.#steering.steer(message)
  }

  abort(): Promise<void> {
    return this.#turns.abort()
  }

  async requestGracefulStop(): Promise<boolean> {
    return this.#turns.stopAfterTools()
  }

  // The process

  async #openProcess(isCurrent: () => boolean): Promise<OpenPi> {
    // The order counts: the folder is settled first, then the conversation, and only then is the
    // process described, because the description reads both.
    const { folder, connect } = this.#options
    const access = await folder.open((request) => this.#folderQuestions.ask(request))
    // The user may have taken long to answer, and the link may have given up this attempt
    // meanwhile. Stopping here keeps a process from being started for nobody.
    if (!isCurrent()) throw new DOMException('aborted', 'AbortError')
    // Must be settled before the process is described, since the description carries the
    // conversation's id.
    if (await this.#conversation.restartIfLost()) {
      this.#emit('error', {
        message: "pi's record of this conversation is gone. It goes on without knowing what was said before.",
        reason: 'conversation_restarted',
        isTerminal: false,
      })
    }
    this.#events.expectNewProcess()
    const open = await connect(this.#describeProcess(access), {
      during: (line, tell) => this.events.during(line, tell),
      // Late output of a replaced process ends here and in the callbacks below. Otherwise an old
      // exit could end a turn that runs on the new process.
      onEvent: (event) => isCurrent() && this.#onEvent(event),
      onPromptAnswer: (inputId, answer) => isCurrent() && this.#events.onPromptAnswer(inputId, answer),
      onUiRequest: (request, rpc) => isCurrent() && this.#onUiRequest(request, rpc),
      onExit: (end) => isCurrent() && this.#onExit(end),
    })
    if (open.hasChangedPackages) {
      this.#emit('error', {
        message: 'A package of pi has changed since it was approved. It is not loaded until it is approved again.',
        reason: 'pi_package_changed',
        isTerminal: false,
      })
    }
    // Outdated if the process says so itself, or if the folder has changed since the access this
    // process was started with. That access is held here, so a later grant does not hide the
    // change.
    const process = { ...open, isOutdated: () => open.isOutdated() || folder.hasChanged(access) }
    this.#settings.noteStarted(process)
    return process
  }

  /**
   * Reads model, provider and thinking level at the moment of the call, so a process started later
   * gets the latest choice. The folder's fields override equally named ones, and isReview is false
   * unless the start asked for it.
   */
  #describeProcess(folder: PiFolderAccess): PiProcessRequest {
    const { workingDir, deviceHosted, reviewMode: isReview = false } = this.#options.start
    const { model, providerId, thinkingLevel } = this.#settings
    const piSessionId = this.#conversation.id
    const wanted = { sessionId: this.id, workingDir, model, providerId, thinkingLevel, piSessionId, deviceHosted }
    return { ...wanted, ...folder, isReview }
  }

  #onEvent(event: PiEvent): void {
    const { type, toolCallId, message } = event
    this.#events.receive(event)
    if (type === 'tool_execution_end' && toolCallId) this.#subagents.noteCallEnded(toolCallId)
    // One of two signs that pi has received a subagent's result. The other is the status handled
    // in #onUiRequest, whose text takes the place of the run id.
    if (type === 'message_end' && message?.customType === RESULT_MESSAGE) {
      this.#subagents.noteTold(message.details?.runId)
    }
  }

  #onUiRequest(request: PiUiRequest, rpc: PiRpcProcess): void {
    const { id, method, statusKey, statusText = '' } = request
    if (statusKey === RESULT_KNOWN_STATUS) this.#subagents.noteTold(statusText)
    if (method === 'notify') this.#events.showNotice(request.message ?? '')
    // Only dialogs get an answer. Notices and statuses have been dealt with by now.
    if (!DIALOGS.includes(method)) return
    // Answers the process that asked, not whichever is current by then, since the user may take
    // longer than the process lives.
    void this.#dialogs.answer(request).then((answer) => rpc.answerDialog(id, answer))
  }

  #onExit({ code, signal, explanation }: ProcessEnd): void {
    // Forgotten first, so that nothing in the steps below can reach for the dead process.
    this.#link.forget()
    this.#forgetWork()
    this.#log.warn('pi ended unexpectedly', { sessionId: this.id, code, signal, explanation })
    // With code 1, no signal and the explanation "no model" this ends in "(code=1, signal=null):
    // no model". An empty explanation adds nothing, not even the colon.
    const message = `pi process exited unexpectedly (code=${code}, signal=${signal})${explanation && `: ${explanation}`}`
    this.#turns.endWithProcess({ message, reason: 'process_exit' })
  }

  /** The next message starts another one. */
  #dropProcess(reason = 'process_exit'): Promise<void> {
    // The turn is looked at before anything is cleared. The promise is returned unawaited, so open
    // questions are denied at once and not only when the process has gone.
    const dropped = this.#link.drop(this.#turns.current?.isTaken ?? false)
    this.#forgetWork(reason)
    return dropped
  }

  /**
   * Denies what is still being asked, because no process is left to use an answer. The questions
   * of subagents are not dismissed here, as their work may go on; the subagents are just told of
   * the end.
   */
  #forgetWork(reason = 'process_exit'): void {
    this.#interactions.dismissAll('deny', reason)
    this.#folderQuestions.dismissAll('deny', reason)
    this.#steering.endProcess(reason)
    this.#decoder.finish()
    this.#subagents.noteProcessEnded()
  }

  async close({ reason }: CloseReason): Promise<void> {
    if (this.#isClosed) return
    // Set before the first wait, so that a second close() returns at once and new messages are
    // refused while the subagents are stopping.
    this.#isClosed = true
    const lastWords = this.#subagents.stopAll()
    if (lastWords) await lastWords
    // Begun before the turn is closed, because dropping the process looks at the current turn. The
    // wait for it comes last.
    const closed = Promise.all([this.#dropProcess('session_closed'), this.#subagents.whenGone()])
    this.#turns.close(reason)
    // Comes after the questions and the turn have ended, so that their last events still go out.
    this.events.end()
    // Tells those waiting on whenClosed before the processes are gone. Only the promise of close()
    // waits for that.
    this.#noteClosed()
    this.#log.debug('closed', { sessionId: this.id, reason })
    await closed
  }

  /** On a host it goes on alone, and the next start of the app finds it there. */
  async detach(reason: CloseReason): Promise<void> {
    // Only a process that can be left running offers leave(). Without it, this is an ordinary
    // close.
    const { leave } = this.#link.current ?? {}
    if (!leave || this.#isClosed) return this.close(reason)
    this.#isClosed = true
    this.#link.forget()
    // Unlike in close(), the events end before the questions and the turn do: the work goes on at
    // the host, so its end here should not be told as the end of the work.
    this.events.end()
    leave()
    this.#forgetWork('session_closed')
    this.#turns.close(reason.reason)
    this.#noteClosed()
  }

  #requireOpen(): void {
    if (this.#isClosed) throw new Error('The conversation with pi is closed.')
  }

  #requireIdle(): void {
    this.#requireOpen()
    if (this.#turns.current) throw new Error('A turn is running.')
  }

  // Settings

  /** What was chosen during a turn holds from the next one on. */
  async #sync(): Promise<void> {
    this.#modes.sync()
    await Promise.all([this.#settings.sync(), this.#options.folder.look()])
  }

  /**
   * Skipped during a turn, as the turns sync by themselves through syncSettings. It is also
   * skipped while a folder question is open, because the process is then still waiting to be
   * started.
   */
  async #syncWhenIdle(): Promise<void> {
    if (!this.#turns.current && !this.#folderQuestions.size) await this.#sync()
  }

  /**
   * Leaving out the provider keeps the present one, while passing null clears it.
   */
  async setModel(model: string, providerId: string | null = this.#settings.providerId): Promise<void> {
    this.#requireOpen()
    this.#settings.model = model
    this.#settings.providerId = providerId
    await this.#syncWhenIdle()
  }

  async setEffort(effort: string | null): Promise<void> {
    this.#requireOpen()
    this.#settings.setEffort(effort)
    await this.#syncWhenIdle()
  }

  async setExtraDirs(dirs: readonly string[]): Promise<void> {
    this.#requireOpen()
    // Copied, so that a later change to the caller's list has no effect here.
    this.#modes.extraDirs = [...dirs]
  }

  async setWritableDirs(dirs: readonly string[]): Promise<void> {
    this.#requireOpen()
    this.#modes.writableDirs = [...dirs]
  }

  async setPermissionMode(mode: string): Promise<void> {
    this.#requireOpen()
    // A review keeps its mode whatever is asked. This is ignored without an error, though a closed
    // conversation still throws.
    if (this.#options.start.reviewMode) {
      return this.#log.debug('pi setPermissionMode ignored for host-owned hard read-only session', { mode })
    }
    // Choosing the same mode again must not cost the user the grants already given.
    if (mode === this.#modes.permissionMode) return
    this.#modes.permissionMode = mode
    // It was allowed under the old mode.
    this.#permissions.forgetGrants()
    // Open questions are looked at again only now, when the new mode is set and the old grants are
    // gone.
    this.#interactions.changeMode(mode)
    this.#subagentQuestions.changeMode(mode)
  }

  async setPlanMode(enabled: boolean): Promise<void> {
    this.#requireOpen()
    if (this.#options.start.reviewMode) return
    this.#modes.planMode = enabled
    await this.#syncWhenIdle()
  }

  getExecutionPlanMode(): boolean {
    return this.#modes.isPlanning
  }

  /**
   * Built anew for each permission check, so it shows the state at that moment. The folders of the
   * running process's skills join the extra ones: "/a" from the user and "/s" from a skill give
   * both. Without a process only the user's remain, and no server is trusted.
   */
  #rules() {
    const { start } = this.#options
    const { permissionMode: mode, extraDirs, writableDirs, isPlanning } = this.#modes
    const { skills } = this.#link.current ?? {}
    return {
      mode,
      extraDirs: [...extraDirs, ...(skills?.folders ?? [])],
      writableDirs,
      isPlanning,
      workingDir: start.workingDir,
      isReview: start.reviewMode ?? false,
      toolsDisabled: this.#turns.current?.toolsDisabled ?? false,
      trustedServers: this.#link.current?.trustedServers ?? [],
    }
  }

  // Operations on the conversation

  /** Nothing while no process runs. */
  async listCommands(): Promise<readonly AgentSkill[]> {
    // Checked first because #request() would start a process just to list its commands.
    const { skills } = this.#link.current ?? {}
    return skills ? readPiCommands((await this.#request('get_commands'))?.commands, skills.isOfProject) : []
  }

  // Subagents

  hasBackgroundTask(): boolean {
    return this.#subagents.isWorking
  }

  async stopBackgroundTask(taskId: string): Promise<void> {
    this.#subagents.stop(taskId)
  }

  async resumeBackgroundTask(taskId: string, prompt: string): Promise<unknown> {
    this.#requireOpen()
    return this.#subagents.resume(taskId, prompt)
  }

  // The conversation as a whole

  async compactSession(instructions?: string): Promise<CompactionResult> {
    // Compacting during a turn is refused. A conversation with nothing written yet has nothing to
    // sum up and starts no process.
    this.#requireIdle()
    if (!this.#conversation.writtenId) return { noop: true }
    const deps = { turns: this.#turns, link: this.#link, syncSettings: () => this.#sync() }
    const result = compactContext(deps, instructions)
    const end = () => {
      this.#compaction = undefined
    }
    // Holds a promise that never rejects, since both outcomes lead to end(). A message waiting for
    // it is therefore sent even if compacting failed; the error reaches only the caller of this
    // method.
    this.#compaction = result.then(end, end)
    return result
  }

  async exportSessionHtml(outputPath?: string): Promise<string> {
    // A missing or blank path adds no field, so the request carries none.
    const data = await this.#request('export_html', { ...(outputPath?.trim() && { outputPath }) })
    const file = textOf(data?.path)
    if (!file) throw new Error('pi export_html: output path unavailable')
    return file
  }

  /**
   * Starts a process if none runs, and turns pi's refusal into an error, such as "pi export_html
   * failed: unknown" when no reason came along.
   */
  async #request(type: string, fields: JsonRecord = {}): Promise<JsonRecord | undefined> {
    this.#requireOpen()
    const { connection } = await this.#link.connect()
    // The type comes last, so that no field can replace it.
    const { success, error = 'unknown', data } = await connection.rpc.request({ ...fields, type })
    if (!success) throw new Error(`pi ${type} failed: ${error}`)
    return data
  }
}
