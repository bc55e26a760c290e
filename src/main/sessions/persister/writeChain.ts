import { createWorkQueue } from '@marnu/maker-shared/workQueue'
import { errorCode, errorText } from '../../foundation/errorCode'
import { type CaptureOwner, OwnerScopeSupersededError, type OwnerWork } from '../../foundation/ownerWork'
import type { Logger } from '../../foundation/types'
import { repeatAfterLoss } from '../../localDb'
import { STORAGE_RETRY_LIMIT_MS, STORAGE_RETRY_MS } from '../limits'

type Write<T> = (owner: OwnerWork) => Promise<T>

/** The disk is full, or somebody else holds the file: the same write can work a little later. */
const PASSING_FAILURE = /^(?:SQLITE_(?:FULL|IOERR|BUSY|LOCKED|READONLY|CANTOPEN)|ENOSPC|EDQUOT|EIO)/

/**
 * Runs all writes of messages and turn markers one at a time, in the order they were queued. A write belongs to the owner
 * under whom it was queued and is skipped when its turn comes under another. Nothing that runs inside may queue here and
 * wait for it. It has to bear being applied twice: the database can be lost before it has answered.
 *
 * What a turn says exists nowhere else: while the disk takes nothing, the chain waits with it. Durable writes have a caller
 * who can try again, so these fail at once.
 */
export class WriteChain {
  readonly #captureOwner: CaptureOwner
  readonly #logger: Logger
  readonly #onBlocked: () => void
  readonly #inOrder = createWorkQueue()
  #blockedSince: number | undefined
  /** The write whose turn it is was refused, and is tried again. */
  #isWaiting = false
  #isClosing = false
  #endPause: (() => void) | undefined
  /** Who waits until all is stored, and for no full disk. */
  readonly #waiting = new Set<() => void>()

  /** `onBlocked`: nothing can be stored just now. */
  constructor(captureOwner: CaptureOwner, logger: Logger, onBlocked: () => void = () => {}) {
    this.#captureOwner = captureOwner
    this.#logger = logger
    this.#onBlocked = onBlocked
  }

  enqueueWrite(label: string, write: Write<unknown>, owner = this.#captureOwner()): void {
    this.#append(owner, (current) => this.#writeOncePossible(label, write, current)).catch((error) => {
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

  /** What was said waits for a disk that takes nothing. */
  isBlocked(): boolean {
    return this.#isWaiting
  }

  /** Resolves once all that is queued now is written, or when nothing can be written for the moment. */
  whenStoredOrBlocked(owner: OwnerWork): Promise<void> {
    if (this.#blockedSince !== undefined) return Promise.resolve()
    return new Promise((resolve) => {
      const settle = () => {
        this.#waiting.delete(settle)
        resolve()
      }
      this.#waiting.add(settle)
      this.#append(owner, async () => {}).then(settle, settle)
    })
  }

  /** Resolves once everything that is queued now was tried. From now on nothing waits for a disk that takes nothing. */
  async close(): Promise<void> {
    this.#isClosing = true
    this.#endPause?.()
    await this.#inOrder(() => {})
  }

  async #writeOncePossible(label: string, write: Write<unknown>, owner: OwnerWork): Promise<void> {
    for (let tries = 1; ; tries++) {
      try {
        await write(owner)
        this.#blockedSince = undefined
        this.#isWaiting = false
        return
      } catch (error) {
        this.#isWaiting = false
        if (this.#isClosing || !PASSING_FAILURE.test(errorCode(error) ?? '')) throw error
        this.#blockedSince ??= Date.now()
        if (Date.now() - this.#blockedSince > STORAGE_RETRY_LIMIT_MS) throw error
        if (tries === 1) this.#logger.warn('messages wait until they can be stored', { label, error: errorText(error) })
        // A file that was only busy is free by then.
        if (tries === 2) this.#onBlocked()
        this.#isWaiting = true
        await this.#pause()
      }
    }
  }

  #pause(): Promise<void> {
    for (const settle of this.#waiting) settle()
    return new Promise((resolve) => {
      const timer = setTimeout(resolve, STORAGE_RETRY_MS)
      this.#endPause = () => {
        clearTimeout(timer)
        resolve()
      }
    })
  }

  #append<T>(owner: OwnerWork, write: Write<T>): Promise<T> {
    return this.#inOrder(() => {
      if (!owner.isCurrent()) throw new OwnerScopeSupersededError()
      return repeatAfterLoss(() => write(owner))
    })
  }
}
