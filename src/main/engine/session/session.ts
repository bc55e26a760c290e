/*
 * Runs one conversation between the app and an agent handle. An input passes from send through a
 * reservation, the mode and model changes and the turn stream to the handle; the agent's events
 * come back through the stream into #onEvent, which updates the supervising parts before the
 * listeners hear of them. The parts do not know each other: the constructor joins them with
 * callbacks, and they share the lifecycle status, the open reservation and the turn generation, a
 * number that tells late work which turn it belongs to. Listeners must be in place before start,
 * as reading begins there. Closing, detaching and retiring are left to the lifecycle object.
 */
import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'
import { type AgentEvent, isTerminalTurnErrorEvent, type SessionEvent } from '@marnu/maker-shared/agentEvents'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { mayJoin, rightsOfMode, type TurnRights } from '@marnu/maker-shared/authority'
import type { InteractionDecision, InteractionRequest, UserQuestionRequest } from '@marnu/maker-shared/interactions'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import type { Unsubscribe } from '../../../shell/types'
import type { Clock } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import { Listeners } from '../../foundation/listeners'
import type { Logger } from '../../foundation/types'
import type { LiveSession, SessionSendOptions, SessionStatusName } from '../contracts'
import {
  type AgentSessionHandle,
  type AgentUserMessage,
  type CloseReason,
  type InteractionResolver,
  SteerRefusedError,
} from '../types'
import { HandleOperations } from './handleOperations'
import { HostInteractions } from './hostInteractions'
import { HostTurnLeases } from './hostTurnLeases'
import { ModelChange } from './modelChange'
import { OpenWork } from './openWork'
import { redactedCopy } from './runtimeRecovery'
import { SendReservation } from './sendReservation'
import { requireCapability, requireOperation } from './sessionCapabilities'
import { SessionError, sessionRunning } from './sessionError'
import { SessionLifecycle } from './sessionLifecycle'
import { SessionModes } from './sessionModes'
import { TurnRecovery } from './sessionRecovery'
import { StallWatchdog } from './stallWatchdog'
import {
  type GracefulStopResult,
  type ToolLoopDetection,
  type ToolLoopMonitorFactory,
  TurnControl,
  type TurnControlSnapshot,
} from './turnControl'
import { TurnStream } from './turnStream'
import { UnreadSteers } from './unreadSteers'
import { summarizeUserMessage } from './userMessageSummary'

/**
 * An absent planMode counts as false and an absent providerId as null. Without
 * createToolLoopMonitor the turn control gets no monitor, and the same holds when the handle ends
 * tool loops itself.
 */
export interface SessionOptions {
  readonly id: string
  readonly instanceId: string
  readonly workDir: string
  readonly remoteHostId?: string
  readonly handle: AgentSessionHandle
  readonly capabilities: AgentCapabilities
  readonly logger: Logger
  readonly clock: Clock
  readonly turnStallMs: number
  readonly permissionMode: string
  readonly planMode?: boolean
  readonly providerId?: string | null
  readonly createToolLoopMonitor?: ToolLoopMonitorFactory
}

/** What the app itself asks of an agent goes as far as the session does. */
const OWN_TURN = rightsOfMode('bypassPermissions')

/** One live conversation with an agent: its turns, its stops and its end. */
export class Session extends HandleOperations implements LiveSession {
  readonly id: string
  readonly instanceId: string
  readonly agentKind: AgentKind
  readonly workDir: string
  readonly remoteHostId: string | undefined
  readonly handle: AgentSessionHandle
  readonly capabilities: AgentCapabilities

  /**
   * Set from the moment a send passes its first checks until the agent has refused the input, or
   * has taken it and onAccepted is done. Meanwhile isTurnRunning is true for a session that is not
   * over, so a second send is refused, and so is a steer.
   */
  #sendReservation: SendReservation | undefined

