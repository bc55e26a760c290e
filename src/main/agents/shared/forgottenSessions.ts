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
  return {
    async forget(session: ForgottenSession): Promise<void> {
      forgotten.push(session)
      await inOrder(async () => {
        if (forgotten.length) await removeKept(take())
      })
    },
    /** Also looks for what earlier ones have left. */
    cleanUp: (): Promise<void> => inOrder(() => removeKept(take())),
  }
}
