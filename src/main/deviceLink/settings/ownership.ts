import { type LockHandle, withCrossProcessLock } from '../../foundation/locks'
import { timeLimit } from '../../foundation/timeLimit'

const RETRY_MS = 10_000

/** Which of several running apps speaks for this computer. */
export interface Ownership {
  /** Resolves once it is this one, which lasts until the signal ends it, or the process. */
  hold(signal: AbortSignal, onElsewhere: () => void): Promise<void>
}

export function createOwnership(lockPath: string, retryMs = RETRY_MS): Ownership {
  /** Where no lock can be written the relay still lets in one connection only. */
  const isOurs = ({ held, reason }: LockHandle) => held || reason === 'unavailable'
  const tryOnce = (signal: AbortSignal) =>
    new Promise<boolean>((resolve, reject) => {
      withCrossProcessLock(lockPath, { label: 'device link', waitMs: 0 }, (lock) => {
        resolve(isOurs(lock))
        return lock.held ? ended(signal) : undefined
      }).catch(reject)
    })
  return {
    async hold(signal, onElsewhere) {
      while (!signal.aborted && !(await tryOnce(signal))) {
        onElsewhere()
        await ended(AbortSignal.any([signal, timeLimit(retryMs)]))
      }
    },
  }
}

const ended = (signal: AbortSignal) =>
  new Promise<void>((resolve) => {
    if (signal.aborted) resolve()
    else signal.addEventListener('abort', () => resolve(), { once: true })
  })
