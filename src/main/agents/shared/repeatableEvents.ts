import { createHash } from 'node:crypto'
import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import { EventQueue } from './eventQueue'

/**
 * The events of an agent that goes on without the app. What that had not stored comes once more with its next start, and each
 * event names the row that it begins, so that it finds the one that may be there already.
 */
export class RepeatableEvents extends EventQueue<SessionEvent> {
  #message: string | undefined
  readonly #counts = new Map<SessionEvent['type'], number>()

  /** All that is told meanwhile comes of this message of the agent, which has the same id when it comes again. */
  during(messageId: string | undefined, tell: () => void): void {
    this.#message = messageId
    this.#counts.clear()
    try {
      tell()
    } finally {
      this.#message = undefined
    }
  }

  override push(event: SessionEvent): void {
    if (!this.#message) return void super.push(event)
    const { type } = event
    const count = (this.#counts.get(type) ?? 0) + 1
    this.#counts.set(type, count)
    const rowId = createHash('sha256').update(`${this.#message}:${type}:${count}`).digest('hex').slice(0, 32)
    super.push({ ...event, rowId })
  }
}
