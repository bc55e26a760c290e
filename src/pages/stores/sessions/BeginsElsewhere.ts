import { hasLineFailed } from '../devices/lineFailures'
import { WaitingSessions } from './WaitingSessions'

interface BeginsElsewhereOptions {
  /** Resolves when the computer of the session may be there again, or when the wait is given up. */
  readonly untilBack: (sessionId: string, givenUp: AbortSignal) => Promise<void>
}

/**
 * Sessions that are being made on other computers. What is asked for them waits where the line is cut, and is asked again: by
 * the id of the session it counts once. The state names those that wait.
 */
export class BeginsElsewhere extends WaitingSessions {
  readonly #options: BeginsElsewhereOptions
  readonly #waits = new Map<string, AbortController>()

  constructor(options: BeginsElsewhereOptions) {
    super()
    this.#options = options
  }

  /** Fails with the computer's own word, or once the user has taken it back. */
  async insist<T>(sessionId: string, ask: () => Promise<T>): Promise<T> {
    const wait = new AbortController()
    this.#waits.set(sessionId, wait)
    try {
      for (;;) {
        try {
          return await ask()
        } catch (failure) {
          if (!hasLineFailed(failure) || wait.signal.aborted) throw failure
          this.mark(sessionId, true)
          await this.#options.untilBack(sessionId, wait.signal)
          if (wait.signal.aborted) throw failure
        }
      }
    } finally {
      this.#waits.delete(sessionId)
      this.mark(sessionId, false)
    }
  }

  readonly takeBack = (sessionId: string): void => this.#waits.get(sessionId)?.abort()
}
