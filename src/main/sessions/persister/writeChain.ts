import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import { type CaptureOwner, OwnerScopeSupersededError, type OwnerWork } from '../ownerWork'

type Write<T> = (owner: OwnerWork) => Promise<T>

/**
 * Runs all writes of messages and turn markers one at a time, in the order they were queued. A write belongs to the owner
 * under whom it was queued and is skipped when its turn comes under another. Nothing that runs inside may queue here and
 * wait for it.
 */
export class WriteChain {
  readonly #captureOwner: CaptureOwner
  readonly #logger: Logger
  #last: Promise<unknown> = Promise.resolve()

  constructor(captureOwner: CaptureOwner, logger: Logger) {
    this.#captureOwner = captureOwner
    this.#logger = logger
  }

  enqueueWrite(label: string, write: Write<unknown>, owner = this.#captureOwner()): void {
    this.#append(owner, write).catch((error) => {
      if (error instanceof OwnerScopeSupersededError) {
        this.#logger.debug('message persist skipped after app-session boundary', { label })
      } else this.#logger.warn('message persist failed', { label, error: errorText(error) })
    })
  }

  /** Rejects when the write failed, or with `OwnerScopeSupersededError` when it was skipped. */
  async enqueueDurableWrite<T>(label: string, write: Write<T>, owner = this.#captureOwner()): Promise<T> {
    try {
      return await this.#append(owner, write)
    } catch (error) {
      if (!(error instanceof OwnerScopeSupersededError)) {
        this.#logger.warn('durable write failed', { label, error: errorText(error) })
      }
      throw error
    }
  }

  /** Resolves once everything that is queued now was tried. */
  async drained(): Promise<void> {
    await this.#last
  }

  #append<T>(owner: OwnerWork, write: Write<T>): Promise<T> {
    const turn = this.#last.then(() => {
      if (!owner.isCurrent()) throw new OwnerScopeSupersededError()
      return write(owner)
    })
    this.#last = turn.catch(() => {})
    return turn
  }
}