  readonly #logger: Logger
  /**
   * The callback looks up #lifecycle when it runs, not here, so it does not matter that the
   * constructor assigns that field later.
   */
  readonly #hostTurnLeases = new HostTurnLeases(() => this.#lifecycle.retireWhenIdle())
  readonly #lifecycle: SessionLifecycle
  readonly #turns: TurnStream
  readonly #interactions: HostInteractions
  readonly #turnControl: TurnControl
  readonly #watchdog: StallWatchdog
  readonly #recovery: TurnRecovery
  readonly #steers: UnreadSteers
  /**
   * Remembers under which turn's rights background tasks were reported. #onEvent fills it, and
   * #isFreeFor reads it or empties it.
   */
  readonly #openWork = new OpenWork()
  protected readonly modes: SessionModes
  protected readonly modelChange: ModelChange
  readonly #eventListeners: Listeners<[SessionEvent]>
  readonly #runtimeRecoveryListeners: Listeners<[SessionEvent]>

  /**
   * The parts reach each other through closures over fields that are assigned further down. A part
   * must therefore not call its callbacks while it is being constructed, or it would meet a field
   * that is still undefined.
   */
  constructor(options: SessionOptions) {
    super()
    const { id, handle, capabilities, logger, clock, createToolLoopMonitor } = options
    this.id = id
    this.instanceId = options.instanceId
    this.agentKind = handle.agentKind
    this.workDir = options.workDir
    this.remoteHostId = options.remoteHostId
    this.handle = handle
    this.capabilities = capabilities
    this.#logger = logger
    this.#steers = new UnreadSteers(clock)
    this.#eventListeners = new Listeners('session event', logger)
    this.#runtimeRecoveryListeners = new Listeners('runtime recovery', logger)
    this.#lifecycle = new SessionLifecycle({
      handle,
      clock,
      logger,
      // Narrower than isResting: a background task or a pending question does not make the session
      // busy here, but it does keep it from resting.
      isBusy: () => this.isTurnRunning() || this.#hostTurnLeases.size > 0,
      isResting: () => this.isResting(),
      onTerminationStarted: () => this.#stopWaiting(new SessionError('SESSION_NOT_ACTIVE', 'The session was closed')),
      // What the agent has already sent is read first. The other way round, the cancelled event
      // would close the turn before its last events were taken in.
      endOpenTurn: async () => {
        await this.#turns.readLeftovers()
        this.#turns.endOpenTurn(this.#ownEvent('done', { status: 'cancelled' }))
      },
      dropListeners: () => this.#dropListeners(),
      onRetirementFailed: (event) => this.dispatchRuntimeRecovery(event),
    })
    this.#turns = new TurnStream({
      handle,
      logger,
      // While an agent works on after a terminal error, its late events must not count as a new
      // turn of its own, so it may begin none until that drain is over.
      mayAgentBeginTurn: () => this.#lifecycle.isActive && !this.#recovery.isDraining,
      onTurnBegan: (generation) => this.#onTurnBegan(generation),
      onTurnWithdrawn: () => {
        this.#turnControl.endTurnControl()
        this.#watchdog.armTurnStallWatchdog()
      },
      onActivity: () => {
        if (!handle.isTurnRunning()) this.#recovery.clearTerminalErrorDrain()
        this.#watchdog.armTurnStallWatchdog()
      },
      onEvent: (event, generation, isTerminal) => this.#onEvent(event, generation, isTerminal),
    })
    this.#interactions = new HostInteractions({
      onStarted: (request) => this.#onInteractionStarted(request),
      // Goes straight to the listeners under the generation the question belongs to, which may be
      // an earlier one. It does not pass through the turn stream, so it cannot disturb the turn
      // that runs now.
      onQuestionExpired: (requestId, reason, generation) =>
        this.#dispatch(this.#ownEvent('interaction_dismissed', { requestId, reason, resolvedAs: 'deny' }), generation),
    })
    const context = () => ({ sessionId: id, agentKind: handle.agentKind, model: handle.model })
    this.#turnControl = new TurnControl({
      logger,
      stopAgent: handle.requestGracefulStop?.bind(handle),
      interruptToolLoop: (detection, generation) => void this.interruptToolLoop(detection, generation),
      ...(createToolLoopMonitor &&
        // Subagents that work side by side need a monitor each, which only their adapter can give them.
        !handle.endsToolLoops && {
          createMonitor: (onReviewedStop) => createToolLoopMonitor({ context, onReviewedStop, logger }),
        }),
    })
    this.#watchdog = new StallWatchdog({
      clock,
      logger,
      turnStallMs: options.turnStallMs,
      suspensionReason: () => this.#reasonForSilence(),
      onStalled: () => void this.#giveUpStalledTurn(),
    })
    this.#recovery = new TurnRecovery({
      clock,
      logger,
      getTurnGeneration: () => this.#turns.turnGeneration,
      hasStartedClosing: () => this.#lifecycle.terminationStarted,
      // The aborting status counts too, because the handle's abort may still be under way when no
      // turn is reported as running.
      isBusy: () => this.isTurnRunning() || this.#lifecycle.status === 'aborting',
      isAgentBusy: () => handle.isTurnRunning(),
      onDrained: () => this.#lifecycle.retireWhenIdle(),
      close: (reason) => this.close({ reason }),
    })
    // Gets the same lease object that holdTurn fills, so the modes a lease names as unsafe are
    // known where modes are changed.
    this.modes = new SessionModes({
      sessionId: id,
      handle,
      capabilities,
      logger,
      leases: this.#hostTurnLeases,
      permissionMode: options.permissionMode,
      planMode: options.planMode ?? false,
      ensureActive: () => this.ensureActive(),
      isActive: () => this.#lifecycle.isActive,
    })
    this.modelChange = new ModelChange({
      handle,
      providerId: options.providerId ?? null,
      isTurnRunning: () => this.isTurnRunning(),
      logger,
    })
  }

  /** Begins to read the agent's events, once whoever built the session has its listeners in place. */
  start(): void {
    // An end of the event stream is expected once closing has started. Before that it means the
    // agent was lost, with or without a failure to report.
    void this.#turns.readEvents().then(({ failure }) => {
      if (!this.#lifecycle.terminationStarted) this.#onAgentEnded(failure)
    })
  }

  // State

  getStatus(): SessionStatusName {
    return this.#lifecycle.status
  }

  /** Also true while a send is being decided, and while the agent still works after a terminal error. */
  isTurnRunning(): boolean {
    // A session that is over has no running turn, whatever its handle still reports.
    return !this.#lifecycle.isOver && (this.#sendReservation !== undefined || this.#turns.isAgentBusy())
  }

  hasBackgroundTask(): boolean {
    return this.handle.hasBackgroundTask?.() ?? false
  }

  /**
   * Applies just to agents that end work when their rights are narrowed; for others the answer is
   * false without comparing the rights.
   */
  wouldEndWork(rights: TurnRights): boolean {
    return this.handle.endsWorkWhenNarrowed === true && !mayJoin(this.rights, rights)
  }

  /** The agent could be replaced by another one without anybody noticing. */
  isResting(): boolean {
    return this.#lifecycle.isActive && !this.isTurnRunning() && !this.#isWaiting() && !this.hasBackgroundTask()
  }

  /** Nothing of earlier turns is open that this one would allow more than they had. */
  #isFreeFor(rights: TurnRights): boolean {
    // With no background task left, the notes on open work are stale and would hold back later
    // turns, so they are dropped. With one left that is no wider than the new rights, the task is
    // disregarded and a running turn or a wait still counts. With a wider one the last line
    // answers false, since isResting does not hold while a background task exists.
    if (!this.hasBackgroundTask()) this.#openWork.forget()
    else if (this.#openWork.isNoWiderFor(rights)) return !this.isTurnRunning() && !this.#isWaiting()
    return this.isResting()
  }

  #isWaiting(): boolean {
    return this.#interactions.isPending || this.#hostTurnLeases.size > 0
  }

  hasStartedClosing(): boolean {
    return this.#lifecycle.terminationStarted
  }

  getTurnGeneration(): number {
    return this.#turns.turnGeneration
  }

  getTurnControlSnapshot(): TurnControlSnapshot {
    return this.#turnControl.getTurnControlSnapshot()
  }

  onEvent(listener: (event: SessionEvent) => void): Unsubscribe {
    return this.#eventListeners.add(listener)
  }

  /**
   * These listeners are fed by dispatchRuntimeRecovery alone; events of turns do not reach them.
   */
  onRuntimeRecovery(listener: (event: SessionEvent) => void): Unsubscribe {
    return this.#runtimeRecoveryListeners.add(listener)
  }

  onStatusChange(listener: (status: SessionStatusName) => void): Unsubscribe {
    return this.#lifecycle.onStatusChange(listener)
  }

  // Turns

  /**
   * Hands an input to the agent as the next turn. Resolves when the agent has taken it, rejects when it never will.
   * `onAccepted` is called before the turn's first event reaches a listener.
   */
  async send(message: AgentUserMessage, options: SessionSendOptions = {}): Promise<void> {
    const { planMode, onAccepted, signal, rights = OWN_TURN, ...agentOptions } = options
    // Must be worked out before the reservation is stored. From then on isTurnRunning is true
    // because of this very send, and the answer would be false each time.
    const isFree = this.#isFreeFor(rights)
    if (this.#lifecycle.status === 'aborting') throw sessionRunning('the last turn is being stopped')
    this.ensureActive()
    if (this.isTurnRunning() || this.#lifecycle.retirementRequested) throw sessionRunning()
    // Nothing is awaited between the check above and storing the reservation, so two sends made at
    // once cannot both get through. An await in between would break that.
    const reservation = new SendReservation(signal)
    this.#sendReservation = reservation
    let generation: number
    try {
      reservation.signal.throwIfAborted()
      // Model, plan mode and rights are settled in this order before the input is handed over, so
      // that the turn runs under them from its start. If one of them fails, the agent never sees
      // the input.
      await this.modelChange.apply()
      if (planMode !== undefined && planMode !== this.getPlanMode()) await this.setPlanMode(planMode)
      const held = await this.modes.beginTurn(rights, isFree)
      await this.#turns.readLeftovers()
      // Time has passed in the awaits above, so the conditions are checked again: the send may
      // have been cancelled, the session closed, or a turn begun by the agent itself. The stream
      // is asked here instead of isTurnRunning, which is true anyway while the reservation stands.
      reservation.signal.throwIfAborted()
      this.ensureActive()
      if (this.#turns.isAgentBusy()) throw sessionRunning('the agent has begun a turn of its own')
      // The generation begins before the handle gets the input, so events that arrive while the
      // handle is still answering already have a turn to belong to. What the handle receives is
      // the rights that beginTurn returned, not those the caller asked for.
      generation = this.#turns.beginSend()
      await reservation.answerOf(
        this.handle.send(message, { ...agentOptions, rights: held, signal: reservation.signal }),
      )
    } catch (error) {
      // This can run before beginSend was reached, for example when the model change fails, so
      // withdrawing must do no harm when no send has begun.
      this.#turns.withdrawSend()
      this.#releaseReservation(reservation, false)
      // After a cancel, the caller gets the reason for the cancel, not the error the agent made of
      // it.
      throw reservation.signal.aborted ? reservation.signal.reason : error
    }
    await this.#turns.acceptSend(async () => {
      // The preview of the user's text is taken out so that it does not end up in the log.
      const { textPreview: _, ...summary } = summarizeUserMessage(message)
      this.#logger.info('turn started', { generation, ...summary })
      try {
        await onAccepted?.(generation)
      } catch (error) {
        // The agent has the input: its turn runs, whatever the caller makes of it.
        this.#logger.error('onAccepted failed', { generation, error })
      }
      // Released after onAccepted has finished, so the caller has noted the turn before another
      // input can join it. Releasing with true also lets a stop that waits for the decision go on
      // and stop the turn.
      this.#releaseReservation(reservation, true)
    })
  }

  canSteer(): boolean {
    return this.#lifecycle.isActive && this.handle.steer !== undefined
  }

  async steer(message: AgentUserMessage, rights: TurnRights = OWN_TURN): Promise<void> {
    // Checked twice, since the turn may end while beginTurn is awaited. A reservation rules a
    // steer out, because the input it stands for has not yet been settled as a turn.
    const requireTurn = () => {
      const isTurnOpen = this.handle.isTurnRunning() && !this.#sendReservation
      if (this.#lifecycle.isActive && isTurnOpen) return
      throw new SteerRefusedError('No turn runs that takes messages')
    }
    requireTurn()
    const steer = this.handle.steer?.bind(this.handle)
    if (!steer) throw new SteerRefusedError('The agent takes no messages while it works')
    await this.modes.beginTurn(rights, false)
    requireTurn()
    // The promise stays open until the message is read; the turn's terminal event or the loss of
    // the session settles it otherwise.
    await this.#steers.untilRead(steer(message))
  }

  async abort(): Promise<void> {
    if (this.#lifecycle.isOver || this.#lifecycle.terminationStarted) return
    this.#interactions.expireQuestions('session_aborted')
    this.#abortSend()
    this.#watchdog.clearTurnStallWatchdog()
    // Scheduled before the handle is awaited, so the recovery is in place even if the agent's
    // abort never returns. The aborting status set next makes new sends fail until the stop is
    // done.
    this.#recovery.scheduleAbortRecovery(this.#turns.turnGeneration)
    this.#lifecycle.setStatus('aborting')
    try {
      await this.handle.abort()
      await this.#turns.readLeftovers()
    } finally {
      // The status may have moved on during the await, for instance to error when the agent was
      // lost. Setting it to active regardless would revive such a session.
      if (this.getStatus() === 'aborting') this.#lifecycle.setStatus('active')
    }
  }

  /** The agent may take the input all the same: then its turn is stopped too. */
  #abortSend(): void {
    const reservation = this.#sendReservation
    if (!reservation) return
    reservation.cancel()
    // The repeated abort does not go round in a circle: an accepted send clears its reservation
    // before the decision is told, so the second call finds none and stops just the turn.
    const stopAgain = async () => {
      if ((await reservation.decided) && this.isTurnRunning()) await this.abort()
    }
    stopAgain().catch((error) => this.#logger.warn('abort of an accepted send failed', { error }))
  }

  /** Lets the agent stop at the next point where nothing is half done. */
  async requestGracefulStop(): Promise<GracefulStopResult> {
    this.#interactions.expireQuestions('session_stopping')
    const reservation = this.#sendReservation
    if (!reservation) {
      return this.handle.isTurnRunning() ? this.#turnControl.requestGracefulStop() : { status: 'no-active-turn' }
    }
    // Read before the wait, so the answer names the generation at the time of the request. If the
    // agent refuses the cancelled input, there is no turn left to stop and the request counts as
    // met.
    const turnGeneration = this.#turns.turnGeneration
    reservation.cancel()
    return (await reservation.decided)
      ? this.#turnControl.requestGracefulStop()
      : { status: 'requested', turnGeneration }
  }

  /** Ends a turn whose agent calls tools in a loop. A newer turn goes on. */
  async interruptToolLoop({ count, reason: kind }: ToolLoopDetection, generation: number): Promise<void> {
    const event = this.#ownEvent('error', {
      message: `Repeated tool calls (${count}) indicate a tool loop; this turn was interrupted. You can send the next message to continue.`,
      isTerminal: true,
      reason: 'tool_use_loop_detected',
      toolLoop: { kind, count },
    })
    // If the loop was found in generation 4 and the stream is at 5, listeners get the error
    // stamped with 4, and turn 5 is neither ended nor aborted.
    if (generation !== this.#turns.turnGeneration) return this.#dispatch(event, generation)
    // The error goes through the stream like one from the agent, so #onEvent sees the turn end
    // with it. It comes before the abort, so that the loop is the reason the turn ends with.
    this.#turns.receive(event)
    await this.abort().catch((error) => this.#logger.warn('tool loop interrupt failed', { generation, error }))
  }

  async resumeBackgroundTask(
    ...args: Parameters<NonNullable<AgentSessionHandle['resumeBackgroundTask']>>
  ): Promise<unknown> {
    const { isOver } = this.#lifecycle
    // Once the session is over the operation is passed as missing, so the caller gets the same
    // refusal as from an agent that cannot resume tasks.
    const resume = requireOperation('resumeBackgroundTask', isOver ? undefined : this.handle.resumeBackgroundTask)
    return resume.call(this.handle, ...args)
  }

  /** Keeps the session from being retired while host-owned work on the current turn lasts. */
  holdTurn(unsafeModes?: readonly string[]): () => void {
    return this.#hostTurnLeases.take(unsafeModes)
  }

  // What a turn asks the user

  setInteractionListener(resolver: InteractionResolver | undefined): void {
    // The resolver is needed twice: for questions the host asks itself, and for prompts from the
    // agent. The latter are wrapped so that they count as pending interactions and pause the stall
    // count. Passing undefined clears both.
    this.#interactions.interactionListener = resolver
    this.handle.setInteractionResolver(
      resolver && ((request) => this.runHostInteraction(request, () => resolver(request))),
    )
  }

  /** Runs a prompt that holds the turn. Its silence is not counted meanwhile. */
  runHostInteraction<T>(request: InteractionRequest, run: () => Promise<T>): Promise<T> {
    return this.#interactions.runHostInteraction(request, run)
  }

  /** Asks the user something while the turn goes on. */
  async askUserQuestionAsync(request: UserQuestionRequest): Promise<InteractionDecision> {
    if (this.handle.asksWithoutHolding) throw new Error('The agent has asynchronous questions of its own')
    this.ensureActive()
    const ask = this.#interactions.prepareQuestion()
    requireCapability('sameTurnSteer', this.capabilities.sameTurnSteer)
    // The generation is bound to the question now, so a dismissal that comes in a later turn is
    // still reported under this one.
    return ask(request, this.getTurnGeneration())
  }

  /**
   * The watchdog is armed at both ends because that makes it look again at the reason for silence:
   * a pending interaction excuses it, and after the returned function has run the count starts
   * anew.
   */
  #onInteractionStarted(request: InteractionRequest): () => void {
    const settle = this.#turnControl.observeInteractionStarted(request)
    this.#watchdog.armTurnStallWatchdog()
    return () => {
      settle()
      this.#watchdog.armTurnStallWatchdog()
    }
  }

  // The end

  /** Every caller shares the close that runs or worked; after a failed one the next call tries again. */
  close(options: CloseReason = { reason: 'navigation' }): Promise<void> {
    return this.#lifecycle.close(options)
  }

  /** Closes now when nothing runs, else as soon as the turn is over. Only the first failure event counts. */
  closeAfterCurrentTurn(options: { failureEvent?: () => AgentEvent } = {}): Promise<'closed' | 'deferred'> {
    // Taken at the time of the call, as the failure event may be needed after the generation has
    // moved on.
    const stamp = { sessionInstanceId: this.instanceId, sessionTurnGeneration: this.getTurnGeneration() }
    return this.#lifecycle.closeAfterCurrentTurn(options.failureEvent, stamp)
  }

  /** Closes as soon as nothing works in the session, which may be now. Until then it takes inputs as ever. */
  closeWhenResting(options: CloseReason): Promise<void> {
    return this.#lifecycle.closeWhenResting(options)
  }

  /** Lets the agent go without stopping it where it can run on alone. Its open turn gets no terminal event. */
  detach(options: CloseReason = { reason: 'account-boundary' }): Promise<void> {
    return this.#lifecycle.detach(options)
  }

  /** Tells of the session's own recovery, apart from its turns. */
  dispatchRuntimeRecovery(event: SessionEvent): void {
    const stamp = { sessionInstanceId: this.instanceId, sessionTurnGeneration: this.#turns.turnGeneration }
    // The stamp comes first, so an instance or generation the event already carries wins.
    // #dispatch does the opposite and puts the session's own values over those of the event.
    this.#runtimeRecoveryListeners.call(redactedCopy({ ...stamp, ...event }))
  }

  protected ensureActive(): void {
    this.#lifecycle.ensureActive()
  }

  // The course of a turn

  #onTurnBegan(generation: number): void {
    // Questions left from the turn before are dismissed and its drain is dropped, so neither can
    // act on the new turn.
    this.#interactions.expireQuestions('superseded')
    this.#recovery.clearTerminalErrorDrain()
    this.#turnControl.beginTurnControl(generation)
    this.#watchdog.armTurnStallWatchdog()
  }

  /**
   * The order matters. Turn control and steers are settled before the listeners are called, so a
   * listener that reacts to a terminal event finds the turn's supervision ended. Retiring comes
   * last, since it may lead to a close that drops the listeners before they have heard the event.
   */
  #onEvent(event: SessionEvent, generation: number, isTerminal: boolean): void {
    this.#turnControl.observeTurnControl(event, generation)
    if (event.type === 'agent_task_update') this.#openWork.note(event.data, this.turnRights)
    if (isTerminal) {
      this.#steers.endWithTurn()
      this.#turnControl.endTurnControl()
      // A terminal error does not prove that the agent has stopped. If it still works, the drain
      // watches it, and isTurnRunning stays true for as long as the stream holds the agent busy.
      const worksOn = isTerminalTurnErrorEvent(event) && this.handle.isTurnRunning()
      if (worksOn && !this.#lifecycle.terminationStarted) this.#recovery.armTerminalErrorDrain(generation)
    }
    this.#dispatch(event, generation)
    this.#turnControl.trackToolResultSummaries(event, generation)
    if (isTerminal && this.#lifecycle.isActive) this.modelChange.endTurn()
    this.#lifecycle.retireWhenIdle()
  }

  #dispatch(event: SessionEvent, sessionTurnGeneration: number): void {
    this.#eventListeners.call({ ...event, sessionInstanceId: this.instanceId, sessionTurnGeneration })
  }

  /** The agent's process or connection is gone: the next creation builds the session anew. */
  #onAgentEnded(failure: unknown): void {
    // The text goes both to the log and to the listeners, so secrets are removed from it first.
    const detail = failure === undefined ? '' : `: ${redactSensitiveText(errorText(failure))}`
    const message = `The agent ended before it finished${detail}`
    this.#logger.warn('agent ended by itself', { turnGeneration: this.#turns.turnGeneration, detail })
    // The open turn gets its terminal error first, then waiting sends and steers are ended, and
    // the status changes last. Whoever reacts to the error status finds nothing left open.
    this.#endTurnOfLostAgent(message, 'agent_process_ended')
    this.#stopWaiting(new SessionError('agent_process_ended', message))
    this.#lifecycle.setStatus('error')
  }

  #releaseReservation(reservation: SendReservation, accepted: boolean): void {
    // Compared by identity, so a late release cannot clear the reservation of a newer send.
    if (this.#sendReservation === reservation) this.#sendReservation = undefined
    reservation.release(accepted)
    this.#lifecycle.retireWhenIdle()
  }

  /**
   * Undefined means that silence has no excuse and counts towards a stall. That needs an active
   * session with a busy agent, no pending interaction and no background task.
   */
  #reasonForSilence(): string | undefined {
    if (this.#lifecycle.status !== 'active') return this.#lifecycle.status
    if (this.#lifecycle.terminationStarted) return 'closing'
    if (!this.#turns.isAgentBusy()) return 'no-active-turn'
    if (this.#interactions.isPending) return 'pending-interaction'
    return this.hasBackgroundTask() ? 'background-task' : undefined
  }

  async #giveUpStalledTurn(): Promise<void> {
    // Silence from an agent that cannot be reached says nothing about its turn, so the wait begins
    // again instead of ending the turn.
    if (this.handle.isOutOfReach?.()) return this.#watchdog.armTurnStallWatchdog()
    this.#logger.error('turn stalled — closing session so the next send can rebuild it')
    const message = 'The agent stopped responding; this turn was ended. You can send the next message to continue.'
    // The turn is ended before closing, because the close would otherwise end it as cancelled and
    // the user would not learn that it stalled.
    this.#endTurnOfLostAgent(message, 'turn_stalled')
    await this.close({ reason: 'turn-stalled' }).catch((error) => {
      this.#logger.error('turn stall close failed', { error })
    })
  }

  #endTurnOfLostAgent(message: string, reason: string): void {
    // Before it answers, an agent may not have written down what it was asked.
    const mustRepeatInput = !this.#turns.isAnswered
    this.#turns.endOpenTurn(this.#ownEvent('error', { message, isTerminal: true, reason, mustRepeatInput }))
  }

  /** Ends whatever waits for the agent, and the supervision of it. */
  #stopWaiting(reason: SessionError): void {
    this.#interactions.expireQuestions('session_closed')
    this.#sendReservation?.end(reason)
    this.#steers.end(reason)
    this.#watchdog.clearTurnStallWatchdog()
    this.#recovery.dispose()
  }

  #dropListeners(): void {
    this.#turnControl.endTurnControl()
    this.#eventListeners.clear()
    this.#runtimeRecoveryListeners.clear()
    // Takes the resolver away from the handle as well, so an agent that outlives the session no
    // longer prompts through it.
    this.setInteractionListener(undefined)
  }

  #ownEvent<T extends AgentEvent['type']>(type: T, data: Extract<AgentEvent, { type: T }>['data']): AgentEvent {
    // The cast is needed because TypeScript does not see that a generic type and its data form one
    // member of the union; the signature already ties the two together.
    return { type, data, source: this.agentKind } as AgentEvent
  }
}
