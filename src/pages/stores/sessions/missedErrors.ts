import type { HostBridge } from '@marnu/maker-shared/channels'
import type { SessionBridge } from '../../host'
import type { Readable } from '../../ui/useStore'

export interface MissedErrorsOptions {
  readonly errorTailPending: HostBridge['localDb']['sessions']['errorTailPending']
  readonly listenToSessions: (listen: (bridge: SessionBridge) => () => void) => () => void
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
export function loadPendingSessionAlerts(options: MissedErrorsOptions): () => void {
  const { errorTailPending, listenToSessions, told, onMissed, warn } = options
  let isStopped = false
  const heard: string[] = []
  const stop = listenToSessions(({ localDb }) =>
    localDb.messages.onCreated(({ message }) => {
      if (message.role !== 'error') return
      heard.push(message.clientId)
      told.set([...told.getSnapshot(), message.clientId].slice(-MAX_TOLD))
    }),
  )
  errorTailPending().then(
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
