/*
 * Keeps handles whose close failed and closes them again on request, one shared attempt per
 * session at a time. A failed attempt is dropped so that the next call tries anew.
 */
import type { AgentSessionHandle } from '../types'

interface FailedHandleCleanup {
  readonly handle: AgentSessionHandle
  promise: Promise<void> | undefined
  readonly onCleaned: () => void
}

/** Handles that outlived a failed start. Their session can't be started again before they are closed. */
export class FailedHandleCleanups {
  readonly #entries = new Map<string, FailedHandleCleanup>()

  add(sessionId: string, handle: AgentSessionHandle, onCleaned: () => void): void {
    this.#entries.set(sessionId, { handle, promise: undefined, onCleaned })
  }

  async retryFailedHandleCleanup(sessionId: string): Promise<void> {
    const entry = this.#entries.get(sessionId)
    if (!entry) return
    entry.promise ??= entry.handle.close({ reason: 'navigation' })
    const attempt = entry.promise
    try {
      await attempt
    } catch (error) {
      if (entry.promise === attempt) entry.promise = undefined
      throw error
    }
    // Two callers may have awaited the same close. The first removes the entry, so onCleaned runs
    // once.
    if (this.#entries.get(sessionId) !== entry) return
    this.#entries.delete(sessionId)
    entry.onCleaned()
  }
}
