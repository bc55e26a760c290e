import type { AgentEvent, SessionEvent } from '@marnu/maker-shared/agentEvents'
import type { Unsubscribe } from '../../../shell/types'
import type { Clock } from '../../foundation/clock'
import { Listeners } from '../../foundation/listeners'
import type { Logger } from '../../foundation/types'
import type { SessionStatusName } from '../contracts'
import { CLOSE_LIMIT_MS } from '../limits'
import type { AgentSessionHandle, CloseReason } from '../types'
import { SessionError } from './sessionError'
import { withTimeLimit } from './withTimeLimit'

interface LifecycleHost {
  readonly handle: Pick<AgentSessionHandle, 'close' | 'detach'>
  readonly clock: Clock
  readonly logger: Logger
  /** Something runs that a retirement waits for. */
  isBusy(): boolean
  /** Nothing at all works in the session or waits for somebody. */
  isResting(): boolean
  /** The end begins: nothing of the session waits for the agent any longer. */
  onTerminationStarted(): void
  /** The agent has read its last: what it left open is ended. */
  endOpenTurn(): Promise<void>
  dropListeners(): void
  onRetirementFailed(event: SessionEvent): void
}

/** The status of a session, and the ways in which it ends. */
export class SessionLifecycle {
  #status: SessionStatusName = 'active'
  #closePromise: Promise<void> | undefined
  #terminationStarted = false
  #retirementRequested = false
  /** Why the session closes as soon as it rests. */
  #closesWhenResting: CloseReason | undefined
  #retirementFailureEvent: SessionEvent | undefined
  readonly #statusListeners: Listeners<[SessionStatusName]>
  readonly #host: LifecycleHost

  constructor(host: LifecycleHost) {
    this.#host = host
    this.#statusListeners = new Listeners('session status', host.logger)
  }

  get status(): SessionStatusName {
    return this.#status
  }

  get terminationStarted(): boolean {
    return this.#terminationStarted
  }

  get retirementRequested(): boolean {
    return this.#retirementRequested
  }

  get isActive(): boolean {
    return this.#status === 'active' && !this.#terminationStarted
  }

  /** No agent stands behind the session any longer. */
  get isOver(): boolean {
    return this.#status === 'closed' || this.#status === 'error'
  }

  ensureActive(): void {
    if (this.isActive) return
    const state = this.#status === 'active' ? 'closing' : this.#status
    throw new SessionError('SESSION_NOT_ACTIVE', `The session is not active (${state})`)
  }

  onStatusChange(listener: (status: SessionStatusName) => void): Unsubscribe {
    return this.#statusListeners.add(listener)
  }

  setStatus(status: SessionStatusName): void {
    if (this.#status === status) return
    this.#status = status
    this.#statusListeners.call(status)
  }

  /** Every caller shares the close that runs or worked; after a failed one the next call tries again. */
  close(options: CloseReason): Promise<void> {
    if (this.#closePromise) return this.#closePromise
    if (this.#status === 'closed') return Promise.resolve()
    this.#terminationStarted = true
    const closing = Promise.resolve().then(() => this.#performClose(options))
    this.#closePromise = closing
    closing.catch(() => {
      this.#closePromise = undefined
    })
    return closing
  }

  async detach(options: CloseReason): Promise<void> {
    if (this.#closePromise) return this.#closePromise
    if (this.#status === 'closed') return
    const { handle, clock } = this.#host
    this.#terminationStarted = true
    this.#host.onTerminationStarted()
    try {
      const letGo = handle.detach?.(options) ?? handle.close(options)
      await withTimeLimit(clock, CLOSE_LIMIT_MS, 'detaching the agent', letGo)
    } catch (error) {
      this.#host.dropListeners()
      this.setStatus('error')
      throw error
    }
    this.#end()
  }

  /** Closes now when nothing runs, else as soon as `retireWhenIdle` finds it so. Only the first failure event counts. */
  async closeAfterCurrentTurn(
    failureEvent: (() => AgentEvent) | undefined,
    stamp: Pick<SessionEvent, 'sessionInstanceId' | 'sessionTurnGeneration'>,
  ): Promise<'closed' | 'deferred'> {
    this.#retirementRequested = true
    if (failureEvent && !this.#retirementFailureEvent) {
      this.#retirementFailureEvent = { ...failureEvent(), runtimeRecovery: true, ...stamp }
    }
    if (this.#host.isBusy()) return 'deferred'
    await this.close({ reason: 'navigation' })
    return 'closed'
  }

  /** Until that moment the session takes inputs as ever. */
  async closeWhenResting(options: CloseReason): Promise<void> {
    this.#closesWhenResting = options
    if (this.#host.isResting()) await this.close(options)
  }

  retireWhenIdle(): void {
    if (this.#terminationStarted) return
    const reason = this.#retirementRequested ? { reason: 'navigation' } : this.#closesWhenResting
    if (!reason || (this.#retirementRequested ? this.#host.isBusy() : !this.#host.isResting())) return
    this.close(reason).catch((error) => {
      this.#host.logger.error('session retirement failed', { error })
      if (this.#retirementFailureEvent) this.#host.onRetirementFailed(this.#retirementFailureEvent)
    })
  }

  async #performClose(options: CloseReason): Promise<void> {
    const { handle, clock } = this.#host
    this.#host.onTerminationStarted()
    try {
      await withTimeLimit(clock, CLOSE_LIMIT_MS, 'closing the agent', handle.close(options))
    } catch (error) {
      await this.#host.endOpenTurn()
      this.setStatus('error')
      throw error
    }
    await this.#host.endOpenTurn()
    this.#end()
  }

  #end(): void {
    this.#host.dropListeners()
    this.setStatus('closed')
    this.#statusListeners.clear()
  }
}
