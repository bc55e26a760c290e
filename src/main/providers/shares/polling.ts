import type { Clock } from '../../foundation/clock'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'

interface PollingOptions {
  readonly read: () => Promise<void>
  /** Until it is read again; undefined where nobody needs that. */
  readonly nextAfter: () => number | undefined
  readonly clock: Clock
  readonly log: Logger
  /** What the log calls it. */
  readonly label: string
}

/** Keeps up with what a service knows. */
export function createPolling({ read, nextAfter, clock, log, label }: PollingOptions) {
  let refreshing: Promise<void> | undefined
  let cancelNext = () => {}
  let isOver = false

  function schedule(): void {
    cancelNext()
    const delay = isOver ? undefined : nextAfter()
    if (delay !== undefined) cancelNext = clock.setTimer(() => void refresh('poll'), delay)
  }

  /** Never fails: what was known holds until there is an answer. */
  function refresh(reason: string): Promise<void> {
    refreshing ??= read()
      .catch((error) => {
        if (!isOver) log.warn(`${label} refresh failed`, { reason, error: errorText(error) })
      })
      .finally(() => {
        refreshing = undefined
        schedule()
      })
    return refreshing
  }

  return {
    refresh,
    /** What was asked for before a change may say what was before it. */
    async refreshAnew(reason: string): Promise<void> {
      await refreshing
      await refresh(reason)
    },
    /** The time until the next look may be another one now. */
    schedule,
    isOver: () => isOver,
    dispose(): void {
      isOver = true
      cancelNext()
    },
  }
}
