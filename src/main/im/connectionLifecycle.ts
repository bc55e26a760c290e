/*
 * Puts starts, stops and the operations that need a connection through one queue, and counts the
 * connection's lives in `generation`. start() and stop() change the shared flags at once, before
 * their queued step runs, so a step that had to wait can tell that its life is over. An overtaken
 * start then does nothing, and an overtaken operation is refused.
 */
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { createWorkQueue } from '@marnu/maker-shared/workQueue'

export interface ConnectionLifecycleOptions {
  readonly startConnection: () => Promise<void>
  readonly stopConnection: (reason: string) => Promise<void>
  readonly beforeStopConnection?: () => Promise<void>
  readonly onStartError: (error: unknown) => void
}

/** Starts, stops and what needs the connection, one after the other: nothing acts for an account that is leaving. */
export function createSerializedConnectionLifecycle(options: ConnectionLifecycleOptions) {
  const { startConnection, stopConnection, beforeStopConnection, onStartError } = options
  const inOrder = createWorkQueue()
  let isStarted = false
  let isStartRequested = false
  let generation = 0
  return {
    isStarted: () => isStarted,
    start(): void {
      if (isStarted) return
      isStarted = true
      isStartRequested = true
      const own = ++generation
      inOrder(() => (isStarted && own === generation ? startConnection() : undefined)).catch((error) => {
        // A late failure of an older start must not switch off a newer one. isStartRequested stays
        // true, so a later stop() still calls stopConnection.
        if (own === generation) isStarted = false
        onStartError(error)
      })
    },
    async stop(reason: string): Promise<void> {
      // Read before the reset below: a second stop() finds false and merely waits its turn.
      const wasRequested = isStartRequested
      isStarted = false
      isStartRequested = false
      generation++
      await inOrder(async () => {
        if (!wasRequested) return
        try {
          await beforeStopConnection?.()
        } finally {
          await stopConnection(reason)
        }
      })
    },
    async runWhileStarted<T>(operation: () => Promise<T>): Promise<T> {
      if (!isStarted) throwIpcError('IM_NOT_READY', 'IM connection is not active')
      const own = generation
      return inOrder(() => {
        if (!isStarted || own !== generation) {
          throwIpcError('IM_NOT_READY', 'IM connection stopped before operation ran')
        }
        return operation()
      })
    },
  }
}
