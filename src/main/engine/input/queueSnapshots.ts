import type { Logger } from '../../foundation/types'
import type { InputRecords, StoredQueuedInput } from '../contracts'

/** Keeps the stored queue of one session like the one in memory. Only the newest state is written. */
export class QueueSnapshots {
  readonly #sessionId: string
  readonly #records: InputRecords
  readonly #log: Logger
  #lastQueueSnapshotJson = '[]'
  #next: readonly StoredQueuedInput[] | undefined
  #writing: Promise<void> | undefined

  constructor(sessionId: string, records: InputRecords, log: Logger) {
    this.#sessionId = sessionId
    this.#records = records
    this.#log = log
  }

  async load(): Promise<readonly StoredQueuedInput[]> {
    const items = await this.#records.loadQueue(this.#sessionId)
    this.#lastQueueSnapshotJson = JSON.stringify(items)
    return items
  }

  offer(items: readonly StoredQueuedInput[]): void {
    const json = JSON.stringify(items)
    if (json === this.#lastQueueSnapshotJson) return
    this.#lastQueueSnapshotJson = json
    this.#next = items
    this.#writing ??= this.#write()
  }

  /** Resolves when the newest state is written, or could not be. */
  settled(): Promise<void> {
    return this.#writing ?? Promise.resolve()
  }

  async #write(): Promise<void> {
    while (this.#next) {
      const items = this.#next
      this.#next = undefined
      try {
        await this.#records.saveQueue(this.#sessionId, items)
      } catch (error) {
        // The queue goes on from memory, and its next change writes again.
        if (!this.#next) this.#lastQueueSnapshotJson = ''
        this.#log.error('the input queue could not be stored', { sessionId: this.#sessionId, error })
      }
    }
    this.#writing = undefined
  }
}
