/*
 * Creates, hands out, replaces and closes the live sessions of this computer. A creation clears
 * away what is left under its id, runs the hooks, starts the agent, stores its conversation id and
 * only then registers a session, which listeners see before it starts. Closing goes through the
 * session itself, whose status change takes it out of the map and tells the hooks why. Reasons for
 * a close are recorded beforehand, since that status change doesn't carry them. A shutdown bars
 * new starts first, then ends sessions, starts, hooks and agents in this order.
 */
import { randomUUID } from 'node:crypto'
import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'
import type { AgentEvent } from '@marnu/maker-shared/agentEvents'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { createHook } from '@marnu/maker-shared/hook'
import type { Unsubscribe } from '../../../shell/types'
import { systemClock } from '../../foundation/clock'
import { Listeners } from '../../foundation/listeners'
import { createLogger } from '../../foundation/logger'
import type { Logger } from '../../foundation/types'
import type { SessionHost, SessionHostCreateOptions } from '../contracts'
import { ABORTED_START_LIMIT_MS, DEFAULT_TURN_STALL_MS } from '../limits'
import { Session } from '../session/session'
import { capabilitiesForSession } from '../session/sessionCapabilities'
import { withTimeLimit } from '../session/withTimeLimit'
import type { AgentAdapter, AgentSessionHandle, AgentSkill, AgentSkillQuery, AgentStartOptions } from '../types'
import { AgentSessionIds } from './agentSessionIds'
import { FailedHandleCleanups } from './failedHandleCleanups'
import { LifecycleHooks } from './lifecycleHooks'
import { RestingAgents } from './restingAgents'
import { CodexThreadClaims } from './threadClaims'
import type {
  SessionCloseReason,
  SessionHostDeps,
  SessionLifecycleHooks,
  SessionMetaStore,
  SessionStartFailure,
  StartElsewhere,
  TellAtStart,
} from './types'

/** The session host: at most one live session and one creation in flight per session id. */
export class Maker implements SessionHost {
  /** For sessions here whose agent works on another device of the account. */
  readonly startElsewhere = createHook<StartElsewhere>(async () => {
    throw new Error('No other computer is linked that could run the agent')
  })
  /** What an agent has to know when it begins, beside what its session says. */
  readonly tellAtStart = createHook<TellAtStart>(async () => null)
  readonly #agents = new Map<AgentKind, AgentAdapter>()
  /**
   * Sessions that failed or are being closed stay in here until their status is "closed", so an
   * entry alone doesn't mean that it can be used.
   */
  readonly #activeSessions = new Map<string, Session>()
  readonly #inFlightSessionCreations = new Map<string, Promise<Session>>()
  /**
   * Filled before a close begins and read when it has ended. A session without an entry is
   * reported as "unexpected".
   */
  readonly #closeReasons = new WeakMap<Session, SessionCloseReason>()
  readonly #hooks: LifecycleHooks
  readonly #failedHandleCleanups = new FailedHandleCleanups()
  readonly #threadClaims = new CodexThreadClaims()
  readonly #restingAgents: RestingAgents
  /**
   * Its signal reaches the starts under way. An aborted controller can't be used again, so
   * endStarts puts a new one in its place.
   */
  #starts = new AbortController()
  readonly #sessionListeners: Listeners<[Session]>
  readonly #agentSessionIds: AgentSessionIds
  readonly #storage: SessionMetaStore
  readonly #deps: SessionHostDeps
  readonly #logger: Logger
  #shutdownStarted = false

