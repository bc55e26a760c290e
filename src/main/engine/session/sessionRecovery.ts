/*
 * Two timers decide when a session is given up because its agent stays busy: one runs after an
 * abort, the other after a terminal error. When a timer runs out, the host is asked anew how
 * things stand, and the session is closed only if it is still stuck. Neither does anything once
 * closing has started. Arming a timer replaces its predecessor, and dispose cancels both.
 */
import type { Clock } from '../../foundation/clock'
import { waitInSlices } from '../../foundation/slicedWait'
import type { Logger } from '../../foundation/types'
import { MANUAL_ABORT_RECOVERY_GRACE_MS, TERMINAL_ERROR_DRAIN_GRACE_MS } from '../limits'

interface RecoveryHost {
  readonly clock: Clock
  readonly logger: Logger
  getTurnGeneration(): number
  hasStartedClosing(): boolean
  /** A turn runs, or the session still waits for an abort. */
  isBusy(): boolean
  isAgentBusy(): boolean
  /** The agent came to rest after a terminal error without a further event. */
  onDrained(): void
  close(reason: string): Promise<void>
}

/** Gives up a session whose agent does not come to rest, so that the next send builds it anew. */
export class TurnRecovery {
  #cancelAbortRecovery: (() => void) | undefined
  #cancelDrain: (() => void) | undefined
  readonly #host: RecoveryHost

  constructor(host: RecoveryHost) {
    this.#host = host
  }

  get isDraining(): boolean {
    return this.#cancelDrain !== undefined
  }

  /**
   * The generation names the turn that was aborted. A slice in which the machine slept is logged
   * and waited again, while the slices already counted stay counted.
   */
  scheduleAbortRecovery(generation: number, trigger = 'manual-abort'): void {
    const { clock, logger } = this.#host
    this.#cancelAbortRecovery?.()
    this.#cancelAbortRecovery = waitInSlices(clock, MANUAL_ABORT_RECOVERY_GRACE_MS, {
      onElapsed: () => this.#recoverIfTurnStillRunning(generation, trigger),
      onSuspended: (slice, repeat) => {
        logger.info('abort recovery skipped a suspended slice', { trigger, ...slice })
        repeat()
      },
    })
  }

  armTerminalErrorDrain(generation: number): void {
    const { clock, logger } = this.#host
    const graceMs = TERMINAL_ERROR_DRAIN_GRACE_MS
    this.clearTerminalErrorDrain()
    this.#cancelDrain = clock.setTimer(() => {
      // Cleared first, so that isDraining is already false when onDrained or close runs.
      this.#cancelDrain = undefined
      if (this.#host.hasStartedClosing()) return
      if (!this.#host.isAgentBusy()) return this.#host.onDrained()
      logger.warn('terminal error drain timed out; closing session for rebuild', { generation, graceMs })
      // Nobody awaits this close, so a rejection has to be caught here.
      this.#host.close('terminal-error-drain').catch((error) => {
        logger.error('terminal error drain close failed', { generation, error })
      })
    }, graceMs)
  }

  clearTerminalErrorDrain(): void {
    this.#cancelDrain?.()
    this.#cancelDrain = undefined
  }

  dispose(): void {
    this.#cancelAbortRecovery?.()
    this.clearTerminalErrorDrain()
  }

  #recoverIfTurnStillRunning(generation: number, trigger: string): void {
    const host = this.#host
    if (host.hasStartedClosing()) return
    const currentGeneration = host.getTurnGeneration()
    // A wait scheduled for turn 4 that finds turn 5 leaves the session open: closing now would hit
    // the newer turn.
    if (currentGeneration !== generation) {
      const generations = { trigger, stalledGeneration: generation, currentGeneration }
      host.logger.info('abort took effect; a newer turn is running — not closing session', generations)
      return
    }
    // The generation also stays the same when the turn ended and none followed; then there is
    // nothing to close.
    if (!host.isBusy()) return
    host.logger.error('turn still running after abort — closing session so the next send can rebuild it', {
      trigger,
      graceMs: MANUAL_ABORT_RECOVERY_GRACE_MS,
    })
    host.close('abort-recovery').catch((error) => {
      host.logger.error('abort recovery close failed', { trigger, error })
    })
  }
}
