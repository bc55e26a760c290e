import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'
import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { TurnRights } from '@marnu/maker-shared/authority'
import type { Hook } from '@marnu/maker-shared/hook'
import type {
  InputQueueProjection,
  InterruptingError,
  QueuedAgentInput,
  QueuedContent,
  SessionCreateOptions,
} from '@marnu/maker-shared/inputQueue'
import type { TaskOutput } from '@marnu/maker-shared/subagents'
import type { Unsubscribe } from '../../shell/types'
import type { AgentAdapter, AgentSendOptions, AgentUserMessage, InteractionResolver } from './types'

// What the parts of the engine, and the session records beside it, rely on of each other.

export type SessionStatusName = 'active' | 'aborting' | 'closed' | 'error'

export interface SessionSendOptions extends AgentSendOptions {
  readonly planMode?: boolean
  /** Awaited once the agent has taken the input. */
  readonly onAccepted?: (turnGeneration: number) => void | Promise<void>
}

/** One live conversation, as everybody but the engine itself sees it. */
export interface LiveSession {
  readonly id: string
  readonly instanceId: string
  readonly agentKind: AgentKind
  readonly workDir: string
  readonly capabilities: AgentCapabilities
  /** Of the turn that runs, or ran last: for all who decide something during a turn. */
  readonly rights: TurnRights
  /** The same without the mode that the user has chosen. */
  readonly turnRights: TurnRights
  getStatus(): SessionStatusName
  isTurnRunning(): boolean
  /** Whether a command or subagent goes on in the background, also after its turn. */
  hasBackgroundTask(): boolean
  /** A turn with these rights would end what goes on in the background. */
  wouldEndWork(rights: TurnRights): boolean
  hasStartedClosing(): boolean
  getTurnGeneration(): number
  send(message: AgentUserMessage, options?: SessionSendOptions): Promise<void>
  /** The agent can take messages while it works. */
  canSteer(): boolean
  /** Gives a message to the running turn, which has no more rights than that from then on. See `AgentSessionHandle.steer`. */
  steer(message: AgentUserMessage, rights?: TurnRights): Promise<void>
  abort(): Promise<void>
  /** Lets the agent stop at the next point where nothing is half done. */
  requestGracefulStop(): Promise<{ readonly status: string }>
  close(options?: { reason: string }): Promise<void>
  setPermissionMode(mode: string): Promise<void>
  setPlanMode(enabled: boolean): Promise<void>
  setModel(model: string, providerId?: string | null): Promise<void>
  setEffort(effort: string | null): Promise<void>
  setFastMode(enabled: boolean): Promise<void>
  setExtraDirs(dirs: readonly string[]): Promise<void>
  setWritableDirs(dirs: readonly string[]): Promise<void>
  stopBackgroundTask(taskId: string): Promise<void>
  /** See `AgentSessionHandle.readTaskOutput`. */
  readTaskOutput(taskId: string): Promise<TaskOutput | null>
  /** Summarizes the agent's context to make room in it. False when there was nothing to do, or it did not work. */
  compactSession(instructions?: string): Promise<boolean>
  onEvent(listener: (event: SessionEvent) => void): Unsubscribe
  onStatusChange(listener: (status: SessionStatusName) => void): Unsubscribe
  setInteractionListener(resolver: InteractionResolver | undefined): void
  /** Lets the agent go without stopping it where it can run on alone. */
  detach(options?: { reason: string }): Promise<void>
}

export interface SessionHostCreateOptions extends SessionCreateOptions {
  readonly id: string
  readonly title?: string
  /** The SSH host that the agent runs on. */
  readonly remoteHostId?: string
  /** The device of the account on which the agent works. Its files are here all the same. */
  readonly agentDeviceId?: string
  /** The agent can only read, whatever the permission mode says. */
  readonly reviewMode?: boolean
}

/** The session host: adapters by kind, live sessions by id. */
export interface SessionHost {
  requireAgent(kind: AgentKind): AgentAdapter
  listAvailableAgents(): readonly AgentKind[]
  getCapabilities(kind: AgentKind): AgentCapabilities
  getSession(id: string): LiveSession | undefined
  /** The live session that takes changes, or nothing when its agent has ended. Waits for a start or stop under way. */
  findUsableSession(id: string): Promise<LiveSession | undefined>
  listActiveSessions(): readonly LiveSession[]
  /** Answers the live session, or builds one; callers of the same id share one creation. */
  createSession(options: SessionHostCreateOptions): Promise<LiveSession>
  closeSession(id: string, reason?: string): Promise<void>
  /** The agent begins anew, from the stored settings, once neither a turn nor anything in the background works in it. */
  refreshWhenResting(id: string): Promise<void>
  /** Told of every session right after it was built, before its first event. */
  onSession(listener: (session: LiveSession) => void): Unsubscribe
  /** The data owner leaves: what is just starting gets no further, and what is live stays. */
  endStarts(): Promise<void>
  shutdown(options: { reason: string }): Promise<{ sessionFailures: readonly { agentKind: AgentKind }[] }>
}

