import { createKeyedQueue } from '@marnu/maker-shared/workQueue'
import type { Logger } from '../../foundation/types'
import type { Session } from '../session/session'
import type { SessionMetaStore } from './types'

/** Holds an agent's new id back until the remote turn that brought it has succeeded. */
interface SdkSessionIdDeferral {
  pending?: string
}

/** Stores the agents' own session ids, one write at a time per session. */
export class AgentSessionIds {
  readonly #storage: SessionMetaStore
  readonly #logger: Logger
  readonly #inOrder = createKeyedQueue()
  /** Ids that the agent no longer knows. A late event may still name them. */
  readonly #invalidSdkSessionIds = new Map<string, Set<string>>()

  constructor(storage: SessionMetaStore, logger: Logger) {
    this.#storage = storage
    this.#logger = logger
  }

  /** The agent may give its conversation a new id at any time. */
  follow(session: Session): void {
    const { id, handle, remoteHostId } = session
    const deferral: SdkSessionIdDeferral | undefined = remoteHostId ? {} : undefined
    let stored = remoteHostId ? undefined : handle.requestSessionId
    const persist = (sdkSessionId: string, holder?: SdkSessionIdDeferral) => {
      stored = sdkSessionId
      this.persistSdkSessionId(id, sdkSessionId, holder).catch((error) => {
        this.#logger.warn('agent session id was not stored', { sessionId: id, error })
        stored = undefined
      })
    }
    session.onEvent((event) => {
      const current = handle.requestSessionId
      if (current && current !== stored) persist(current, deferral)
      const hasSucceeded =
        event.type === 'done' && event.turnScope !== 'background' && event.data.status !== 'cancelled'
      if (hasSucceeded && deferral?.pending) persist(deferral.pending)
    })
  }

  persistSdkSessionId(sessionId: string, sdkSessionId: string, deferral?: SdkSessionIdDeferral): Promise<void> {
    return this.#inOrder(sessionId, async () => {
      if (this.isInvalid(sessionId, sdkSessionId)) {
        this.#logger.debug('ignored stale sdkSessionId event after invalid-resume recovery', { sessionId })
        return
      }
      if (deferral) {
        const stored = (await this.#storage.get(sessionId))?.sdkSessionId
        if (stored && stored !== sdkSessionId) {
          deferral.pending = sdkSessionId
          this.#logger.debug('deferred sdkSessionId until the remote turn succeeds', { sessionId })
          return
        }
        deferral.pending = undefined
      }
      await this.#storage.update(sessionId, { sdkSessionId })
    })
  }

  /** The agent refused to resume this id: clears it unless another one was stored meanwhile. */
  async forgetInvalid(sessionId: string, sdkSessionId: string): Promise<boolean> {
    const invalid = this.#invalidSdkSessionIds.get(sessionId) ?? new Set()
    this.#invalidSdkSessionIds.set(sessionId, invalid.add(sdkSessionId))
    return this.#inOrder(sessionId, () => this.#storage.compareAndClearSdkSessionId(sessionId, sdkSessionId))
  }

  isInvalid(sessionId: string, sdkSessionId: string): boolean {
    return this.#invalidSdkSessionIds.get(sessionId)?.has(sdkSessionId) ?? false
  }
}
