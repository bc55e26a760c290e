import { errorText } from './errorCode'
import { createLogger } from './logger'
import type { Logger } from './types'

export interface Stops {
  /** What has begun and has to end. After the end it ends at once. */
  add(...stops: readonly (() => unknown)[]): void
  /** Ends everything, the latest first; one that fails keeps no other from it. */
  dispose(): void
}

/** All that a subsystem has to end with itself. */
export function createStops(log: Pick<Logger, 'error'> = createLogger('stops')): Stops {
  const waiting: (() => unknown)[] = []
  let isOver = false
  const end = (stop: () => unknown) => {
    try {
      stop()
    } catch (error) {
      log.error('something did not end', { error: errorText(error) })
    }
  }
  return {
    add(...stops) {
      if (isOver) for (const stop of stops) end(stop)
      else waiting.push(...stops)
    },
    dispose() {
      isOver = true
      for (let stop = waiting.pop(); stop; stop = waiting.pop()) end(stop)
    },
  }
}