/** How a turn of the coordinator's active input ended. */
export interface TurnOutcome {
  readonly kind: 'done' | 'cancelled' | 'error'
  readonly turnGeneration: number
  readonly sessionInstanceId: string
  readonly message?: string
  readonly reason?: string
  /** The failure as the agent told it. */
  readonly error?: InterruptingError
  /** It goes on by itself: nobody needs to hear of the failure yet. */
  readonly willResume?: boolean
  /** It had nothing for the user. */
  readonly isQuiet?: boolean
  /** The agent may not remember the turn's input. */
  readonly mustRepeatInput?: boolean
}

/** What became of an input, with all that its turn went on with by itself. */
export interface InputEnd {
  /** "left": the app ends or the data owner leaves before it is over. Who follows it again later hears more. */
  readonly kind: 'done' | 'cancelled' | 'error' | 'left'
  /** Of an error. */
  readonly message?: string
  readonly reason?: string
  /** An agent had it, and its turn has ended so. False for what never reached one. */
  readonly wasTaken: boolean
}

/** What later subsystems do around the dispatch of an input. The first two may fail and so stop the dispatch. */
export interface InputHooks {
  /** What the app itself does in its turn when the input asks for it; no agent gets such an input. */
  readonly findCommand: Hook<
    (sessionId: string, input: QueuedAgentInput) => Promise<(() => Promise<void>) | null> | null
  >
  /**
   * What becomes of the user's own words before anybody has them: other ones, or the same with `heldBackBy`, which stay in
   * the queue. Null: nothing. Whoever takes his time says by `tellWait` for whom the message waits.
   */
  readonly screenInput: Hook<
    (
      sessionId: string,
      input: QueuedAgentInput,
      tellWait: (who: string) => void,
    ) => Promise<QueuedAgentInput | null> | null
  >
  /** The user row stands, the agent does not have the input yet. */
  readonly beforeDispatchUserTurn: Hook<(sessionId: string, input: QueuedAgentInput) => Promise<void> | void>
  /** After `beforeDispatchUserTurn`. True: the input comes from a stored queue. */
  readonly onAcceptedQueuedMessage: Hook<
    (sessionId: string, input: QueuedAgentInput, isRestored: boolean) => Promise<void> | void
  >
  /** What the agent has to know before it reads an input that is no command. Its session is live. */
  readonly tellBeforeInput: Hook<(sessionId: string) => Promise<string | null> | null>
  /** Where somebody else sees what the model of the session reads, and could answer in its place. Null: nobody does. */
  readonly rightsOfModel: Hook<(sessionId: string) => Promise<TurnRights | null> | null>
  /** The user row stands, but the agent did not take the input. */
  readonly onUndispatchedUserTurn: Hook<(sessionId: string, input: QueuedAgentInput, reason: string) => void>
  /** An input left the queue for good without being dispatched. */
  readonly onDiscardedQueuedMessage: Hook<(sessionId: string, input: QueuedAgentInput) => void>
  /** The session goes on on another computer, or is on its way there: here no turn of it begins. */
  readonly isElsewhere: Hook<(sessionId: string) => boolean>
}

