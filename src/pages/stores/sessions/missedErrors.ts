import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Readable } from '../../ui/useStore'

export interface MissedErrorsOptions {
  readonly localDb: {
    readonly sessions: Pick<HostBridge['localDb']['sessions'], 'errorTailPending'>
    readonly messages: Pick<HostBridge['localDb']['messages'], 'onCreated'>
  }
  /** The client ids of the errors that a page has told of. It outlives the page. */
  readonly told: Readable<readonly string[]> & { set(clientIds: readonly string[]): void }
  readonly onMissed: (sessionId: string) => void
  readonly warn: (text: string, failure: unknown) => void
}

const MAX_TOLD = 2000

/**
 * Reports the sessions that came to a bad end while no page was there to see it, such as the turns that a crash cut off.
 * Runs until the answer is called.
 */
export function loadPendingSessionAlerts({ localDb, told, onMissed, warn }: MissedErrorsOptions): () => void {
  let isStopped = false
  const heard: string[] = []
  const stop = localDb.messages.onCreated(({ message }) => {
    if (message.role !== 'error') return
    heard.push(message.clientId)
    told.set([...told.getSnapshot(), message.clientId].slice(-MAX_TOLD))
  })
  localDb.sessions.errorTailPending().then(
    (tails) => {
      if (isStopped) return
      const known = new Set(told.getSnapshot())
      for (const { sessionId, clientId } of tails) if (!known.has(clientId)) onMissed(sessionId)
      // Those that are no longer the end of a session are never asked about again.
      told.set([...tails.map(({ clientId }) => clientId), ...heard])
    },
    (failure) => warn('sessions that ended in an error could not be read:', failure),
  )
  return () => {
    isStopped = true
    stop()
  }
}
