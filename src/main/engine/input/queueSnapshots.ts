import type { Logger } from '../../foundation/types'
import type { StoredQueue, StoredQueuedInput } from '../contracts'

/** Keeps the stored queue of one session like the one in memory. Only the newest state is written. */
export class QueueSnapshots {
  readonly #sessionId: string
  readonly #queue: StoredQueue
  readonly #log: Logger
  #lastQueueSnapshotJson = '[]'
  #isWriteWaiting = false
  #newestWrite: Promise<void> = Promise.resolve()

  constructor(sessionId: string, queue: StoredQueue, log: Logger) {
    this.#sessionId = sessionId
    this.#queue = queue
    this.#log = log
  }

  async load(): Promise<readonly StoredQueuedInput[]> {
    const items = await this.#queue.load()
    this.#lastQueueSnapshotJson = JSON.stringify(items)
    return items
  }

  offer(json: string): void {
    if (json === this.#lastQueueSnapshotJson) return
    this.#lastQueueSnapshotJson = json
    if (this.#isWriteWaiting) return
    this.#isWriteWaiting = true
    this.#newestWrite = this.#newestWrite.catch(() => {}).then(() => this.#write())
    // Whoever waits for it hears of the failure.
    this.#newestWrite.catch(() => {})
  }

  /** Resolves when the state that is the newest now is written, rejects when it could not be. */
  stored(): Promise<void> {
    return this.#newestWrite
  }

  async #write(): Promise<void> {
    this.#isWriteWaiting = false
    try {
      await this.#queue.save(this.#lastQueueSnapshotJson)
    } catch (error) {
      // The queue goes on from memory, and its next change writes again.
      if (!this.#isWriteWaiting) this.#lastQueueSnapshotJson = ''
      this.#log.error('the input queue could not be stored', { sessionId: this.#sessionId, error })
      throw error
    }
  }
}
