/*
 * Each arming cancels the running wait and, unless there is a reason for silence, starts a new one
 * over the full budget; if that elapses, onStalled is called. With a reason no wait runs at all,
 * so nothing is noticed until the next arming. The diagnostic fields serve the log alone and keep
 * frequent arming from flooding it.
 */
import type { Clock } from '../../foundation/clock'
import { waitInSlices } from '../../foundation/slicedWait'
import type { Logger } from '../../foundation/types'
import { TURN_STALL_LOG_EVERY_MS } from '../limits'

interface StallWatchdogOptions {
  readonly clock: Clock
  readonly logger: Logger
  /** Zero or less switches the watchdog off. */
  readonly turnStallMs: number
  /** Why silence is right now, or undefined. */
  readonly suspensionReason: () => string | undefined
  readonly onStalled: () => void
}

/** Notices a running turn that has been silent for too long. */
export class StallWatchdog {
  #cancelSlice: (() => void) | undefined
  #diagnosticState = 'idle'
  #lastDiagnosticAt = Number.NEGATIVE_INFINITY
  readonly #options: StallWatchdogOptions

  constructor(options: StallWatchdogOptions) {
    this.#options = options
  }

  /** Called at every sign of life: the whole budget starts again. */
  armTurnStallWatchdog(): void {
    // Quiet, so that the state stays 'armed' and #logArmed can tell a refresh from a first arming.
    this.clearTurnStallWatchdog(true)
    const { clock, logger, turnStallMs, onStalled } = this.#options
    const reason = turnStallMs <= 0 ? 'disabled' : this.#options.suspensionReason()
    if (reason) {
      if (this.#diagnosticState !== reason) logger.debug('turn stall watchdog suspended', { reason })
      this.#diagnosticState = reason
      return
    }
    this.#logArmed()
    this.#cancelSlice = waitInSlices(clock, turnStallMs, {
      onElapsed: onStalled,
      onSuspended: (slice) => {
        logger.info('turn stall watchdog skipped a suspended slice', slice)
        // Starts over instead of calling repeat: the reason for silence is asked again, and slices
        // counted before the sleep are dropped.
        this.armTurnStallWatchdog()
      },
    })
  }

  clearTurnStallWatchdog(quiet = false): void {
    this.#cancelSlice?.()
    this.#cancelSlice = undefined
    // A suspension reason survives the clearing, so arming again with the same reason logs nothing
    // new.
    if (quiet || this.#diagnosticState !== 'armed') return
    this.#options.logger.debug('turn stall watchdog disarmed')
    this.#diagnosticState = 'idle'
  }

  #logArmed(): void {
    const { clock, logger, turnStallMs } = this.#options
    const now = clock.now()
    const refreshed = this.#diagnosticState === 'armed'
    this.#diagnosticState = 'armed'
    // Only refreshes are throttled; the first arming after a disarm or a suspension is logged at
    // once.
    if (refreshed && now - this.#lastDiagnosticAt < TURN_STALL_LOG_EVERY_MS) return
    this.#lastDiagnosticAt = now
    logger.debug(`turn stall watchdog ${refreshed ? 'refreshed' : 'armed'}`, {
      timeoutMs: turnStallMs,
      lastActivityAt: now,
      deadlineWithoutSuspendAt: now + turnStallMs,
    })
  }
}
