import { createWorkQueue } from '@marnu/maker-shared/workQueue'

export interface ForgottenSession {
  readonly sessionId: string
  /** The agent's own id of its conversation, if it had one. */
  readonly sdkSessionId: string | null
}

/**
 * Sessions that were deleted, until what their agent has kept of them is gone. To know what others still need, every
 * database is read: many that are deleted at once share one look.
 */
export function createForgottenSessions(removeKept: (gone: readonly ForgottenSession[]) => Promise<void>) {
  const inOrder = createWorkQueue()
  let forgotten: ForgottenSession[] = []
  const take = () => {
    const gone = forgotten
    forgotten = []
    return gone
  }
  let shared: Promise<void> | undefined
  /** Whoever comes before the look begins shares it, and its failure. */
  const look = () => {
    shared ??= inOrder(async () => {
      shared = undefined
      await removeKept(take())
    })
    return shared
  }
  return {
    forget(session: ForgottenSession): Promise<void> {
      forgotten.push(session)
      return look()
    },
    /** Also looks for what earlier ones have left. */
    cleanUp: look,
  }
}