/** The input queue of every session. */
export interface InputCoordinator {
  readonly hooks: InputHooks
  /** At the start of the app: brings back the stored queues, paused. */
  restoreQueues(): Promise<void>
  /** Resolves when what the session's queue holds now would survive a crash, rejects when it can't be stored. */
  whenStored(sessionId: string): Promise<void>
  /** `isPaused`: it begins no turn before the user lets the queue go on. A running turn is followed by it as ever. */
  enqueue(sessionId: string, input: QueuedAgentInput, options?: { readonly isPaused?: boolean }): void
  /**
   * Answers once, when the work on this input is over. Call it right after `enqueue`, or at any later time: it also knows
   * the inputs of earlier runs of the app. A turn that goes on by itself is not over.
   */
  follow(sessionId: string, clientId: string): Promise<InputEnd>
  /** The input with which the work on a followed one goes on now: itself at first. For `drop` and the like. */
  currentOf(sessionId: string, clientId: string): string
  shouldQueueNewTurn(sessionId: string): boolean
  ensureQueueRestored(sessionId: string): Promise<void>
  getProjection(sessionId: string): InputQueueProjection
  onProjection(listener: (projection: InputQueueProjection) => void): Unsubscribe
  drop(sessionId: string, clientId: string): boolean
  /** Changes what a waiting input of the user says; false when it is on its way, or may have been there. */
  updateContent(sessionId: string, clientId: string, content: QueuedContent): boolean
  /** To a place among the waiting inputs, counted before it is taken out. */
  move(sessionId: string, clientId: string, position: number): void
  /** A held input stays until it is released. Others pass it. */
  setHeld(sessionId: string, clientId: string, isHeld: boolean): void
  /** While somebody edits the next input, the queue waits. The lock ends by itself unless it is renewed. */
  setEditLock(sessionId: string, clientId: string, isLocked: boolean): void
  /** Gives a waiting input to the running turn. Without one that takes it, it comes next. False when it is not there. */
  steer(sessionId: string, clientId: string): boolean
  /** The same for an input that the user hasn't sent: without a turn that takes it, it stays where it is. False then. */
  joinTurn(sessionId: string, clientId: string): boolean
  /** Undoes `enqueue` for an input that could not be stored; false when it is on its way to the agent. */
  takeBack(sessionId: string, clientId: string): boolean
  resume(sessionId: string): InputQueueProjection
  clearError(sessionId: string): InputQueueProjection
  retryLastError(sessionId: string): InputQueueProjection
  /** Lets the agent summarize its context while no turn runs; true when it did. */
  compact(sessionId: string, instructions?: string): Promise<boolean>
  /** The agent begins anew: it hears no more of inputs that never reached it. */
  forgetUndelivered(sessionId: string): void
  /**
   * Runs a change of the stored conversation while nothing goes to the agent. It answers the messages that are gone, of
   * which the agent must hear no more. False without having run it while something works or waits.
   */
  changeHistory(sessionId: string, change: () => Promise<readonly string[]>): Promise<boolean>
  /** Stops the turn that runs or begins. What waits stays, paused until the user goes on. */
  stop(sessionId: string): Promise<void>
  /** The user has chosen another model or agent: his next message need not wait for the usage limit of the last one. */
  noteModelChosen(sessionId: string): void
  /** The app ended while the session's turn ran: the user can let it go on. */
  offerContinuation(sessionId: string): Promise<void>
  /** Whether the agent has said and done nothing about the turn's message. */
  isUnanswered(sessionId: string, outcome: TurnOutcome): boolean
  /** Whether the turn goes on by itself after this end: then its error is no news yet. */
  willResume(sessionId: string, outcome: TurnOutcome): boolean
  onTurnEnded(sessionId: string, outcome: TurnOutcome): void
  onSessionClosed(sessionId: string): void
  getActiveInputClientIds(sessionId: string): readonly string[]
  /** The data owner leaves: nothing of his goes to an agent any more. His queues stay as they are stored. */
  endOwnerWork(): Promise<void>
  dispose(): Promise<void>
}

/** An input as the stored queue holds it. */
export interface StoredQueuedInput extends QueuedAgentInput {
  /**
   * "unknown": it was on its way to the agent when this was stored. "failed": it did not arrive. "stopped": the user
   * stopped it before it arrived. "interrupted": the agent had it, but had not begun to answer.
   */
  readonly delivery?: 'unknown' | 'failed' | 'stopped' | 'interrupted'
  /** What the user was told of its last try. */
  readonly failure?: { readonly message: string | null; readonly reason: string | null }
}

/** The stored queue of one session. It belongs to the data owner under whom it was opened. */
export interface StoredQueue {
  /** False once another owner is active: then nothing of this queue may be done, written or shown. */
  isCurrent(): boolean
  load(): Promise<readonly StoredQueuedInput[]>
  /** Takes the list of inputs as JSON. */
  save(inputsJson: string): Promise<void>
}

/** What the coordinator asks of the session records. */
export interface InputRecords {
  /**
   * Writes the user row. "exists": it stands already; "withdrawn": its delivery was cancelled for good; "ended": one that
   * `isNew` to the queue has had its turn before.
   */
  persistUserInput(
    sessionId: string,
    input: QueuedAgentInput,
    options?: { readonly isNew?: boolean },
  ): Promise<'written' | 'exists' | 'withdrawn' | 'ended'>
  /** How the turn of an input has ended as far as the history tells; null when it had none. `isLast`: nothing has followed. */
  readInputEnd(sessionId: string, clientId: string): Promise<(InputEnd & { readonly isLast: boolean }) | null>
  /** Writes the row of an input that has joined the running turn. */
  persistSteeredInput(sessionId: string, input: QueuedAgentInput): Promise<void>
  /** Writes down a turn's error that was held back while the turn was to go on by itself. */
  persistHeldError(sessionId: string, error: InterruptingError): void
  /** Takes a written row back whose input never reached the agent. */
  rewindUserInput(sessionId: string, clientId: string): Promise<void>
  /** What the session's row says now: directory, model, mode, the agent's session id. */
  readCreateOptions(sessionId: string): Promise<SessionHostCreateOptions | null>
  /** How far the session's last turn could go because of what was said in it. */
  readLastRights(sessionId: string): Promise<TurnRights>
  openQueue(sessionId: string): StoredQueue
  /** Sessions whose stored queue is not empty, for the start of the app. */
  listSessionsWithQueue(): Promise<readonly string[]>
}
