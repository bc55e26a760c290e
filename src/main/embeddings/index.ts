import { LruMap } from '@marnu/maker-shared/boundedMap'
import { errorText } from '../foundation/errorCode'
import { createLogger } from '../foundation/logger'
import type { OwnerWork } from '../foundation/ownerWork'
import { runAsBackgroundDbWork } from '../localDb'
import { enqueueLeftMessages, enqueueNewMessages, ensureCutoff, ensureVectorTable, forgetCutoff } from './chatMessages'
import { EmbeddingClient, type EmbeddingClientOptions } from './embeddingClient'
import { KEPT_QUERIES, QUERY_TIMEOUT_MS } from './limits'
import { findLikeMessages, type LikeHit } from './search'
import { EmbeddingWorker } from './worker'

export { MAX_FOUND_SESSIONS } from './limits'

export type ChatHistoryEmbedder = ReturnType<typeof createChatHistoryEmbedder>

/** Has the owner's new messages embedded, from the moment on in which the user allowed it, and finds them by that. */
export function createChatHistoryEmbedder(owner: OwnerWork, gateway: EmbeddingClientOptions) {
  const logger = createLogger('embeddings')
  const client = new EmbeddingClient(gateway)
  const worker = new EmbeddingWorker({ getDb: () => owner.db, client, logger })
  const queries = new LruMap<string, Promise<Float32Array | undefined>>(KEPT_QUERIES)
  let isEnded = false
  const begun = runAsBackgroundDbWork(begin).catch((error) => {
    logger.warn('messages are not embedded', { error: errorText(error) })
    return null
  })

  async function begin(): Promise<number | null> {
    if (!owner.db.vecAvailable) return null
    await ensureVectorTable(owner.db)
    const cutoff = await ensureCutoff(owner.db)
    const isWanted = () => owner.isCurrent() && !isEnded
    await enqueueLeftMessages(owner.db, cutoff, isWanted)
    if (!isWanted()) return null
    worker.wake()
    return cutoff
  }

  /** While somebody types, the same beginnings come again. */
  function embedQuery(query: string): Promise<Float32Array | undefined> {
    const known = queries.get(query)
    if (known) return known
    const vector = client.embed([query], { isQuery: true, timeoutMs: QUERY_TIMEOUT_MS }).then(([one]) => one)
    queries.set(query, vector)
    vector.catch(() => queries.delete(query))
    return vector
  }

  async function stop(): Promise<void> {
    isEnded = true
    await begun
    await worker.stop()
  }

  return {
    /** A turn has ended, and what was said in it is stored. */
    async noteTurn(sessionId: string): Promise<void> {
      const cutoff = await begun
      if (cutoff === null) return
      await enqueueNewMessages(owner.db, cutoff, sessionId)
      worker.wake()
    },
    async find(
      query: string,
      scope: Parameters<typeof findLikeMessages>[2],
      limit: number,
    ): Promise<readonly LikeHit[]> {
      if ((await begun) === null) return []
      const vector = await embedQuery(query)
      return vector ? findLikeMessages(owner.db, vector, scope, limit) : []
    },
    /** The user takes the permission back. What is said from now on is never sent, even if they allow it again. */
    async revoke(): Promise<void> {
      await stop()
      await forgetCutoff(owner.db)
    },
    stop,
  }
}