  constructor(deps: SessionHostDeps) {
    this.#deps = deps
    this.#logger = deps.logger ?? createLogger('maker')
    this.#hooks = new LifecycleHooks(this.#logger)
    this.#storage = deps.storage
    this.#agentSessionIds = new AgentSessionIds(deps.storage, this.#logger)
    this.#sessionListeners = new Listeners('new session', this.#logger)
    // Goes through closeSessionIfCurrent, so a session that was replaced meanwhile is left alone.
    // The next createSession brings the agent back.
    this.#restingAgents = new RestingAgents(deps.clock ?? systemClock, (session) => {
      this.#logger.info('letting a resting agent go', { sessionId: session.id })
      this.closeSessionIfCurrent(session, 'runtime-refresh').catch((error) => {
        this.#logger.warn('a resting agent did not close', { sessionId: session.id, error })
      })
    })
    for (const adapter of deps.adapters) this.registerAgent(adapter)
  }

  // Agents

  /** Also for an agent whose runtime is installed later. */
  registerAgent(adapter: AgentAdapter): void {
    // A second adapter of the same kind takes the place of the first. Sessions that already run
    // keep their handle.
    this.#agents.set(adapter.kind, adapter)
  }

  requireAgent(kind: AgentKind): AgentAdapter {
    const agent = this.#agents.get(kind)
    if (!agent) throw new Error(`The agent "${kind}" is not available`)
    return agent
  }

  listAvailableAgents(): readonly AgentKind[] {
    return [...this.#agents.keys()]
  }

  getCapabilities(kind: AgentKind): AgentCapabilities {
    return this.requireAgent(kind).capabilities
  }

  async listAgentSkills(kind: AgentKind, query: AgentSkillQuery): Promise<readonly AgentSkill[]> {
    return (await this.requireAgent(kind).listAgentSkills?.(query)) ?? []
  }

  // Live sessions

  getSession(id: string): Session | undefined {
    return this.#activeSessions.get(id)
  }

  /**
   * Waits for a creation under way and for an abort to move on, then looks at the state afresh. It
   * answers undefined for a session that is closing, closed or in error, and starts nothing
   * itself.
   */
  async findUsableSession(id: string): Promise<Session | undefined> {
    // A creation that fails leaves nothing to change; its caller has the error.
    await this.#inFlightSessionCreations.get(id)?.catch(() => {})
    const session = this.#activeSessions.get(id)
    if (session?.getStatus() === 'aborting') await nextStatus(session)
    return session && isUsable(session) ? session : undefined
  }

  listActiveSessions(): readonly Session[] {
    return [...this.#activeSessions.values()]
  }

  onSession(listener: (session: Session) => void): Unsubscribe {
    return this.#sessionListeners.add(listener)
  }

  addLifecycleHooks(hooks: SessionLifecycleHooks): Unsubscribe {
    return this.#hooks.add(hooks)
  }

  /**
   * A live session or a creation under way wins over the options given here: a second caller with
   * another model gets the session of the first.
   */
  async createSession(options: SessionHostCreateOptions): Promise<Session> {
    const { id } = options
    const live = this.#activeSessions.get(id)
    if (live && isUsable(live)) {
      this.#restingAgents.noteUse(live)
      return live
    }
    const inFlight = this.#inFlightSessionCreations.get(id)
    if (inFlight) return inFlight
    const creation = this.#createSessionWhileRunning(options)
    // No await lies between the look into this map and this line, so two callers can't both begin
    // a creation for one id.
    this.#inFlightSessionCreations.set(id, creation)
    try {
      return await creation
    } finally {
      if (this.#inFlightSessionCreations.get(id) === creation) this.#inFlightSessionCreations.delete(id)
    }
  }

  async closeSession(id: string, reason?: string): Promise<void> {
    // A creation that fails leaves nothing to close; its caller has the error.
    await this.#inFlightSessionCreations.get(id)?.catch(() => {})
    const session = this.#activeSessions.get(id)
    // Any reason but a refresh is recorded as the user's request.
    if (session) await this.closeSessionIfCurrent(session, reason === 'runtime-refresh' ? reason : 'requested')
  }

  async refreshWhenResting(id: string): Promise<void> {
    const session = this.#activeSessions.get(id)
    if (!session) return
    // A reason that is already known stays, so a stop by the user isn't reported as a refresh.
    if (!this.#closeReasons.has(session)) this.#closeReasons.set(session, 'runtime-refresh')
    await session.closeWhenResting({ reason: 'runtime-refresh' })
  }

  /** Closes exactly this session; answers nothing when another one has taken its place. */
  async closeSessionIfCurrent(
    session: Session,
    reason: SessionCloseReason = 'requested',
    options: { readonly afterCurrentTurn?: boolean; readonly failureEvent?: () => AgentEvent } = {},
  ): Promise<'closed' | 'deferred' | undefined> {
    if (this.#activeSessions.get(session.id) !== session) return undefined
    const known = this.#closeReasons.get(session)
    // Only a recorded refresh can be overruled, and only by an immediate close that comes before
    // closing has begun. Thus a refresh put off until the turn ends becomes "requested" when the
    // user stops the session, while "requested" never turns into a refresh.
    const replaces = known === 'runtime-refresh' && !options.afterCurrentTurn && !session.hasStartedClosing()
    if (!known || replaces) this.#closeReasons.set(session, reason)
    if (options.afterCurrentTurn) return session.closeAfterCurrentTurn(options)
    await session.close({ reason })
    return 'closed'
  }

  /** A conversation that runs here for another device. It is no live session of this computer. */
  async startHostedAgentSession(kind: AgentKind, options: AgentStartOptions): Promise<AgentSessionHandle> {
    if (this.#shutdownStarted) throw new Error('Maker is shutting down; refusing to start a hosted session')
    if (!options.deviceHosted) throw new Error('hosted sessions require deviceHosted')
    if (options.remoteHostId) throw new Error('hosted sessions cannot target an SSH host')
    const agent = this.requireAgent(kind)
    // Another one would take the files of this computer for those of the conversation.
    if (!agent.worksForDevices) throw new Error(`The agent "${kind}" can't work for another computer yet`)
    await this.#hooks.beforeStart({ agentKind: kind, workingDir: options.workingDir })
    // The handle goes straight to the caller. It is in none of the maps here, so a shutdown
    // reaches only its start, through the signal, and doesn't close it afterwards.
    return agent.startSession(this.#withHostSide(options))
  }

  async endStarts(): Promise<void> {
    // Collected before the abort, so the wait covers the starts that were under way. Live sessions
    // stay open.
    const starts = Promise.allSettled(this.#inFlightSessionCreations.values())
    this.#starts.abort(new Error('The data owner has changed'))
    this.#starts = new AbortController()
    await this.#waitForStarts(starts)
  }

  async shutdown({ reason }: { reason: string }): Promise<{ sessionFailures: readonly { agentKind: AgentKind }[] }> {
    // Set before the first await: a creation that is halfway through sees it before it registers
    // its session.
    this.#shutdownStarted = true
    this.#restingAgents.dispose()
    const starts = Promise.allSettled(this.#inFlightSessionCreations.values())
    this.#starts.abort(new Error('Maker is shutting down'))
    const sessions = this.listActiveSessions()
    // Otherwise the hooks would hear "unexpected" for sessions that the shutdown ends. Reasons
    // recorded earlier are kept.
    for (const session of sessions) if (!this.#closeReasons.has(session)) this.#closeReasons.set(session, 'requested')
    // What works on a host needs no app.
    const end = (session: Session) => (session.remoteHostId ? session.detach({ reason }) : session.close({ reason }))
    // One agent that won't close doesn't keep the others from being closed. The results keep the
    // order of the sessions, which the next line relies on.
    const results = await Promise.allSettled(sessions.map(end))
    const sessionFailures = sessions.filter((_, index) => results[index]?.status === 'rejected')
    await this.#waitForStarts(starts)
    // The closes above have set off onClose hooks that nobody awaited. They end before the agents
    // are disposed of.
    await this.#hooks.settled()
    for (const agent of this.#agents.values()) {
      await agent.dispose?.().catch((error) => this.#logger.warn('agent dispose failed', { kind: agent.kind, error }))
    }
    return { sessionFailures: sessionFailures.map(({ agentKind }) => ({ agentKind })) }
  }

  /** One that hangs, in a download say, ends with its process. */
  async #waitForStarts(starts: Promise<unknown>): Promise<void> {
    // A wait that runs out is logged and not thrown, so that the shutdown goes on to its remaining
    // steps.
    await withTimeLimit(this.#deps.clock ?? systemClock, ABORTED_START_LIMIT_MS, 'ending the starts', starts).catch(
      (error) => this.#logger.warn('a start outlives the sessions', { error }),
    )
  }

  // Creation

  async #createSessionWhileRunning(options: SessionHostCreateOptions): Promise<Session> {
    this.#refuseDuringShutdown()
    // First the handle of an earlier failed start, then a session that can't be used any more. If
    // either refuses to close, this creation fails before a new agent exists, so no two agents
    // work on one conversation. Neither failure reaches the onStartFailed hook.
    await this.#failedHandleCleanups.retryFailedHandleCleanup(options.id)
    await this.#activeSessions.get(options.id)?.close()
    return this.#createSessionOnce(options)
  }

  async #createSessionOnce(options: SessionHostCreateOptions): Promise<Session> {
    const { id, agentKind, workingDir, remoteHostId, agentDeviceId } = options
    // Taken once and kept: after endStarts the field holds a fresh controller, whose signal would
    // not show that this start was aborted.
    const { signal } = this.#starts
    // Moves on with the start, so that the failure hook learns how far it got: an adapter that
    // throws is reported as "start", a locked database as "storage".
    let stage: SessionStartFailure['stage'] = 'prepare'
    let handle: AgentSessionHandle | undefined
    try {
      // Needed even if the agent runs on another device, because the capabilities of the session
      // are worked out from this adapter.
      const adapter = this.requireAgent(agentKind)
      await this.#hooks.beforeStart({ agentKind, workingDir, ...(remoteHostId && { remoteHostId }) })
      const instanceId = randomUUID()
      // The signal goes last, in place of the one from #startOptions, which is read after an await
      // and could belong to a newer controller.
      const startOptions = { ...(await this.#startOptions(options, instanceId)), signal }
      stage = 'start'
      handle = agentDeviceId
        ? await this.startElsewhere.call(agentDeviceId, agentKind, startOptions)
        : await adapter.startSession(startOptions)
      stage = 'storage'
      // An id from an SSH host isn't stored yet. AgentSessionIds decides about it once the session
      // has events.
      if (handle.requestSessionId && !remoteHostId) {
        await this.#agentSessionIds.persistSdkSessionId(id, handle.requestSessionId)
      }
      // The start may have taken long, so both conditions are looked at again. Nothing is awaited
      // from here until the session is in the map: a shutdown either finds it there or has made
      // this throw.
      this.#refuseDuringShutdown()
      signal.throwIfAborted()
      return this.#register(options, instanceId, handle, adapter)
    } catch (error) {
      // Without a handle there is nothing to close, and the runtime counts as gone. With one, it
      // may be alive exactly when closing it failed.
      const runtimeMayBeAlive = handle !== undefined && !(await this.#closeAfterFailedStart(options, handle))
      this.#hooks.run('onStartFailed', { sessionId: id, options, stage, error, runtimeMayBeAlive })
      throw error
    }
  }

  #refuseDuringShutdown(): void {
    if (this.#shutdownStarted) throw new Error('Maker is shutting down; refusing to start a session')
  }

  async #startOptions(options: SessionHostCreateOptions, instanceId: string): Promise<AgentStartOptions> {
    const { id, resumeSessionId, agentDeviceId: _, ...rest } = options
    const told = options.reviewMode ? null : await this.tellAtStart.call(options)
    // Empty parts drop out: a prompt "A" with nothing told stays "A", and with neither the option
    // is left out altogether.
    const userPrompt = [options.userPrompt, told].filter(Boolean).join('\n\n')
    // An id given by the caller goes before the stored one. If the agent has refused the chosen id
    // before, the conversation starts without any, and the other one isn't tried.
    const resumed = resumeSessionId ?? (await this.#storage.get(id))?.sdkSessionId
    return this.#withHostSide({
      ...rest,
      ...(userPrompt && { userPrompt }),
      sessionId: id,
      sessionInstanceId: instanceId,
      ...(resumed && !this.#agentSessionIds.isInvalid(id, resumed) && { resumeSessionId: resumed }),
      onInvalidResumeSession: (expected) => this.#agentSessionIds.forgetInvalid(id, expected),
    })
  }

  #withHostSide(options: AgentStartOptions): AgentStartOptions {
    const { sessionId, sessionInstanceId, remoteHostId, signal } = options
    // The host id is part of the claim because threads are told apart by machine: two hosts may
    // each have one of the same name.
    const holder = { sessionId, sessionInstanceId, ...(remoteHostId && { remoteHostId }) }
    const claimCodexThread = (threadId: string) => this.#threadClaims.claimCodexThread({ ...holder, threadId })
    const starts = this.#starts.signal
    // Either signal ends the start: that of the caller or that of this host.
    return { ...options, claimCodexThread, signal: signal ? AbortSignal.any([starts, signal]) : starts }
  }

  #register(
    options: SessionHostCreateOptions,
    instanceId: string,
    handle: AgentSessionHandle,
    adapter: AgentAdapter,
  ): Session {
    const { id, workingDir, remoteHostId, agentDeviceId, permissionMode, planMode, providerId = null } = options
    const { logger, clock, turnStallMs, createToolLoopMonitor } = this.#deps
    const place = { onSshHost: remoteHostId !== undefined, onOtherComputer: agentDeviceId !== undefined }
    const session = new Session({
      id,
      instanceId,
      workDir: workingDir,
      handle,
      permissionMode,
      providerId,
      capabilities: capabilitiesForSession(adapter, place, handle),
      logger: logger ?? createLogger(`maker/${id}`),
      clock: clock ?? systemClock,
      turnStallMs: turnStallMs ?? DEFAULT_TURN_STALL_MS,
      ...(remoteHostId && { remoteHostId }),
      ...(planMode && { planMode }),
      ...(createToolLoopMonitor && { createToolLoopMonitor }),
    })
    // In the map before anyone hears of it, so a listener that asks for the session by its id
    // finds it.
    this.#activeSessions.set(id, session)
    // Subscribed before the listeners run and before the start, so that a close during either is
    // still noticed.
    session.onStatusChange((status) => {
      if (status === 'closed') this.#onSessionClosed(session, options)
    })
    this.#agentSessionIds.follow(session)
    session.onEvent(() => this.#restingAgents.noteUse(session))
    this.#restingAgents.noteUse(session)
    // Listeners come before start(), which gives them the chance to subscribe before the session
    // begins its work.
    this.#sessionListeners.call(session)
    session.start()
    this.#hooks.run('onStartSucceeded', id, options)
    return session
  }

  #onSessionClosed(session: Session, options: SessionHostCreateOptions): void {
    // The id may belong to another session by now, which must stay.
    if (this.#activeSessions.get(session.id) === session) this.#activeSessions.delete(session.id)
    this.#restingAgents.forget(session)
    // "Unexpected" covers an agent that died and also a close called on the session directly,
    // since neither recorded a reason.
    this.#hooks.run('onClose', session.id, options, this.#closeReasons.get(session) ?? 'unexpected')
  }

  /** True when the handle is closed. Otherwise it blocks the session until a later close works. */
  async #closeAfterFailedStart(options: SessionHostCreateOptions, handle: AgentSessionHandle): Promise<boolean> {
    try {
      await handle.close({ reason: 'navigation' })
      return true
    } catch (error) {
      this.#logger.error('failed to close the handle of a failed start', { sessionId: options.id, error })
      // Kept for the next creation under this id, which tries the close again. When that works,
      // the hook tells of the cleanup before the new session starts.
      this.#failedHandleCleanups.add(options.id, handle, () =>
        this.#hooks.run('onStartCleanupSucceeded', options.id, options),
      )
      return false
    }
  }
}

/**
 * Resolves at the next change, whatever the new status is, so the caller has to check it. There is
 * no time limit. The listener must not be called before onStatusChange returns, since stop has no
 * value until then.
 */
function nextStatus(session: Session): Promise<void> {
  return new Promise((resolve) => {
    const stop = session.onStatusChange(() => {
      stop()
      resolve()
    })
  })
}

/**
 * A close that failed may leave a status that looks fine, so hasStartedClosing is asked too. A
 * session that is aborting a turn counts as usable.
 */
function isUsable(session: Session): boolean {
  return session.getStatus() !== 'error' && session.getStatus() !== 'closed' && !session.hasStartedClosing()
}
